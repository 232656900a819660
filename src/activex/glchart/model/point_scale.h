#pragma once

#include "activex/glchart/model/scales.h"

namespace qelora::glchart {

/// The X scale whose labels are the points' own coordinates or dates. Labels stand on the baseline of `labels_end`,
/// and end left of it.
Scale MakePointScale(const ChartModel& model, const QFontMetrics& metrics, QPoint labels_end);

}  // namespace qelora::glchart
