#include "analysis/windows/placement.h"

#include <QApplication>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <climits>
#include <cmath>
#include <tuple>
#include <utility>
#include <vector>

namespace qelora::analysis {
namespace {

constexpr int kSearchStep = 8;
/// Of the main window, and of the one that the user is working in.
constexpr double kWeightInUse = 10;

/// How many windows would have too little left in sight to be picked with the mouse.
int BuriedBy(const QRect& frame, std::span<const Neighbour> neighbours) {
  constexpr QMargins kLeastGrip(24, 24, 24, 24);
  return std::ranges::count_if(neighbours,
                               [&](const Neighbour& other) { return (frame + kLeastGrip).contains(other.frame); });
}

/// Squares make it worse to cover one window than a half of two.
double HiddenBy(const QRect& frame, std::span<const Neighbour> neighbours) {
  double hidden = 0;
  for (const Neighbour& neighbour : neighbours) {
    const QRect overlap = frame & neighbour.frame;
    hidden += neighbour.weight * std::pow(overlap.width() * overlap.height(), 2);
  }
  return hidden;
}

/// What the desktop will add to a new window's size. A window learns that only some time after it was shown, and a
/// hosted program's main window may never be.
QSize BorderLike(const QWidget& main_window) {
  constexpr QMargins kUsualFrame(4, 30, 4, 4);
  // The widget's own `frameSize` may still be that of the moment before it had a frame.
  const QWindow* shown = main_window.windowHandle();
  const QMargins frame = shown ? shown->frameMargins() : QMargins();
  return QSize(0, 0).grownBy(frame.isNull() ? kUsualFrame : frame);
}

}  // namespace

QRect FindPlace(const QRect& screen, QSize size, std::span<const Neighbour> neighbours, int home_x) {
  size = size.boundedTo(screen.size());
  QRect best(screen.topLeft(), size);
  std::tuple least{INT_MAX, 0.0, 0, 0, 0};
  for (const int width : {size.width(), size.width() * 3 / 4}) {
    for (int y = 0; y + size.height() <= screen.height(); y += kSearchStep) {
      for (int x = 0; x + width <= screen.width(); x += kSearchStep) {
        const QRect frame = QRect(x, y, width, size.height()).translated(screen.topLeft());
        const std::tuple cost{BuriedBy(frame, neighbours), HiddenBy(frame, neighbours), -width, y,
                              std::abs(frame.center().x() - home_x)};
        if (cost < least) std::tie(least, best) = std::pair(cost, frame);
      }
    }
  }
  return best;
}

void PlaceBeside(QWidget& window, const QWidget& main_window) {
  const QSize border = BorderLike(main_window);
  std::vector<Neighbour> neighbours;
  for (const QWidget* other : QApplication::topLevelWidgets()) {
    if (!other->isVisible() || other->isMinimized() || other->windowType() != Qt::Window) continue;
    const bool in_use = other == &main_window || other->isActiveWindow();
    neighbours.push_back({{other->pos(), other->size() + border}, in_use ? kWeightInUse : 1});
  }
  const QRect frame = FindPlace(main_window.screen()->availableGeometry(), window.size() + border, neighbours,
                                main_window.frameGeometry().center().x());
  window.resize(frame.size() - border);
  window.move(frame.topLeft());
}

}  // namespace qelora::analysis
