#include "activex/grid/model.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/columns.h"
#include "activex/chart/truncate.h"

namespace qelora::grid {
namespace {

using chart::Truncate;
using chart::Zone;

constexpr int kSplineLineType = 4;
constexpr double kStepsToPointer = 5;
constexpr double kLogarithmicRangeDb = 100;

}  // namespace

void Model::Settle() {
  window.Repair();
  cursor = std::clamp(cursor, 0, curves.size() - 1);
}

bool Model::UsesOwnCoordinates() const {
  return (axis_flags & kOwnCoordinates) && !(axis_flags & kAlwaysUniformXLabels) && last_line_type != kSplineLineType;
}

double Model::ShownX(int index) const {
  return UsesOwnCoordinates() ? curves.Coordinates()[index] : window.XOf(index, curves.size());
}

CursorBand Model::Cursor() const {
  const double points_from_left = cursor - FirstIndexInView();
  const int offset = Truncate(points_from_left * PixelsPerPoint());
  return {plot.left() + offset + 1, std::max(1, Truncate((points_from_left + 1) * PixelsPerPoint() - offset))};
}

void Model::KeepCursorInView() {
  cursor = std::max(cursor, Truncate(window.IndexAt(window.left, curves.size())));
  cursor = std::min(cursor, Truncate(window.IndexAt(window.left + window.width, curves.size())));
  cursor = std::clamp(cursor, 0, curves.size() - 1);
}

void Model::StepCursor(int points) {
  cursor += points;
  KeepCursorInView();
}

void Model::ApproachCursor(int column) {
  const CursorBand band = Cursor();
  const int points = std::max(1, Truncate(std::abs(column - band.column) / kStepsToPointer / PixelsPerPoint()));
  if (column > band.column + band.width) StepCursor(points);
  if (column < band.column) StepCursor(-points);
}

void Model::AutoScaleY() {
  int end = Truncate(window.IndexAt(window.left + window.width, curves.size()));
  if (visible_points >= 0) end = std::min(end, visible_points);
  end = std::clamp(end, 1, curves.size());
  const int begin = std::clamp(Truncate(window.IndexAt(window.left, curves.size())), 0, end - 1);

  chart::ValueRange range{static_cast<float>(window.upper_limit), static_cast<float>(window.lower_limit)};
  for (const int curve : curves.Shown())
    range = chart::MinMax(curves.Samples(curve).subspan(begin, end - begin), range);
  if (range.IsEmpty()) range = {0, 0};

  const double padding = range.min == range.max ? 1 : 0;
  const double high = range.max + padding;
  const double low = range.min - padding;
  window.FitY(logarithmic ? std::max(low, high - kLogarithmicRangeDb) : low, high);
  KeepCursorInView();
}

void Model::Click(Zone zone) {
  if (zone == Zone::kAutoScale) AutoScaleY();
  if (const auto step = chart::ClickStep(zone)) step->IsOnX() ? ApplyToX(*step) : ApplyToY(*step);
}

void Model::Wheel(Zone zone, bool forwards) {
  if (zone == Zone::kPlot) StepCursor(forwards ? 1 : -1);
  if (const auto step = chart::WheelStep(zone, forwards)) step->IsOnX() ? ApplyToX(*step) : ApplyToY(*step);
}

double Model::PixelsPerPoint() const {
  return (plot.width() - 3) / window.PointsInView(curves.size());
}

double Model::FirstIndexInView() const {
  return std::max(0.0, window.IndexAt(window.left, curves.size()));
}

void Model::ApplyToX(chart::ScaleStep step) {
  if (step.IsZoom()) {
    window.ZoomX(step.Factor(), static_cast<double>(Cursor().column - plot.left()) / plot.width(), curves.size());
  } else {
    window.ScrollX(step.Share());
  }
  KeepCursorInView();
}

void Model::ApplyToY(chart::ScaleStep step) {
  if (!step.IsZoom()) return window.ScrollY(step.Share());
  step.fine ? window.ZoomYFine(step.Factor()) : window.ZoomY(step.Factor());
}

}  // namespace qelora::grid
