#pragma once

#include <QImage>

#include "activex/glchart/render/curve_columns.h"

namespace qelora::glchart {

/// Draws a curve into the plot area as steps, bars, a polyline, a filled polyline or points. `columns` is arranged
/// for the model and the picture.
void DrawCurve(const ChartModel& model, CurveColumns& columns, int curve, QImage& picture);

}  // namespace qelora::glchart
