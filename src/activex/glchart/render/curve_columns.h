#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "activex/chart/columns.h"
#include "activex/chart/picture.h"
#include "activex/glchart/model/chart_model.h"

namespace qelora::glchart {

/// The points that fall on one pixel column of the picture.
struct Column {
  int x = 0;
  int first_point = 0;
  int end_point = 0;

  bool operator==(const Column&) const = default;
};

/// The curves reduced to pixel columns, so that drawing costs what the plot is wide. A curve is reduced again only
/// when it or the columns have changed.
class CurveColumns {
 public:
  /// Cuts the visible points, and their neighbours just outside the plot, into columns. With steps a column's `x` is
  /// where its step begins.
  void Arrange(const ChartModel& model, chart::PixelScale scale);

  std::span<const Column> Columns() const { return columns_; }
  /// Where the last step ends.
  int EndX() const { return end_x_; }

  /// The curve's values in each column.
  std::span<const chart::ValueRange> Ranges(const CurveStore& store, int curve);

 private:
  struct Reduction {
    std::uint64_t revision = 0;
    std::vector<chart::ValueRange> ranges;
  };

  std::vector<Column> columns_;
  int end_x_ = 0;
  std::vector<Reduction> reductions_;
};

}  // namespace qelora::glchart
