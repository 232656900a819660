#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

#include "journal/faultbook/contact.h"
#include "journal/faultbook/report_data.h"

namespace qelora::faultbook {

/// Both texts are windows-1251.
struct Report {
  QByteArray subject;
  QByteArray body;  ///< What stands inside the HTML body element.
};

Report BuildReport(const ReportData& data, const QString& problem, const Contact& contact);

/// Writes the report as a page into the configuration folder and returns its path; empty when that failed.
std::optional<QString> WriteReportPreview(const Report& report);

}  // namespace qelora::faultbook
