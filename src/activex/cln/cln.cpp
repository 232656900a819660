#include "activex/cln/cln.h"

#include <algorithm>

#include "activex/chart/ticks.h"
#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr int kEndMargin = 6;  // Half a label.
constexpr int kNarrowestTube = 10;
constexpr int kMarkLength = 3;
constexpr int kLabelGap = 2;

}  // namespace

CLn::CLn(QWidget* parent) : QWidget(parent) {
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
}

void CLn::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), FromOleColor(back_color_));
  painter.setFont(ScaleFont());

  const double step = chart::NiceStep(scale_span_, chart::Divisions(2 * height(), 2), 10);
  const std::vector<double> ticks = chart::Ticks(scale_low_, scale_span_, step);
  int label_width = 0;
  for (const double tick : ticks) {
    label_width = std::max(label_width, painter.fontMetrics().horizontalAdvance(chart::TickLabel(tick, step)));
  }
  const bool labelled = label_width + kLabelGap + kMarkLength + kNarrowestTube <= width();
  const QRect tube =
      rect().adjusted(kMarkLength + (labelled ? label_width + kLabelGap : 0), kEndMargin, 0, -kEndMargin);
  DrawPanel(painter, tube, kGlass);

  const QRectF bore = tube.adjusted(kBevelWidth, kBevelWidth, -kBevelWidth, -kBevelWidth);
  const auto y_of = [&](double value) { return bore.bottom() - (value - scale_low_) / scale_span_ * bore.height(); };
  if (scale_span_ > 0 && value_ > scale_low_) {
    QRectF column = bore;
    column.setTop(std::max(bore.top(), y_of(value_)));
    painter.fillRect(column, ColorFor(*this, value_ > scale_low_ + scale_span_ ? kDanger : kAccent));
  }

  painter.setPen(kInk);
  for (const double tick : ticks) {
    const int y = qRound(y_of(tick) - 0.5);
    painter.fillRect(tube.left() - kMarkLength, y, kMarkLength, 1, kMutedInk);
    if (!labelled) continue;
    painter.drawText(QRect(0, y - kEndMargin, label_width, 2 * kEndMargin + 1),
                     Qt::AlignRight | Qt::AlignVCenter | Qt::TextDontClip, chart::TickLabel(tick, step));
  }
}

}  // namespace qelora::activex
