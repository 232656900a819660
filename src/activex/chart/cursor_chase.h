#pragma once

#include <QTimer>
#include <functional>

namespace qelora::chart {

/// Paces a cursor that runs after the held left button. Like a held key it makes a step, pauses, and then repeats; on
/// a curve of few points it goes on at once.
class CursorChase {
 public:
  /// `step` moves the cursor a part of its way to the pixel column `x`.
  explicit CursorChase(std::function<void(int x)> step);

  /// Makes the first step, on a curve of `points`.
  void Start(int x, int points);
  void MoveTo(int x) { x_ = x; }
  void Stop() { timer_.stop(); }

 private:
  std::function<void(int x)> step_;
  QTimer timer_;
  int x_ = 0;
  bool quick_ = false;
};

}  // namespace qelora::chart
