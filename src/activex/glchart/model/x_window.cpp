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

void KeepBetween(GraphBlock& block, double low, double high) {
  block.Mathdx = std::min(block.Mathdx, high - low);
  block.Mathlx = std::max(block.Mathlx, low);
  if (block.Mathlx + block.Mathdx > high) block.Mathlx = high - block.Mathdx;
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
  GraphBlock& block = model.block;
  const bool is_explicit = block.AltCoords == XMode::kExplicit;
  if (is_explicit && IsAtCoordinates(block)) {
    return KeepBetween(block, model.store.Coordinates().front(), model.store.Coordinates().back());
  }
  const bool positive_only = HasExponentX(block) || (block.Narrowspec && !is_explicit);
  const std::optional<int> first_point = positive_only ? FirstPositivePoint(block) : 0;
  if (!first_point || block.Xend <= block.Xfirst) return;
  const double step = XStep(block);
  const double first = UniformX(block, *first_point);
  const double last = block.Xend - step;
  if (!HasExponentX(block)) {
    const double low = first - model.half_step;
    const double high = last + model.half_step;
    block.Mathdx = std::max(block.Mathdx, kFewestSteps * (high - low) / (block.PointCount - 1));
    KeepBetween(block, low, high);
  } else if (block.TypeLine == LineType::kSteps) {
    KeepBetween(block, ExponentBefore(first, step / 2), std::log10(last + step / 2));
  } else {
    KeepBetween(block, std::log10(first), std::log10(last));
  }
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

void TakeXWindow(ChartModel& model, const GraphBlock& source) {
  GraphBlock& block = model.block;
  const auto on_own_scale = [&](double x) {
    if (HasExponentX(source) == HasExponentX(block)) return x;
    return HasExponentX(source) ? std::pow(10.0, x) : std::log10(std::max(x, XStep(block) / 2));
  };
  block.Mathlx = on_own_scale(source.Mathlx);
  block.Mathdx = on_own_scale(source.Mathlx + source.Mathdx) - block.Mathlx;
  RefitXRange(model);
  PublishXWindow(model);
}

void PublishXWindow(ChartModel& model) {
  Properties& properties = model.properties;
  properties.mathlx = model.block.Mathlx;
  properties.mathdx = model.block.Mathdx;
  if (!HasExponentX(model.block)) return;
  const double edge = std::pow(10.0, model.block.Mathlx);
  properties.mathlx = (edge + std::sqrt(edge * edge + 4 * edge * AskedHalfStep(model))) / 2;  // Undoes ExponentBefore.
  properties.mathdx = std::pow(10.0, model.block.Mathdx);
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
