#include "activex/glchart/sheet/limits.h"

#include <algorithm>
#include <cmath>

#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/x_window.h"

namespace qelora::glchart {
namespace {

constexpr int kFewestPoints = 5;

/// Cuts `value` to three decimals more than `magnitude` needs for its first digit. One that falls short of a decimal
/// only by what a float rounds off, as a level over a float reference does, has that decimal.
double RoundToMagnitude(double value, double magnitude) {
  constexpr double kRoundedOff = 1e-3;
  const double decimals = 3 + (magnitude > 0 ? std::max(std::ceil(-std::log10(magnitude)), 0.0) : 0);
  const double scale = std::pow(10.0, decimals);
  return std::trunc(value * scale + std::copysign(kRoundedOff, value)) / scale;
}

Limits Rounded(Limits limits, double magnitude) {
  return {RoundToMagnitude(limits.low, magnitude), RoundToMagnitude(limits.high, magnitude)};
}

/// The scale in whose units the limits of `scale` are shown.
YScale UnitsOf(YScale scale, YData data) {
  return scale == YScale::kLogarithmic && data == YData::kLinear ? YScale::kLinear : scale;
}

double ConvertLimit(double limit, YScale from, YScale to, double reference) {
  if (from == to) return limit;
  if (from == YScale::kLogarithmic) limit = std::pow(10.0, limit);
  if (from == YScale::kDecibel) limit = FromDecibels(limit, reference);
  if (to == YScale::kLogarithmic) return std::log10(limit);
  return to == YScale::kDecibel ? ToDecibels(limit, reference) : limit;
}

Limits UniformWindow(Limits limits, const GraphBlock& block) {
  const double step = XStep(block);
  return {limits.low - block.Xfirst >= step ? limits.low : block.Xfirst,
          limits.high < block.Xend - step ? limits.high : block.Xend};
}

/// The window around the points whose coordinates lie between the limits, and no fewer than five of them.
Limits ExplicitWindow(Limits limits, std::span<const float> coordinates, const GraphBlock& block) {
  const int last = block.PointCount - 1;
  const auto first_from = [&](int start, auto is_wanted) {
    while (start < last && !is_wanted(coordinates[start])) ++start;
    return start;
  };
  const auto low = static_cast<float>(limits.low);
  const auto high = static_cast<float>(limits.high);
  int first = first_from(0, [&](float x) { return x >= low; });
  if (coordinates[first] < low) first = 0;
  first = std::max(std::min(first, block.PointCount - kFewestPoints), 0);
  const int nearest_end = std::min(std::max(first + kFewestPoints - 1, kFewestPoints), last);
  if (IsAtCoordinates(block)) {
    return {coordinates[first], coordinates[first_from(nearest_end, [&](float x) { return x >= high; })]};
  }
  const int end = first_from(nearest_end, [&](float x) { return x > high; });
  return {UniformX(block, first - 0.5), UniformX(block, end - 0.5)};
}

/// In exponents, snapped to the points or to their steps.
Limits ExponentWindow(Limits limits, const GraphBlock& block) {
  const double step = XStep(block);
  const double base = UniformX(block, FirstPositivePoint(block).value_or(0));
  const double half = block.TypeLine == LineType::kSteps ? 0.5 : 0;
  const double first = std::trunc((limits.low - base) / step + half);
  const double last = std::max(std::trunc((limits.high - base) / step + half), std::max(first, 0.0) + 1);
  return {first > 0 ? std::log10(base + (first - half) * step) : ExponentBefore(base, step / 2),
          std::log10(std::min(base + (last - 0.5) * step, block.Xend))};
}

/// The limits of the window, as `ShownXLimits` has them but not rounded.
Limits XLimits(const ChartModel& model) {
  const GraphBlock& block = model.block;
  const Axes axes(model);
  Limits limits{block.Mathlx, block.Mathlx + block.Mathdx};
  const int last = Truncate(axes.EndIndex());
  if (HasExponentX(block)) {
    const int first = Truncate(axes.StartIndex() + (block.TypeLine == LineType::kSteps ? 0.5 : 0));
    limits = {UniformX(block, first), UniformX(block, last)};
  } else if (block.AltCoords != XMode::kExplicit) {
    if (last >= block.PointCount - 1) limits.high = block.Xend;
  } else if (!IsAtCoordinates(block)) {
    limits = {PointX(model, Truncate(axes.StartIndex() + 0.5)), PointX(model, Truncate(axes.EndIndex() - 0.5))};
  }
  return limits;
}

bool HasValuesOfExponents(const GraphBlock& block) {
  return UnitsOf(block.TypeYAxis, block.TypeYData) != block.TypeYAxis;
}

Limits YLimits(const GraphBlock& block) {
  const Limits window{block.Mathly, block.Mathly + block.Mathdy};
  return HasValuesOfExponents(block) ? Limits{std::pow(10.0, window.low), std::pow(10.0, window.high)} : window;
}

/// Which ends of the window the user has typed. Those left alone are rounded, and the host may have moved them since.
struct TypedEnds {
  bool low, high;

