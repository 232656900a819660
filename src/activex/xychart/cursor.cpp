#include "activex/xychart/cursor.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/truncate.h"
#include "activex/chart/value_text.h"
#include "platform/numbers.h"

namespace qelora::xychart {
namespace {

/// The cursor's place in the plot, from 0 to 1 on each axis.
QPointF CursorShares(const Model& model) {
  constexpr int kInset = 4;
  const QRect& plot = model.plot;
  const int x = model.cursor.x() < plot.left() ? kInset : std::min(model.cursor.x() - plot.left(), plot.width());
  const int y = std::clamp(model.cursor.y() - plot.top(), 0, plot.height());
  return {static_cast<double>(x) / plot.width(), 1 - static_cast<double>(y) / plot.height()};
}

int PlaceUnderCursor(const Model& model) {
  const double time = model.axes[kTime].ValueAt(CursorShares(model).x());
  return std::clamp(chart::Truncate(model.IndexAt(time)), 0, model.points.length() - 1);
}

std::optional<int> NearestPoint(const Model& model) {
  const Plane& plane = model.plane();
  const Axis& horizontal = model.axes[plane.horizontal];
  const Axis& vertical = model.axes[plane.vertical];
  const QPointF shares = CursorShares(model);
  const QPointF target(horizontal.ValueAt(shares.x()), vertical.ValueAt(shares.y()));

  std::optional<int> nearest;
  double least = std::pow(horizontal.Range(), 2) + std::pow(vertical.Range(), 2);
  const Track& x = model.points[plane.horizontal];
  const Track& y = model.points[plane.vertical];
  for (int i = 0, count = model.points.count(); i < count; ++i) {
    const QPointF offset = QPointF(x[i], y[i]) - target;
    if (const double distance = QPointF::dotProduct(offset, offset); distance <= least) {
      least = distance;
      nearest = i;
    }
  }
  return nearest;
}

}  // namespace

std::optional<int> ReadCursor(const Model& model) {
  if (model.points.count() < 1) return std::nullopt;
  if (model.plane().IsTimePlot()) return PlaceUnderCursor(model);
  return model.marker ? std::clamp(*model.marker, 0, model.points.count() - 1) : NearestPoint(model);
}

QString ReadoutText(const Model& model, int index) {
  QString text = platform::FormatNumber(model.axes[kTime].format, model.TimeOf(index));
  for (const AxisId axis : {model.plane().horizontal, model.plane().vertical}) {
    if (axis == kTime) continue;
    text += "    " + chart::ValueText(model.axes[axis].format, model.points.ValueAt(axis, index));
  }
  return text;
}

void PlaceCursor(Model& model, QPoint position) {
  model.cursor = position;
  model.marker.reset();
}

void StepCursor(Model& model, int direction) {
  if (model.plane().IsFigure()) {
    if (const std::optional<int> index = ReadCursor(model)) model.marker = *index + direction;
    return;
  }
  const QRect& plot = model.plot;
  const int pixels = std::max(1, chart::Truncate(plot.width() * model.TimePerPlace() / model.axes[kTime].span));
  const int x = std::max(model.cursor.x(), plot.left()) + direction * pixels;
  model.cursor.setX(std::clamp(x, plot.left(), plot.left() + plot.width()));
}

}  // namespace qelora::xychart
