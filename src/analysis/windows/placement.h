#pragma once

#include <QRect>
#include <span>

class QWidget;

namespace qelora::analysis {

/// A window that is on the screen already.
struct Neighbour {
  QRect frame;
  /// How much it matters that it stays in sight.
  double weight = 1;
};

/// The frame for a new window: where it hides least of its neighbours, and of such places the highest, which leaves
/// room for another below, and the nearest to `home_x`. It is a quarter narrower than `size` if that hides less.
QRect FindPlace(const QRect& screen, QSize size, std::span<const Neighbour> neighbours, int home_x);

/// Moves a window that is not yet shown to such a place among the program's other windows.
void PlaceBeside(QWidget& window, const QWidget& main_window);

}  // namespace qelora::analysis