  TypedEnds(Limits limits, Limits shown) : low(limits.low != shown.low), high(limits.high != shown.high) {}

  bool Any() const { return low || high; }
  Limits Pick(Limits typed, Limits left_alone) const {
    return {low ? typed.low : left_alone.low, high ? typed.high : left_alone.high};
  }
};

}  // namespace

Limits ShownXLimits(const ChartModel& model) {
  return Rounded(XLimits(model), XStep(model.block));
}

Limits ShownYLimits(const GraphBlock& block) {
  const Limits limits = YLimits(block);
  if (!HasValuesOfExponents(block)) return Rounded(limits, block.Mathdy);
  return {RoundToMagnitude(limits.low, limits.low), RoundToMagnitude(limits.high, limits.high)};
}

void SetXLimits(Limits limits, Limits shown, const ChartModel& model, GraphBlock& block) {
  const TypedEnds typed(limits, shown);
  const bool is_same_scale = ChosenXScale(block) == ChosenXScale(model.block);
  if (is_same_scale && !typed.Any()) return;
  limits = typed.Pick(limits, XLimits(model));
  if (limits.low >= limits.high) return;
  Limits window = block.AltCoords == XMode::kExplicit ? ExplicitWindow(limits, model.store.Coordinates(), block)
                  : HasExponentX(block)               ? ExponentWindow(limits, block)
                                                      : UniformWindow(limits, block);
  if (is_same_scale) {
    // Only a typed end is snapped to the points, unless the other would leave too few of them.
    const Limits exact = typed.Pick(window, {block.Mathlx, block.Mathlx + block.Mathdx});
    const Axes axes(model);
    if (axes.XToPointIndex(exact.high) - axes.XToPointIndex(exact.low) >= kFewestPoints - 1) window = exact;
  }
  block.Mathlx = window.low;
  block.Mathdx = window.high - window.low;
}

bool SetYLimits(Limits limits, Limits shown, const GraphBlock& present, GraphBlock& block) {
  const TypedEnds typed(limits, shown);
  const YScale shown_for = present.TypeYAxis;
  const bool is_same_scale = shown_for == block.TypeYAxis;
  if (is_same_scale && !typed.Any()) return true;
  if (block.TypeYData == YData::kDecibel && limits == Limits()) return true;
  limits = typed.Pick(limits, YLimits(present));
  if (limits.low >= limits.high) return is_same_scale;
  const YScale units = UnitsOf(shown_for, block.TypeYData);
  const double low = ConvertLimit(limits.low, units, block.TypeYAxis, block.Reference);
  const double high = ConvertLimit(limits.high, units, block.TypeYAxis, block.Reference);
  if (!std::isfinite(low) || !std::isfinite(high)) return is_same_scale;
  block.Mathly = low;
  block.Mathdy = high - low;
  return true;
}

}  // namespace qelora::glchart
