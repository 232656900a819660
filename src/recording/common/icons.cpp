#include "recording/common/icons.h"

#include <QPainter>
#include <QPainterPath>

namespace qelora::recording {
namespace {

constexpr int kSize = 64;

QPolygonF Arrow(double left, double right) {
  return QPolygonF({{left, 10}, {right, 32}, {left, 54}});
}

QPainterPath Outline(Symbol symbol) {
  QPainterPath path;
  switch (symbol) {
    case Symbol::kRecord:
      path.addEllipse(8, 8, 48, 48);
      break;
    case Symbol::kStop:
      path.addRect(12, 12, 40, 40);
      break;
    case Symbol::kPlay:
      path.addPolygon(Arrow(14, 54));
      break;
    case Symbol::kPause:
      path.addRect(12, 10, 14, 44);
      path.addRect(38, 10, 14, 44);
      break;
    case Symbol::kResume:
      path.addRect(8, 10, 10, 44);
      path.addPolygon(Arrow(26, 60));
      break;
    case Symbol::kNext:
      path.addPolygon(Arrow(8, 42));
      path.addRect(44, 10, 10, 44);
      break;
  }
  return path;
}

}  // namespace

QIcon SymbolIcon(Symbol symbol) {
  QPixmap picture(kSize, kSize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.fillPath(Outline(symbol), symbol == Symbol::kRecord ? QColor(215, 30, 30) : QColor(35, 85, 160));
  painter.end();
  return picture;
}

}  // namespace qelora::recording
