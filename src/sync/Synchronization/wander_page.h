#pragma once

#include <QWidget>
#include <array>
#include <cstdint>

#include "sync/Synchronization/wander.h"

class QLineEdit;

namespace qelora::xychart {
class CXychartCtrl;
}

namespace qelora::synchronization {

/// The chart of one receiver's wander, with the means, the deviations and the number of points beside it.
class WanderPage : public QWidget {
 public:
  WanderPage();

  /// For a row that has just been selected.
  void Show(const Wander& wander);
  /// Does nothing unless fixes have come, or gone, since the last call.
  void Follow(const Wander& wander);

 private:
  void Draw(const Wander& wander, int decimals);

  xychart::CXychartCtrl* chart_;
  std::array<QLineEdit*, 5> fields_;
  std::int64_t shown_fixes_ = -1;
};

}  // namespace qelora::synchronization
