#include "activex/glchart/render/curve_columns.h"

#include <algorithm>
#include <cmath>

#include "activex/glchart/model/axes.h"

namespace qelora::glchart {
namespace {

/// The pixel at which a point is drawn: where its step begins, or its middle.
int ColumnX(const ChartModel& model, const Axes& axes, chart::PixelScale scale, int point) {
  if (model.block.TypeLine != LineType::kSteps) return scale.Pixel(axes.PointPixel(point));
  const bool at_coordinates = IsAtCoordinates(model.block);
  return scale.Pixel(axes.XToPixel(at_coordinates ? PointX(model, point) : UniformX(model.block, point - 0.5)));
}

std::vector<Column> ColumnsAtCoordinates(const ChartModel& model, const Axes& axes, chart::PixelScale scale, int first,
                                         int end) {
  const bool merge = model.block.AltCoords != XMode::kPointByPoint;
  std::vector<Column> columns;
  for (int point = first; point < end; ++point) {
    const int x = ColumnX(model, axes, scale, point);
    if (!merge || columns.empty() || x != columns.back().x) columns.push_back({x, point, point});
    ++columns.back().end_point;
  }
  return columns;
}

/// Finds where each column ends without visiting its points.
std::vector<Column> UniformColumns(const ChartModel& model, const Axes& axes, chart::PixelScale scale, int first,
                                   int end) {
  const double lead = model.block.TypeLine == LineType::kSteps ? 0 : 0.5;
  std::vector<Column> columns;
  for (int point = first; point < end; point = columns.back().end_point) {
    const int x = ColumnX(model, axes, scale, point);
    const int next = Truncate(std::ceil(axes.XToPointIndex(axes.PixelToX(scale.Start(x + 1))) - lead));
    columns.push_back({x, point, std::clamp(next, point + 1, end)});
  }
  return columns;
}

int FirstDrawnPoint(const GraphBlock& block) {
  const bool positive_only = HasExponentX(block) || (block.Narrowspec && block.AltCoords == XMode::kUniform);
  return positive_only ? FirstPositivePoint(block).value_or(block.PointCount) : 0;
}

}  // namespace

void CurveColumns::Arrange(const ChartModel& model, chart::PixelScale scale) {
  const GraphBlock& block = model.block;
  const Axes axes(model);
  int first = 0;
  int end = block.PointCount - 1;
  if (block.AltCoords != XMode::kPointByPoint) {
    first = std::max(Truncate(axes.StartIndex()) - 1, FirstDrawnPoint(block));
    end = std::min(Truncate(axes.EndIndex()) + 2, end);
  }
  auto columns = IsAtCoordinates(block) ? ColumnsAtCoordinates(model, axes, scale, first, end)
                                        : UniformColumns(model, axes, scale, first, end);
  if (columns != columns_) reductions_.clear();
  columns_ = std::move(columns);
  end_x_ = ColumnX(model, axes, scale, end);
  reductions_.resize(block.Number);
}

std::span<const chart::ValueRange> CurveColumns::Ranges(const CurveStore& store, int curve) {
  Reduction& reduction = reductions_[curve];
  if (reduction.revision != store.Revision(curve)) {
    reduction.revision = store.Revision(curve);
    reduction.ranges.resize(columns_.size());
    std::ranges::transform(columns_, reduction.ranges.begin(), [values = store.Curve(curve)](const Column& column) {
      return chart::MinMax(values.subspan(column.first_point, column.end_point - column.first_point));
    });
  }
  return reduction.ranges;
}

}  // namespace qelora::glchart
