#pragma once

#include <QRectF>
#include <optional>

#include "activex/common/fitted_text.h"
#include "activex/lampctl/digit_row.h"

namespace qelora::activex {

/// Where the sign, the digits and the point of a row stand in a display of a given size.
class DigitLayout {
 public:
  DigitLayout(const DigitRow& row, const QSize& size, const QFont& face);

  const FittedFont& Font() const { return font_; }
  QRectF Sign() const { return {left_, 0, sign_width_, height_}; }
  QRectF Point() const { return {Cell(whole_positions_ - 1).right(), 0, point_width_, height_}; }
  QRectF Cell(int position) const;

  std::optional<int> PositionAt(const QPointF& point) const;

 private:
  int positions_;
  int whole_positions_;
  double height_;
  double cell_width_;
  double sign_width_;
  double point_width_;
  double left_;
  FittedFont font_;
};

}  // namespace qelora::activex
