#pragma once

#include <QWheelEvent>

namespace qelora::activex {

/// Turns wheel events into whole notches, so that a touchpad's many small movements count like a wheel's clicks.
class WheelNotches {
 public:
  /// The notches that `event` completes: positive away from the user.
  int Take(const QWheelEvent& event) {
    remainder_ += event.angleDelta().y();
    const int notches = remainder_ / QWheelEvent::DefaultDeltasPerStep;
    remainder_ %= QWheelEvent::DefaultDeltasPerStep;
    return notches;
  }

 private:
  int remainder_ = 0;
};

}  // namespace qelora::activex
