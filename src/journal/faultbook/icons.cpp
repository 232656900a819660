#include "journal/faultbook/icons.h"

namespace qelora::faultbook {
namespace {

using platform::EventType;

constexpr int kSize = 64;
constexpr QColor kGreen(0x2E, 0x9B, 0x45);
constexpr QColor kRed(0xD3, 0x2F, 0x2F);
constexpr QColor kAmber(0xEE, 0x9A, 0x00);
constexpr QColor kBlue(0x23, 0x66, 0xB8);

enum class Shape { kDisc, kTriangle, kShield };

QIcon Draw(const std::function<void(QPainter&)>& draw) {
  QPixmap picture(kSize, kSize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  draw(painter);
  painter.end();
  return picture;
}

QPen Stroke(const QColor& color, double width) {
  return {color, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin};
}

/// White strokes on a coloured shape.
QIcon Badge(Shape shape, const QColor& color, const QList<QLine>& sign) {
  return Draw([&](QPainter& painter) {
    painter.setPen(Stroke(color, 4));
    painter.setBrush(color);
    if (shape == Shape::kDisc) painter.drawEllipse(8, 8, 48, 48);
    if (shape == Shape::kTriangle) painter.drawPolygon(QPolygon({{32, 7}, {58, 54}, {6, 54}}));
    if (shape == Shape::kShield)
      painter.drawPolygon(QPolygon({{32, 6}, {53, 13}, {51, 43}, {32, 58}, {13, 43}, {11, 13}}));
    painter.setPen(Stroke(Qt::white, 6));
    painter.drawLines(sign);
  });
}

}  // namespace

QIcon EventIcon(EventType type) {
  const QList<QLine> tick = {{20, 33, 28, 41}, {28, 41, 44, 24}};
  const QList<QLine> cross = {{23, 23, 41, 41}, {23, 41, 41, 23}};
  switch (type) {
    case EventType::kError:
      return Badge(Shape::kDisc, kRed, cross);
    case EventType::kWarning:
      return Badge(Shape::kTriangle, kAmber, {{32, 23, 32, 37}, {32, 46, 32, 47}});
    case EventType::kInformation:
      return Badge(Shape::kDisc, kBlue, {{32, 19, 32, 20}, {32, 30, 32, 45}});
    case EventType::kAuditSuccess:
      return Badge(Shape::kShield, kGreen, tick);
    case EventType::kAuditFailure:
      return Badge(Shape::kShield, kRed, cross);
    default:
      return Badge(Shape::kDisc, kGreen, tick);
  }
}

QIcon MailIcon() {
  return Draw([](QPainter& painter) {
    painter.setPen(Stroke(kBlue, 4));
    painter.setBrush(Qt::white);
    painter.drawRect(5, 13, 54, 38);
    painter.drawPolyline(QPolygon({{5, 13}, {32, 36}, {59, 13}}));
  });
}

QIcon PreviewIcon() {
  return Draw([](QPainter& painter) {
    painter.setPen(Stroke(kBlue, 4));
    painter.setBrush(Qt::white);
    painter.drawRect(9, 5, 38, 50);
    painter.drawLine(17, 16, 39, 16);
    painter.drawEllipse(25, 26, 24, 24);
    painter.setPen(Stroke(kBlue, 7));
    painter.drawLine(47, 48, 57, 58);
  });
}

}  // namespace qelora::faultbook
