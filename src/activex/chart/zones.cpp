#include "activex/chart/zones.h"

#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

namespace qelora::chart {
namespace {

constexpr int kQuarters = 4;
constexpr int kCursorSize = 32;

/// An arrow along the line from `tail` to `tip`, both counted from the cursor's hot spot.
QPainterPath Arrow(QPointF tail, QPointF tip) {
  const QLineF shaft(tail, tip);
  const double back = -shaft.length();
  const QPolygonF arrow(QList<QPointF>{{back, -1}, {-5, -1}, {-5, -4}, {0, 0}, {-5, 4}, {-5, 1}, {back, 1}});
  QPainterPath path;
  path.addPolygon(QTransform().translate(tip.x(), tip.y()).rotate(-shaft.angle()).map(arrow));
  path.closeSubpath();
  return path;
}

QPainterPath ArrowsApart(QPointF direction) {
  return Arrow(2 * direction, 13 * direction) + Arrow(-2 * direction, -13 * direction);
}

QPainterPath ArrowsTogether(QPointF direction) {
  return Arrow(13 * direction, 2 * direction) + Arrow(-13 * direction, -2 * direction);
}

QPainterPath Box(const QRectF& rect) {
  QPainterPath path;
  path.addRect(rect);
  return path;
}

QPainterPath Shape(Zone zone) {
  constexpr QPointF kUp(0, -1);
  constexpr QPointF kRight(1, 0);
  switch (zone) {
    case Zone::kPlot:
      return ArrowsApart(kRight) + Box({-1, -11, 2, 22});
    case Zone::kScrollUp:
      return Arrow(-10 * kUp, 10 * kUp);
    case Zone::kZoomInY:
      return ArrowsApart(kUp);
    case Zone::kZoomOutY:
      return ArrowsTogether(kUp);
    case Zone::kScrollDown:
      return Arrow(10 * kUp, -10 * kUp);
    case Zone::kScrollLeft:
      return Arrow(10 * kRight, -10 * kRight);
    case Zone::kZoomOutX:
      return ArrowsTogether(kRight);
    case Zone::kZoomInX:
      return ArrowsApart(kRight);
    case Zone::kScrollRight:
      return Arrow(-10 * kRight, 10 * kRight);
    case Zone::kAutoScale:
      return Box({-12, -12, 24, 24}) - Box({-11, -11, 22, 22}) + ArrowsApart({0.65, 0.65}) + ArrowsApart({0.65, -0.65});
    case Zone::kNone:
      break;
  }
  return {};
}

}  // namespace

Zone ZoneAt(const QRect& plot, QPoint point) {
  const QPoint offset = point - plot.topLeft();
  if (plot.isEmpty() || offset.y() < 0) return Zone::kNone;
  if (offset.x() <= 0) {
    const int quarter = offset.y() * kQuarters / plot.height();
    return quarter < std::ssize(kVerticalZones) ? kVerticalZones[quarter] : Zone::kNone;
  }
  if (offset.y() < plot.height()) return Zone::kPlot;
  constexpr std::array kBottomStrip{Zone::kScrollLeft, Zone::kZoomOutX, Zone::kZoomInX, Zone::kScrollRight};
  const int quarter = offset.x() * kQuarters / plot.width();
  return quarter < std::ssize(kBottomStrip) ? kBottomStrip[quarter] : Zone::kNone;
}

QCursor ZoneCursor(Zone zone) {
  if (zone == Zone::kNone) return Qt::ArrowCursor;
  QPixmap picture(kCursorSize, kCursorSize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(kCursorSize / 2, kCursorSize / 2);
  const QPainterPath shape = Shape(zone);
  painter.strokePath(shape, QPen(Qt::white, 2));  // The rim keeps the shape visible on a dark chart.
  painter.fillPath(shape, Qt::black);
  painter.end();
  return QCursor(picture);
}

}  // namespace qelora::chart
