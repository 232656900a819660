#include "activex/glchart/model/x_window.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/scale_step.h"
#include "activex/glchart/model/axes.h"

namespace qelora::glchart {
namespace {

using chart::kClickZoom;
using chart::kWheelZoom;

constexpr double kFewestSteps = 3;
constexpr double kFewestPointsToZoomIn = 5;

/// The layouts that the linear, the logarithmic and the octave scale stand for.
constexpr std::array kLayoutOfScale{ExplicitLayout::kAtCoordinates, ExplicitLayout::kLabelledDecades,
                                    ExplicitLayout::kLabelledPoints};

/// On the scale. Zero and below lie before every point of a logarithmic one.
double OnXScale(const GraphBlock& block, double x) {
  return HasExponentX(block) ? std::log10(std::max(x, XStep(block) / 2)) : x;
}

/// The axis is the explicit coordinates' own, and not one of equal steps.
bool HasCoordinateAxis(const GraphBlock& block) {
  return block.AltCoords == XMode::kExplicit && IsAtCoordinates(block);
}

/// Where the window may lie, on the scale. Empty when the scale has no place for the data.
std::optional<chart::Interval> DataRange(const ChartModel& model) {
  const GraphBlock& block = model.block;
  if (HasCoordinateAxis(block)) {
    return chart::Interval{model.store.Coordinates().front(), model.store.Coordinates().back()};
  }
  const bool positive_only = HasExponentX(block) || (block.Narrowspec && block.AltCoords != XMode::kExplicit);
  const std::optional<int> first_point = positive_only ? FirstPositivePoint(block) : 0;
  if (!first_point || block.Xend <= block.Xfirst) return std::nullopt;
  const double step = XStep(block);
  const double first = UniformX(block, *first_point);
  const double last = block.Xend - step;
  if (!HasExponentX(block)) return chart::Interval{first - model.half_step, last + model.half_step};
  if (block.TypeLine != LineType::kSteps) return chart::Interval{std::log10(first), std::log10(last)};
  return chart::Interval{ExponentBefore(first, step / 2), std::log10(last + step / 2)};
}

double VisiblePoints(const ChartModel& model) {
  const Axes axes(model);
  return axes.EndIndex() - axes.StartIndex();
}

/// Where the cursor stands in the plot: 0 at its left edge, 1 at its right.
double CursorShare(const GraphBlock& block) {
  return static_cast<double>(block.CursorX - block.PlotLeft) / block.PlotWidth;
}

void ZoomOut(GraphBlock& block, double factor) {
  block.Mathdx /= factor;
  block.Mathlx -= (1 - factor) * block.Mathdx * CursorShare(block);
}

}  // namespace

void RefitXRange(ChartModel& model) {
  const std::optional<chart::Interval> range = DataRange(model);
  if (!range) return;
  GraphBlock& block = model.block;
  const double whole = range->to - range->from;
  if (!HasExponentX(block) && !HasCoordinateAxis(block)) {
    block.Mathdx = std::max(block.Mathdx, kFewestSteps * whole / (block.PointCount - 1));
  }
  block.Mathdx = std::min(block.Mathdx, whole);
  block.Mathlx = std::max(block.Mathlx, range->from);
  if (block.Mathlx + block.Mathdx > range->to) block.Mathlx = range->to - block.Mathdx;
}

void ScrollX(ChartModel& model, double share) {
  model.block.Mathlx += share * model.block.Mathdx;
  RefitXRange(model);
  PublishXWindow(model);
}

void ZoomXByClick(ChartModel& model, bool zoom_in) {
  GraphBlock& block = model.block;
  if (!zoom_in) {
    ZoomOut(block, kClickZoom);
  } else if (VisiblePoints(model) >= kFewestPointsToZoomIn) {
    block.Mathlx += (1 - kClickZoom) * block.Mathdx * CursorShare(block);
    block.Mathdx *= kClickZoom;
  }
  RefitXRange(model);
  PublishXWindow(model);
}

void XZoomStep(ChartModel& model, bool zoom_in) {
  GraphBlock& block = model.block;
  if (!zoom_in) {
    ZoomOut(block, kWheelZoom);
  } else if (VisiblePoints(model) > kFewestPointsToZoomIn) {
    block.Mathdx *= kWheelZoom;
    block.Mathlx += (1 - kWheelZoom) * block.Mathdx * CursorShare(block);
  }
  RefitXRange(model);
  PublishXWindow(model);
}

chart::Interval ShownX(const GraphBlock& block) {
  const chart::Interval window{block.Mathlx, block.Mathlx + block.Mathdx};
  return HasExponentX(block) ? chart::Interval{std::pow(10.0, window.from), std::pow(10.0, window.to)} : window;
}

void ShowX(ChartModel& model, chart::Interval x) {
  GraphBlock& block = model.block;
  model.half_step = XStep(block) / 2;
  chart::Interval window{OnXScale(block, x.from), OnXScale(block, x.to)};
  if (const std::optional<chart::Interval> range = DataRange(model)) {
    window = {std::max(window.from, range->from), std::min(window.to, range->to)};
  }
  if (!(window.to > window.from)) return;
  block.Mathlx = window.from;
  block.Mathdx = window.to - window.from;
  RefitXRange(model);
  PublishXWindow(model);
}

StartAndSpan XWindowAsProperties(const ChartModel& model) {
  const GraphBlock& block = model.block;
  if (!HasExponentX(block)) return {block.Mathlx, block.Mathdx};
  const double edge = std::pow(10.0, block.Mathlx);
  // Undoes ExponentBefore.
  return {(edge + std::sqrt(edge * edge + 4 * edge * AskedHalfStep(model))) / 2, std::pow(10.0, block.Mathdx)};
}

void PublishXWindow(ChartModel& model) {
  const auto [start, span] = XWindowAsProperties(model);
  model.properties.mathlx = start;
  model.properties.mathdx = span;
}

void ChooseXScale(XScale scale, GraphBlock& block, Properties& properties) {
  block.TypeXAxis = scale;
  if (block.AltCoords != XMode::kExplicit) return;
  block.TypeXAxis = XScale::kLinear;
  block.AltXMode = kLayoutOfScale[static_cast<int>(scale)];
  if (scale != XScale::kLogarithmic) properties.log = scale == XScale::kLinear;
}

XScale ChosenXScale(const GraphBlock& block) {
  if (block.AltCoords != XMode::kExplicit) return block.TypeXAxis;
  return static_cast<XScale>(std::ranges::find(kLayoutOfScale, block.AltXMode) - kLayoutOfScale.begin());
}

double AskedHalfStep(const ChartModel& model) {
  return (model.properties.xend - model.properties.xfirst) / 2 / std::max(model.block.PointCount - 2, 1);
}

double ExponentBefore(double x, double half_step) {
  return 2 * std::log10(x) - std::log10(x + half_step);
}

}  // namespace qelora::glchart
