#pragma once

#include <QString>

#include "activex/glchart/model/chart_model.h"
#include "formats/dtu_writer.h"

/// The chart's numbers as text. The model is settled.
namespace qelora::glchart {

/// The caption, the read-outs one to a line, and an empty line.
QString CursorHeader(const ChartModel& model);

/// A row for each visible point, at most `chart::kMostTableRows`, with the user's decimal separator.
QString BuildDataTable(const ChartModel& model);

formats::DtuGraphHeader MakeDtuHeader(const ChartModel& model);

/// Writes header, comments and table. The comments lose a line end that they close with.
[[nodiscard]] bool SaveDtu(ChartModel& model, const QString& path);

}  // namespace qelora::glchart
