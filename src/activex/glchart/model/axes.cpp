#include "activex/glchart/model/axes.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace qelora::glchart {

int RoundPixel(double position) {
  return Truncate(std::floor(position + 0.5));
}

QRect PlotArea(const GraphBlock& block) {
  return {block.PlotLeft, block.PlotTop, block.PlotWidth, block.PlotHeight};
}

bool HasExponentX(const GraphBlock& block) {
  return block.TypeXAxis != XScale::kLinear;
}

bool IsAtCoordinates(const GraphBlock& block) {
  return block.AltCoords == XMode::kPointByPoint ||
         (block.AltCoords == XMode::kExplicit && block.AltXMode == ExplicitLayout::kAtCoordinates);
}

double XStep(const GraphBlock& block) {
  return (block.Xend - block.Xfirst) / (block.PointCount - 1);
}

double UniformX(const GraphBlock& block, double point) {
  return block.Xfirst + point * XStep(block);
}

std::optional<int> FirstPositivePoint(const GraphBlock& block) {
  constexpr double kRoundingOfZero = 1e-9;
  if (block.Xfirst > 0) return 0;
  if (block.Xend <= 0) return std::nullopt;
  return Truncate(-block.Xfirst / XStep(block) + kRoundingOfZero) + 1;
}

double PointX(const ChartModel& model, int point) {
  const XMode mode = model.block.AltCoords;
  const bool is_explicit = mode == XMode::kExplicit || mode == XMode::kPointByPoint;
  return is_explicit ? model.store.Coordinates()[point] : UniformX(model.block, point);
}

double ToDecibels(double value, double reference) {
  return 20 * std::log10(value / reference);
}

double FromDecibels(double decibels, double reference) {
  return reference * std::pow(10.0, decibels / 20);
}

double OnYScale(const GraphBlock& block, double value) {
  if (block.TypeYData == YData::kDecibel) {
    if (block.TypeYAxis == YScale::kDecibel) return value;
    if (block.TypeYAxis == YScale::kLinear) return FromDecibels(value, block.Reference);
    return std::log10(block.Reference) + value / 20;
  }
  if (block.TypeYAxis == YScale::kLinear) return value;
  const double positive = value > 0 ? value : FLT_MIN;
  return block.TypeYAxis == YScale::kLogarithmic ? std::log10(positive) : ToDecibels(positive, block.Reference);
}

double FromYScale(const GraphBlock& block, double on_scale) {
  constexpr double kSmallestRatio = 1e-3;
  if (block.TypeYAxis == YScale::kDecibel) {
    return block.TypeYData == YData::kDecibel ? on_scale : FromDecibels(on_scale, block.Reference);
  }
  const double linear = block.TypeYAxis == YScale::kLogarithmic ? std::pow(10.0, on_scale) : on_scale;
  if (block.TypeYData == YData::kLinear) return linear;
  return ToDecibels(std::max(linear, kSmallestRatio * block.Reference), block.Reference);
}

Axes::Axes(const ChartModel& model)
    : block_(model.block),
      coordinates_(model.store.Coordinates()),
      pixels_per_x_((block_.PlotWidth - 2) / block_.Mathdx),
      pixels_per_y_((block_.PlotHeight - 2) / block_.Mathdy) {}

double Axes::ScaleXToPixel(double on_scale) const {
  return block_.PlotLeft + 1 + (on_scale - block_.Mathlx) * pixels_per_x_;
}

double Axes::ScaleYToPixel(double on_scale) const {
  return block_.PlotTop + block_.PlotHeight - 1 - (on_scale - block_.Mathly) * pixels_per_y_;
}

double Axes::XToPixel(double x) const {
  if (!HasExponentX(block_)) return ScaleXToPixel(x);
  return x > 0 ? ScaleXToPixel(std::log10(x)) : -HUGE_VAL;
}

double Axes::YToPixel(double value) const {
  return ScaleYToPixel(OnYScale(block_, value));
}

double Axes::PixelToX(double pixel) const {
  return block_.Mathlx + (pixel - block_.PlotLeft - 1) / pixels_per_x_;
}

double Axes::XToPointIndex(double on_scale) const {
  const double x = HasExponentX(block_) ? std::pow(10.0, on_scale) : on_scale;
  const int last = block_.PointCount - 1;
  if (IsAtCoordinates(block_)) {
    const bool is_sorted = block_.AltCoords == XMode::kExplicit;
    if (x == coordinates_[last] || (is_sorted && x > coordinates_[last])) return last;
    for (int i = last - 1; i >= 0; --i) {
      if (coordinates_[i] <= x && x <= coordinates_[i + 1]) return i;
    }
    if (is_sorted) return 0;
  }
  const double index = (x - block_.Xfirst) / XStep(block_) + 0.5;
  return index > 0 ? std::min<double>(index, last) : 0;
}

double Axes::PointPixel(int point) const {
  if (!IsAtCoordinates(block_)) return XToPixel(UniformX(block_, point));
  if (block_.AltCoords == XMode::kPointByPoint) return XToPixel(coordinates_[point]);
  // A value stands for the band from its coordinate to the next.
  return (XToPixel(coordinates_[point]) + XToPixel(coordinates_[std::min(point + 1, block_.PointCount - 1)])) / 2;
}

std::optional<double> Axes::AltXToUniformX(double coordinate) const {
  const auto above = std::ranges::find_if(coordinates_, [&](float x) { return x > coordinate; });
  if (above == coordinates_.begin()) return std::nullopt;
  if (above == coordinates_.end()) {
    const auto equal = std::ranges::find(coordinates_, coordinate);
    if (equal == coordinates_.end()) return std::nullopt;
    return UniformX(block_, static_cast<double>(equal - coordinates_.begin()));
  }
  const auto index = static_cast<double>(above - coordinates_.begin());
  return UniformX(block_, index + (coordinate - *above) / (*above - above[-1]));
}

}  // namespace qelora::glchart
