#pragma once

#include "activex/glchart/model/chart_model.h"

/// The cursor: the point `Px`, drawn at the pixel `CursorX`.
namespace qelora::glchart {

/// Pulls the cursor onto the nearest visible point and finds its pixel.
void PlaceCursor(ChartModel& model);

/// Moves the cursor by a number of points.
void StepCursor(ChartModel& model, int points);

/// Moves the cursor a fifth of the way to the point under the pixel `pointer_x`, and by at least one point and one
/// pixel.
void FollowPointer(ChartModel& model, int pointer_x);

}  // namespace qelora::glchart
