#include "activex/cgramma/cgramma.h"

#include <algorithm>
#include <cmath>

#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr double kRisePerHeight = 0.5;
constexpr double kSkewPerWidth = 0.24;
constexpr int kGridAlpha = 56;
constexpr double kMarkerRadius = 3.5;
constexpr double kMarkerStem = 14;

}  // namespace

CGramma::CGramma(QWidget* parent)
    : SpectrogramView(parent), cursor_color_(ToOleColor(Qt::white)), marker_color_(ToOleColor(kDanger)) {
  SetGridColor(ToOleColor(kMutedInk));
}

QPointF CGramma::Box::At(double x, double time, double level) const {
  const double depth = 1 - time;
  return QRectF(bounds).bottomLeft() +
         QPointF(x * surface.width + depth * surface.skew, -depth * surface.rise - level * surface.height);
}

CGramma::Box CGramma::Layout() const {
  Box box;
  Surface& surface = box.surface;
  const int box_height = std::max(2, height() - kLegendHeight - kScaleHeight - 2);
  surface.rise = static_cast<int>(box_height * kRisePerHeight);
  surface.height = box_height - surface.rise;
  box.level_marks = RangeMarks(LevelLow(), LevelSpan(), surface.height);
  box.time_marks = TimeMarks(surface.rise);

  const int left = ScaleWidth(box.level_marks);
  const int box_width = std::max(1, width() - left - ScaleWidth(box.time_marks));
  surface.skew = std::min(surface.rise, static_cast<int>(box_width * kSkewPerWidth));
  surface.width = box_width - surface.skew;
  box.x_marks = XMarks(surface.width);
  box.bounds = {QPoint(left, kLegendHeight + 1), surface.ImageSize()};
  return box;
}

Surface CGramma::DeviceSurface(const Box& box) const {
  const auto device = [&](int length) { return std::max(1, qRound(length * devicePixelRatioF())); };
  const auto [along_x, along_level, rise, skew] = box.surface;
  return {device(along_x), device(along_level), device(rise), device(skew)};
}

QPointF CGramma::FractionsAt(QPointF position) const {
  const Box box = Layout();
  const QPointF offset = position - box.At(0, 1, 0);
  const double depth = -offset.y() / box.surface.rise;
  return {(offset.x() - depth * box.surface.skew) / box.surface.width, 1 - depth};
}

SpectrogramView::Dimension CGramma::DimensionAt(QPointF position) const {
  if (position.x() < Layout().bounds.left()) return Dimension::kLevel;
  return FractionsAt(position).x() > 1 ? Dimension::kTime : Dimension::kX;
}

std::optional<QPoint> CGramma::CellAt(QPointF position) {
  const Box box = Layout();
  const Surface surface = DeviceSurface(box);
  const QPoint pixel = ((position - box.bounds.topLeft()) * devicePixelRatioF()).toPoint();
  return surface.CellAt(pixel, PeaksAt(surface.GridSize()), Levels());
}

void CGramma::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const Box box = Layout();
  DrawLegend(painter, {}, box.bounds.left());
  DrawWalls(painter, box);

  const Surface surface = DeviceSurface(box);
  const LevelScale scale = Levels();
  const int cursor_line = static_cast<int>(std::floor(std::clamp(CursorFractions().y(), -1.0, 2.0) * surface.rise));
  surface.Paint(image_, PeaksAt(surface.GridSize()), scale, cursor_line, FromOleColor(cursor_color_).rgb());
  DrawUnscaled(painter, box.bounds.topLeft(), image_);

  DrawScales(painter, box);
  DrawMarker(painter, box, scale);
}

void CGramma::DrawWalls(QPainter& painter, const Box& box) const {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  const QColor back = FromOleColor(BackColor());
  const auto wall = [&](const QColor& color, const QPolygonF& corners) {
    painter.setBrush(color);
    painter.drawPolygon(corners);
  };
  painter.setPen(FromOleColor(DigitColor(), kGridAlpha));
  wall(back.darker(110), {box.At(0, 1, 0), box.At(1, 1, 0), box.At(1, 0, 0), box.At(0, 0, 0)});
  wall(back.darker(103), {box.At(0, 1, 0), box.At(0, 1, 1), box.At(0, 0, 1), box.At(0, 0, 0)});
  wall(back.lighter(104), {box.At(0, 0, 0), box.At(1, 0, 0), box.At(1, 0, 1), box.At(0, 0, 1)});

  painter.setPen(FromOleColor(GridColor(), kGridAlpha));
  for (const auto& [x, label] : box.x_marks) {
    painter.drawPolyline(QPolygonF{box.At(x, 1, 0), box.At(x, 0, 0), box.At(x, 0, 1)});
  }
  for (const auto& [time, label] : box.time_marks) {
    painter.drawPolyline(QPolygonF{box.At(1, time, 0), box.At(0, time, 0), box.At(0, time, 1)});
  }
  for (const auto& [level, label] : box.level_marks) {
    painter.drawPolyline(QPolygonF{box.At(0, 1, level), box.At(0, 0, level), box.At(1, 0, level)});
  }
  painter.restore();
}

void CGramma::DrawScales(QPainter& painter, const Box& box) const {
  const formats::SpectrogramAxes axes = Axes();
  const QPointF front_left = box.At(0, 1, 0);
  const QPointF front_right = box.At(1, 1, 0);
  const QPointF top_left = box.At(0, 1, 1);
  const QPointF back_right = box.At(1, 0, 0);
  DrawBottomScale(painter, {front_left, front_right}, box.x_marks, axes.x.unit);
  DrawScale(painter, {front_left, top_left}, Qt::LeftEdge, box.level_marks, rect());
  DrawScale(painter, {back_right, front_right}, Qt::RightEdge, box.time_marks, rect());

  // Each unit stands above the upper end of its scale.
  constexpr QPointF kAboveLabel(0, -12);
  painter.drawText(QPointF(4, top_left.y()) + kAboveLabel, axes.level.unit);
  painter.drawText(back_right + QPointF(6, 0) + kAboveLabel, axes.time.unit);
}

void CGramma::DrawMarker(QPainter& painter, const Box& box, const LevelScale& scale) const {
  const QPointF place = CursorFractions();
  if (Row(CursorRow()).empty() || !QRectF(0, 0, 1, 1).contains(place)) return;
  const QPointF tip = box.At(place.x(), place.y(), scale.FractionOf(Cell(CursorColumn(), CursorRow())));
  const QPointF head = tip - QPointF(0, kMarkerStem);
  const QColor color = FromOleColor(marker_color_);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(color, 1.5, Qt::SolidLine, Qt::FlatCap));
  painter.drawLine(tip, head);
  painter.setPen(QPen(Qt::white, 1));
  painter.setBrush(color);
  painter.drawEllipse(head, kMarkerRadius, kMarkerRadius);
}

}  // namespace qelora::activex
