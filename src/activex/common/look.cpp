#include "activex/common/look.h"

#include <QLinearGradient>
#include <QWidget>

namespace qelora::activex {
namespace {

QFont FamilyFont() {
  QFont font;
  font.setFamilies({"Liberation Sans", "Arial"});
  font.setStyleHint(QFont::SansSerif);
  font.setKerning(false);
  return font;
}

}  // namespace

QFont ReadoutFont() {
  QFont font = FamilyFont();
  font.setBold(true);
  return font;
}

QFont ScaleFont() {
  QFont font = FamilyFont();
  font.setBold(false);
  font.setPixelSize(11);
  return font;
}

QFont NamedFont(QString name) {
  return QFont(name.remove(" Cyr"));
}

QColor Disabled(const QColor& color) {
  const int grey = (qGray(color.rgb()) + qGray(FromOleColor(kButtonFace).rgb())) / 2;
  return QColor(grey, grey, grey);
}

QColor ColorFor(const QWidget& widget, const QColor& color) {
  return widget.isEnabled() ? color : Disabled(color);
}

void DrawPanel(QPainter& painter, const QRect& bounds, const QColor& color, Relief relief, Qt::Edges edges) {
  // The middle of the surface keeps the colour exactly; only its rims curve away.
  const QColor lit = color.lighter(105);
  const QColor shaded = color.darker(107);
  QLinearGradient surface(0, bounds.top(), 0, bounds.bottom() + 1);
  surface.setColorAt(0, relief == Relief::kSunken ? shaded : lit);
  surface.setColorAt(0.35, color);
  surface.setColorAt(0.65, color);
  surface.setColorAt(1, relief == Relief::kSunken ? color : shaded);
  painter.fillRect(bounds, surface);
  DrawBevel(painter, bounds, relief, edges);
}

void DrawFocusFrame(QPainter& painter, const QRect& bounds) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(kAccent, 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(QRectF(bounds).adjusted(0.5, 0.5, -0.5, -0.5));
  painter.restore();
}

void DrawDropArrow(QPainter& painter, const QRectF& bounds, const QColor& color) {
  const QPointF centre = bounds.center();
  const QPointF corners[] = {centre + QPointF(-3.5, -1.5), centre + QPointF(0, 2), centre + QPointF(3.5, -1.5)};
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(color, 1.6, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.drawPolyline(corners, std::size(corners));
  painter.restore();
}

}  // namespace qelora::activex
