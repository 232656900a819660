#pragma once

#include <QString>
#include <optional>

#include "activex/xychart/model.h"

/// The measuring cursor of the 2-D planes, on a model that has been laid out.
namespace qelora::xychart {

/// The index that the cursor has chosen: in a time plot the place under it, in a figure the point nearest to it. Empty
/// when there is no point.
std::optional<int> ReadCursor(const Model& model);

/// The time and the plane's coordinates of a place, each in its format.
QString ReadoutText(const Model& model, int index);

void PlaceCursor(Model& model, QPoint position);

/// Moves the cursor to the next point (`direction` 1) or the one before (-1); in a time plot by at least a pixel.
void StepCursor(Model& model, int direction);

}  // namespace qelora::xychart
