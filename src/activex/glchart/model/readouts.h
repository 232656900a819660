#pragma once

#include <QString>

#include "activex/glchart/model/chart_model.h"

/// The texts of the cursor point and of dates. The fields of a date that is none read -1.
namespace qelora::glchart {

/// `FormatX` with the cursor's X. While points have dates, the cursor's time and date instead; also with milliseconds
/// where several points share one.
QString CursorXText(const ChartModel& model);

/// `FormatY` of a curve with `value`, or "NaN" for a missing one.
QString CurveValueText(const GraphBlock& block, int curve, double value);

/// "12:00:00", or "12:00:00.250" where the points' dates follow each other within a second.
QString TimeText(const CurveStore& store, int point);
/// "15/03/2023".
QString DateText(const CurveStore& store, int point);

}  // namespace qelora::glchart
