#pragma once

#include <QKeyEvent>
#include <algorithm>
#include <utility>

#include "activex/chart/keys.h"

namespace qelora::chart {

/// The Ctrl of the copy shortcuts. It counts while it is held, and also for one shortcut after it has been tapped.
class StickyControl {
 public:
  /// Sees every key press. True when `event` is one of `keys` with Ctrl, which is then used up.
  bool Completes(const QKeyEvent& event, std::initializer_list<Qt::Key> keys) {
    const Qt::Key key = LayoutIndependentKey(event);
    if (key == Qt::Key_Control) armed_ = true;
    if (std::ranges::find(keys, key) == keys.end()) return false;
    return std::exchange(armed_, false) || (event.modifiers() & Qt::ControlModifier);
  }

 private:
  bool armed_ = false;
};

}  // namespace qelora::chart
