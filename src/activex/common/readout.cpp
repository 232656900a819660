#include "activex/common/readout.h"

#include "activex/common/fitted_text.h"

namespace qelora::activex {

Readout::Readout(QWidget* parent) : QWidget(parent) {
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void Readout::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawPanel(painter, rect(), ColorFor(*this, FromOleColor(back_color_)));
  const double side = kBevelWidth + std::min(width(), height()) * 0.08;
  const double rim = kBevelWidth + height() * 0.04;
  painter.setPen(ColorFor(*this, FromOleColor(text_color_)));
  DrawFittedText(painter, QRectF(rect()).adjusted(side, rim, -side, -rim), text_, ReadoutFont());
}

}  // namespace qelora::activex
