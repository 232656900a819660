#include "activex/lampctl/digit_layout.h"

#include <QFontMetricsF>
#include <algorithm>

namespace qelora::activex {
namespace {

constexpr int kSideMargins = 16;
constexpr int kRims = 4;
constexpr int kGapBetweenDigits = 1;

}  // namespace

DigitLayout::DigitLayout(const DigitRow& row, const QSize& size, const QFont& face)
    : positions_(row.Positions()), whole_positions_(row.Positions() - row.Decimals()), height_(size.height()) {
  const int cells = positions_ + (row.Min() < 0 ? 2 : 1);
  cell_width_ = std::max(kGapBetweenDigits + 1, (size.width() - kSideMargins) / cells);
  font_ = FitFont(face, {cell_width_ - kGapBetweenDigits, height_ - kRims}, {"0"});
  const auto width_of = [&](QChar symbol) {
    return QFontMetricsF(font_.font).horizontalAdvance(symbol) * font_.squeeze;
  };
  point_width_ = qFloor(cell_width_ / 6 + width_of('.'));
  sign_width_ = qFloor(cell_width_ / 3 + width_of('-'));
  // The room of one point at the right balances the sign at the left.
  const double total = sign_width_ + positions_ * cell_width_ + point_width_ * (row.Decimals() > 0 ? 2 : 1);
  left_ = qFloor((size.width() - total) / 2);
}

QRectF DigitLayout::Cell(int position) const {
  const double point = position < whole_positions_ ? 0 : point_width_;
  return {left_ + sign_width_ + position * cell_width_ + point, 0, cell_width_, height_};
}

std::optional<int> DigitLayout::PositionAt(const QPointF& point) const {
  for (int position = positions_ - 1; position >= 0; --position) {
    if (Cell(position).contains(point)) return position;
  }
  return std::nullopt;
}

}  // namespace qelora::activex
