#include "activex/common/lit_control.h"

namespace qelora::activex {

QFont LitControl::Face() const {
  QFont font = NamedFont(font_face_);
  font.setStyleHint(QFont::SansSerif);
  font.setKerning(false);
  font.setBold(bold_);
  font.setItalic(italic_);
  return font;
}

void LitControl::DrawCaption(QPainter& painter, const QString& text, int min_length, QStringList others) const {
  constexpr int kMargin = 4;
  constexpr QChar kAverageCharacter = u'x';
  const QRectF box = rect().adjusted(kMargin, kMargin, -kMargin, -kMargin);
  others << text << QString(min_length + 1, kAverageCharacter);
  DrawFittedText(painter, box, text, FitFont(Face(), box.size(), others));
}

void LitDisplay::DrawGlass(QPainter& painter, const QColor& color) const {
  painter.fillRect(rect(), color);
  DrawBevel(painter, rect(), Relief::kSunken, bevels_);
}

}  // namespace qelora::activex
