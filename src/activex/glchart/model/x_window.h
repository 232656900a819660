#pragma once

#include "activex/chart/interval.h"
#include "activex/glchart/model/chart_model.h"

/// The visible X window. What the user changes is also given back to the properties `Mathlx` and `Mathdx`.
namespace qelora::glchart {

/// Keeps the block's window inside the data.
void RefitXRange(ChartModel& model);

/// Moves the window by a share of its span; a positive one to the right.
void ScrollX(ChartModel& model, double share);

/// One large step about the cursor: a click on the X scale. Zooming in stops at five points.
void ZoomXByClick(ChartModel& model, bool zoom_in);

/// One step of 2 % about the cursor: a notch of the wheel.
void XZoomStep(ChartModel& model, bool zoom_in);

/// The window, in X units on every scale.
chart::Interval ShownX(const GraphBlock& block);

/// Shows X between these ends. Each gives way to the data by itself, so that the other stays exact.
void ShowX(ChartModel& model, chart::Interval x);

struct StartAndSpan {
  double start = 0;
  double span = 0;
};

/// The window as `Mathlx` and `Mathdx` tell it: in X units, and with a ratio for the span of a logarithmic scale.
StartAndSpan XWindowAsProperties(const ChartModel& model);

/// Sets `Mathlx` and `Mathdx` from the block.
void PublishXWindow(ChartModel& model);

/// Sets the X scale of `block` or, with explicit coordinates, the layout that stands for it.
void ChooseXScale(XScale scale, GraphBlock& block, Properties& properties);
/// The inverse of `ChooseXScale`.
XScale ChosenXScale(const GraphBlock& block);

/// The half step by which the setters of the window judge their values.
double AskedHalfStep(const ChartModel& model);

/// The exponent that lies as far below that of `x` as that of `x + half_step` lies above.
double ExponentBefore(double x, double half_step);

}  // namespace qelora::glchart
