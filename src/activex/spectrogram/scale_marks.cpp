#include "activex/spectrogram/scale_marks.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/ticks.h"
#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr int kMarkLength = 4;
constexpr int kLabelGap = 3;
constexpr int kShortScale = 90;
constexpr int kTableMarkPitch = 44;

/// The margin stays as it is for labels of up to four digits, so the picture does not jump while it is zoomed.
constexpr int kLeastLabelWidth = 26;

ScaleMarks TableMarks(const CellWindow& window, int length_px, std::span<const float> table) {
  const int stride =
      static_cast<int>(std::ceil(window.Size() * kTableMarkPitch / std::max(length_px, kTableMarkPitch)));
  ScaleMarks marks;
  for (int cell = static_cast<int>(window.begin) / stride * stride; cell < std::ssize(table); cell += stride) {
    const double fraction = window.FractionOf(cell);
    if (fraction > 1) break;
    if (fraction >= 0) marks.push_back({fraction, chart::CoordinateLabel(table[cell]).trimmed()});
  }
  return marks;
}

}  // namespace

ScaleMarks RangeMarks(double start, double span, int length_px) {
  const double step = chart::NiceStep(span, chart::Divisions(length_px * 5 / 4, length_px < kShortScale ? 3 : 6), 10);
  ScaleMarks marks;
  for (const double tick : chart::Ticks(start, span, step)) {
    marks.push_back({(tick - start) / span, chart::TickLabel(tick, step)});
  }
  return marks;
}

ScaleMarks AxisMarks(const CellAxis& axis, int length_px, std::span<const float> table) {
  const CellWindow window = axis.Window();
  if (!table.empty()) return TableMarks(window, length_px, table);
  return RangeMarks(axis.ViewStart() - axis.Step() / 2, window.Size() * axis.Step(), length_px);
}

int ScaleWidth(const ScaleMarks& marks) {
  const QFontMetrics metrics(ScaleFont());
  int widest = kLeastLabelWidth;
  for (const ScaleMark& mark : marks) widest = std::max(widest, metrics.horizontalAdvance(mark.label));
  return widest + kMarkLength + 2 * kLabelGap;
}

void DrawScale(QPainter& painter, const QLineF& line, Qt::Edge side, const ScaleMarks& marks, const QRectF& room) {
  painter.setFont(ScaleFont());
  const QFontMetricsF metrics(painter.font());
  const QPointF outward = side == Qt::BottomEdge ? QPointF(0, 1) : QPointF(side == Qt::LeftEdge ? -1 : 1, 0);
  QRectF previous;
  for (const auto& [fraction, label] : marks) {
    const QPointF foot = line.pointAt(fraction);
    painter.drawLine(foot, foot + outward * kMarkLength);

    QRectF box(0, 0, metrics.horizontalAdvance(label), metrics.height());
    const double reach = (side == Qt::BottomEdge ? box.height() : box.width()) / 2;
    box.moveCenter(foot + outward * (kMarkLength + kLabelGap + reach));
    if (!room.contains(box) || box.intersects(previous)) continue;
    painter.drawText(box, Qt::AlignCenter | Qt::TextDontClip, label);
    previous = box.adjusted(-2 * kLabelGap, 0, 2 * kLabelGap, 0);
  }
}

}  // namespace qelora::activex
