#pragma once

#include "activex/glchart/model/chart_model.h"

namespace qelora::glchart {

/// Takes what the user can set (curve styles, grid, window, scales, colours, font size, cursor) from `incoming`,
/// whatever bytes it holds. What the host sets up (the data range, limits, formats and texts) stays.
void Merge(const GraphBlock& incoming, ChartModel& model);

}  // namespace qelora::glchart
