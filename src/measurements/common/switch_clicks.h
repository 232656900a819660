#pragma once

#include <QApplication>
#include <QDeadlineTimer>

namespace qelora::measurements {

/// The clicks on a button that switches an output on and off. "Off" always counts. But whoever double-clicks it, or
/// clicks again and again, does not want the output on again.
class SwitchClicks {
 public:
  bool Counts(bool switches_on) {
    const bool is_hasty = !pause_.hasExpired();
    pause_.setRemainingTime(QApplication::doubleClickInterval());
    return !switches_on || !is_hasty;
  }

 private:
  QDeadlineTimer pause_{0};
};

}  // namespace qelora::measurements
