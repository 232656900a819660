#pragma once

#include <span>

#include "activex/glchart/sheet/sheet_values.h"

/// Between the block's windows and the limits on the settings sheet.
namespace qelora::glchart {

/// In X units, or in those of the explicit coordinates.
Limits ShownXLimits(const ChartModel& model);

/// In the scale's units; linear data on a logarithmic scale has its values instead of their exponents.
Limits ShownYLimits(const GraphBlock& block);

/// Sets the X window of `block` for the scale that it has. Limits in the wrong order change nothing.
void SetXLimits(Limits limits, std::span<const float> coordinates, GraphBlock& block);

/// Sets the Y window of `block` from limits that were shown for the scale `shown_for`; those in the wrong order change
/// nothing. False when the scale has been
/// changed to one that has no place for them, so that the window is meaningless until it is fitted.
bool SetYLimits(Limits limits, YScale shown_for, GraphBlock& block);

}  // namespace qelora::glchart
