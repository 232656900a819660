#pragma once

#include "activex/glchart/sheet/sheet_values.h"

/// Between the block's windows and the limits on the settings sheet.
namespace qelora::glchart {

/// In X units, or in those of the explicit coordinates.
Limits ShownXLimits(const ChartModel& model);

/// In the scale's units; linear data on a logarithmic scale has its values instead of their exponents.
Limits ShownYLimits(const GraphBlock& block);

/// Sets the X window of `block`, which may have been given another scale than the model's. `shown` are the limits that
/// the user was shown: an end that still has them stays where it is. Limits in the wrong order change nothing.
void SetXLimits(Limits limits, Limits shown, const ChartModel& model, GraphBlock& block);

/// The same for Y. False when the scale has been changed to one that has no place for the limits, so that the window is
/// meaningless until it is fitted.
bool SetYLimits(Limits limits, Limits shown, const GraphBlock& present, GraphBlock& block);

}  // namespace qelora::glchart
