#pragma once

#include <optional>
#include <span>

/// What the button "Автомас." does.
namespace qelora::frame {

/// The height that is given to a curve whose values are all equal, before the margins.
inline constexpr double kFlatCurveSpan = 0.1;

struct FittedRange {
  double bottom;
  double span;
};

/// The range of the finite values with a tenth of its height added above, and then a tenth of the new height below:
/// values of ±1 give -1.22 to 1.2. Empty when there are none.
std::optional<FittedRange> FitRange(std::span<const float> values, double flat_span = kFlatCurveSpan);

/// The points of a curve from the share `start` of its length to `start + width`, both ends included. At least one,
/// unless the curve is empty.
std::span<const float> PointsInView(std::span<const float> curve, double start, double width);

/// Fits the visible Y of a `grid` or a `glchart` to the part of `curve` that its linear X axis shows.
void FitChartTo(auto& chart, std::span<const float> curve, double flat_span = kFlatCurveSpan) {
  const double whole = chart.Xend() - chart.Xfirst();
  const auto in_view = PointsInView(curve, (chart.Mathlx() - chart.Xfirst()) / whole, chart.Mathdx() / whole);
  if (const std::optional<FittedRange> range = FitRange(in_view, flat_span)) {
    chart.SetMathly(range->bottom);
    chart.SetMathdy(range->span);
  }
}

}  // namespace qelora::frame
