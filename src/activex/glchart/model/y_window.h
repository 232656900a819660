#pragma once

#include "activex/chart/interval.h"
#include "activex/glchart/model/chart_model.h"

/// The visible Y window. What the user changes is also given back to the properties `Mathly` and `Mathdy`.
namespace qelora::glchart {

/// Keeps the block's window between `UporNis` and `UporVerh`, and no narrower than `UporDelta`.
void ApplyYLimits(ChartModel& model);

/// Moves the window by a share of its span; a positive one upwards.
void ScrollY(ChartModel& model, double share);

/// Multiplies the span by `factor` about its middle.
void ZoomY(ChartModel& model, double factor);

/// What a hidden curve in front of the first shown one does to a fit.
enum class HiddenFirstCurve { kIgnored, kCountsAsZero };

/// Fits the window to the shown curves inside the X window, with a tenth of their range above and below.
void FitY(ChartModel& model, HiddenFirstCurve hidden_first);

/// The window, in the units of the data on every scale.
chart::Interval ShownY(const GraphBlock& block);

/// Shows the values between these. On a ratio scale, which has no place for zero, it may fit the window instead.
void ShowY(ChartModel& model, chart::Interval values);

/// Sets `Mathly` and `Mathdy` from the block.
void PublishYWindow(ChartModel& model);

}  // namespace qelora::glchart
