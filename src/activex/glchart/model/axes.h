#pragma once

#include <QRect>
#include <optional>
#include <span>

#include "activex/chart/truncate.h"
#include "activex/glchart/model/chart_model.h"

/// Values, points and pixels. A value "on the scale" is in the units of the window: a decimal exponent on a
/// logarithmic or octave scale, decibels on a decibel scale.
namespace qelora::glchart {

using chart::Truncate;

/// The nearest pixel; one far outside the picture stays far outside.
int RoundPixel(double position);

QRect PlotArea(const GraphBlock& block);
bool HasExponentX(const GraphBlock& block);
/// Points lie at their explicit coordinates, not at equal steps.
bool IsAtCoordinates(const GraphBlock& block);
double XStep(const GraphBlock& block);
/// X of a point on the uniform axis.
double UniformX(const GraphBlock& block, double point);
/// The first point of the uniform axis that is above zero; empty when none is.
std::optional<int> FirstPositivePoint(const GraphBlock& block);
/// X of a point as read-outs and exports give it.
double PointX(const ChartModel& model, int point);

double ToDecibels(double value, double reference);
double FromDecibels(double decibels, double reference);
/// A curve's value on the Y scale. Zero and below lie far under every logarithmic and decibel window.
double OnYScale(const GraphBlock& block, double value);
/// The inverse. A linear scale may reach down to where decibels have no value; that is far under every level.
double FromYScale(const GraphBlock& block, double on_scale);

/// The mapping of the model's present window onto its plot area.
class Axes {
 public:
  explicit Axes(const ChartModel& model);

  double ScaleXToPixel(double on_scale) const;
  double ScaleYToPixel(double on_scale) const;
  /// Far left of the plot for an X that a logarithmic scale cannot show.
  double XToPixel(double x) const;
  double YToPixel(double value) const;
  /// X on the scale.
  double PixelToX(double pixel) const;

  /// The fractional index, 0 to `Size`, of an X on the scale. A point owns half a step on either side, so the integer
  /// part is the nearest point; with points at their coordinates it is the one at or before that X.
  double XToPointIndex(double on_scale) const;
  double StartIndex() const { return XToPointIndex(block_.Mathlx); }
  double EndIndex() const { return XToPointIndex(block_.Mathlx + block_.Mathdx); }

  /// Where the cursor stands on a point.
  double PointPixel(int point) const;

  /// The X on the uniform axis at which the explicit coordinates pass `coordinate`; empty when they never do.
  std::optional<double> AltXToUniformX(double coordinate) const;

 private:
  const GraphBlock& block_;
  std::span<const float> coordinates_;
  double pixels_per_x_;
  double pixels_per_y_;
};

}  // namespace qelora::glchart
