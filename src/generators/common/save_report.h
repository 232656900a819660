#pragma once

#include <QString>
#include <functional>

#include "formats/dtu_writer.h"
#include "formats/rtf_writer.h"

class QWidget;

namespace qelora::shaker {

/// How a window writes itself as a table and as a document.
struct ReportWriters {
  std::function<void(formats::DtuWriter&)> table;
  std::function<void(formats::RtfWriter&)> document;
};

/// Writes the kind of file that the name ends in, "dtu" or "rtf" in any case. False when that failed or the ending is
/// another; the user has then been told.
bool SaveReportAs(QWidget& window, const QString& path, const ReportWriters& writers);
/// Asks for the name first, proposing the prefix and the next free number.
void SaveReport(QWidget& window, const QString& prefix, const ReportWriters& writers);

/// The title lines, and below them the chart as it looks now.
void WriteChartDocument(formats::RtfWriter& document, const QStringList& title_lines, QWidget& chart);

}  // namespace qelora::shaker
