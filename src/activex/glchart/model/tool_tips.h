#pragma once

#include <QRect>
#include <optional>

#include "activex/glchart/model/chart_model.h"

namespace qelora::glchart {

/// Adds a tool tip, or appends the text to the one that is at `pos` already. False for a negative `pos`.
bool PinToolTip(ChartModel& model, const QString& text, int pos);

/// The square at the top of the plot that holds the tip's marker; empty when its point is not visible.
std::optional<QRect> MarkerArea(const ChartModel& model, const ToolTip& tip);

/// The first tool tip whose marker is under `position`, or null.
ToolTip* ToolTipAt(ChartModel& model, QPoint position);

}  // namespace qelora::glchart
