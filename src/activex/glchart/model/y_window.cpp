#include "activex/glchart/model/y_window.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "activex/chart/columns.h"
#include "activex/glchart/model/axes.h"

namespace qelora::glchart {
namespace {

constexpr double kFitMargin = 0.1;
constexpr double kLargestExponent = 40;

bool IsLinearDataOnRatioScale(const GraphBlock& block) {
  return block.TypeYData == YData::kLinear && block.TypeYAxis != YScale::kLinear;
}

bool OverflowsAsRatio(double decibels) {
  return FromDecibels(decibels, 1) > FLT_MAX;
}

double SmallestSpan(const GraphBlock& block) {
  if (block.TypeYAxis == YScale::kLogarithmic) {
    return OnYScale(block, block.UporVerh + block.UporDelta) - OnYScale(block, block.UporVerh);
  }
  return IsLinearDataOnRatioScale(block) ? std::log10(block.UporDelta + 1) : OnYScale(block, block.UporDelta);
}

void KeepStartBetween(GraphBlock& block, double bottom, double top) {
  block.Mathly = std::max(block.Mathly, bottom);
  if (block.Mathly + block.Mathdy > top) block.Mathly = top - block.Mathdy;
}

/// Keeps the window inside what a float can hold.
void LimitYRangeForScale(GraphBlock& block) {
  const double top = block.TypeYAxis == YScale::kLogarithmic ? kLargestExponent : FLT_MAX;
  block.Mathdy = std::min(block.Mathdy, 2 * top);
  KeepStartBetween(block, -top, top);
}

void FinishUserChange(ChartModel& model) {
  if (model.block.MakeUpor) {
    ApplyYLimits(model);
  } else {
    LimitYRangeForScale(model.block);
  }
  PublishYWindow(model);
}

/// The part of a curve that a fit looks at.
std::span<const float> VisibleValues(const ChartModel& model, int curve, int first, int end) {
  if (model.block.NumVisiblePoints >= 0) end = std::min(end, model.block.NumVisiblePoints);
  end = std::max(end, 1);
  first = std::min(first, end - 1);
  return model.store.Curve(curve).subspan(first, end - first);
}

struct Extent {
  double low = HUGE_VAL;
  double high = -HUGE_VAL;

  void Include(double value) {
    low = std::min(low, value);
    high = std::max(high, value);
  }
};

/// Widens `extent`, which is on the Y scale, to hold `values`. False when one of them has no place on the scale.
bool Include(const GraphBlock& block, std::span<const float> values, Extent& extent) {
  chart::ValueRange range = chart::MinMax(values);
  if (range.IsEmpty()) return true;
  if (block.TypeYData == YData::kDecibel && block.TypeYAxis != YScale::kDecibel && OverflowsAsRatio(range.max)) {
    return false;
  }
  if (IsLinearDataOnRatioScale(block) && range.min <= 0) {
    extent.low = std::min<double>(extent.low, std::log10(FLT_MIN));
    range = {};
    for (const float value : values) {
      if (value > 0) range.Include(value);
    }
    if (range.IsEmpty()) return true;
  }
  extent.Include(OnYScale(block, range.min));
  extent.Include(OnYScale(block, range.max));
  return true;
}

}  // namespace

void ApplyYLimits(ChartModel& model) {
  GraphBlock& block = model.block;
  model.y_span_limited = false;
  if (block.TypeYData == YData::kDecibel && block.TypeYAxis == YScale::kLinear && OverflowsAsRatio(block.UporVerh)) {
    return;
  }
  const double top = OnYScale(block, block.UporVerh);
  const double bottom = OnYScale(block, block.UporNis);
  const double smallest = SmallestSpan(block);
  if (IsLinearDataOnRatioScale(block)) block.Mathdy = std::min(block.Mathdy, top - bottom);
  model.y_span_limited = block.Mathdy <= smallest;
  block.Mathdy = std::max(block.Mathdy, smallest);
  if (!IsLinearDataOnRatioScale(block)) block.Mathdy = std::min(block.Mathdy, top - bottom);
  KeepStartBetween(block, bottom, top);
}

void ScrollY(ChartModel& model, double share) {
  model.block.Mathly += share * model.block.Mathdy;
  FinishUserChange(model);
}

void ZoomY(ChartModel& model, double factor) {
  GraphBlock& block = model.block;
  if (factor > 1 || !block.MakeUpor || !model.y_span_limited) {
    block.Mathly += block.Mathdy * (1 - factor) / 2;
    block.Mathdy *= factor;
  }
  FinishUserChange(model);
}

void FitY(ChartModel& model, HiddenFirstCurve hidden_first) {
  GraphBlock& block = model.block;
  const Axes axes(model);
  const int first = Truncate(axes.StartIndex() + 0.5);
  const int end = Truncate(axes.EndIndex() + 0.5);
  Extent extent;
  if (hidden_first == HiddenFirstCurve::kCountsAsZero && !block.Valid[0]) extent = {0, block.UporDelta};
  int curves_fitted = 0;
  for (const int curve : model.ShownCurves()) {
    if (!Include(block, VisibleValues(model, curve, first, end), extent)) break;
    ++curves_fitted;
  }
  if (curves_fitted == 0) return;
  if (extent.low == HUGE_VAL) extent.Include(0);
  const double range = extent.high > extent.low ? extent.high - extent.low : block.UporDelta;
  block.Mathly = extent.low - range * kFitMargin;
  block.Mathdy = range * (1 + 2 * kFitMargin);
  if (block.MakeUpor) ApplyYLimits(model);
  PublishYWindow(model);
}

chart::Interval ShownY(const GraphBlock& block) {
  return {FromYScale(block, block.Mathly), FromYScale(block, block.Mathly + block.Mathdy)};
}

void ShowY(ChartModel& model, chart::Interval values) {
  GraphBlock& block = model.block;
  if (!(values.to > values.from)) return;
  if (IsLinearDataOnRatioScale(block) && values.from <= 0) return FitY(model, HiddenFirstCurve::kIgnored);
  block.Mathly = OnYScale(block, values.from);
  block.Mathdy = OnYScale(block, values.to) - block.Mathly;
  if (block.MakeUpor) ApplyYLimits(model);
  PublishYWindow(model);
}

void PublishYWindow(ChartModel& model) {
  model.properties.mathly = model.block.Mathly;
  model.properties.mathdy = model.block.Mathdy;
}

}  // namespace qelora::glchart
