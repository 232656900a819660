#include "activex/glchart/model/cursor.h"

#include <algorithm>

#include "activex/glchart/model/axes.h"

namespace qelora::glchart {
namespace {

constexpr int kStepsToPointer = 5;

int NearestVisiblePoint(const GraphBlock& block, const Axes& axes, int point) {
  const bool ends_on_points = HasExponentX(block) && block.TypeLine != LineType::kSteps;
  const int first = Truncate(axes.StartIndex() + (ends_on_points ? 0.1 : 0.5));
  const int last = Truncate(axes.EndIndex() - (ends_on_points || IsAtCoordinates(block) ? 0 : 0.5));
  point = std::min(std::max(point, first), last);
  const int pixel = RoundPixel(axes.PointPixel(point));
  // The middle of a band that fills the plot may lie beyond it, but no other value is in view.
  const bool fills_plot = first == last && block.AltCoords == XMode::kExplicit && IsAtCoordinates(block);
  if (pixel < block.PlotLeft + 1 && !fills_plot) ++point;
  if (pixel > block.PlotLeft + block.PlotWidth - 1 && !fills_plot) --point;
  return std::clamp(point, 0, block.PointCount - 2);
}

}  // namespace

void PlaceCursor(ChartModel& model) {
  const Axes axes(model);
  model.block.Px = NearestVisiblePoint(model.block, axes, model.block.Px);
  model.block.CursorX = RoundPixel(axes.PointPixel(model.block.Px));
}

void StepCursor(ChartModel& model, int points) {
  model.block.Px += points;
  PlaceCursor(model);
}

void FollowPointer(ChartModel& model, int pointer_x) {
  const GraphBlock& block = model.block;
  const Axes axes(model);
  const auto points_to = [&](int pixel) {
    return NearestVisiblePoint(block, axes, Truncate(axes.XToPointIndex(axes.PixelToX(pixel)))) - block.Px;
  };
  const int distance = points_to(pointer_x);
  if (distance == 0) return;
  const int direction = distance > 0 ? 1 : -1;
  const int to_next_pixel = direction * points_to(block.CursorX + direction);
  const int step = std::max({std::abs(distance) / kStepsToPointer, to_next_pixel, 1});
  StepCursor(model, direction * std::min(step, std::abs(distance)));
}

}  // namespace qelora::glchart
