#pragma once

#include <QPoint>

#include "activex/chart/zones.h"
#include "activex/xychart/model.h"

/// What the mouse does to a model that has been laid out.
namespace qelora::xychart {

/// The band above the plot counts as the plot.
chart::Zone ZoneAt(const Model& model, QPoint position);

/// The coarse step of a click in a zone, and the fine one of a wheel notch.
void Click(Model& model, chart::Zone zone);
void Wheel(Model& model, chart::Zone zone, bool forwards);

/// Turns a 3-D view by a drag: about y and x with the left button, about z with the right one.
void Turn(Camera& camera, QPoint drag, Qt::MouseButtons buttons);

}  // namespace qelora::xychart
