#include "graphs/common/report_writer.h"

#include <utility>

#include "server/pathctl/pathctl.h"

namespace qelora::graphs {
namespace {

QString NextResultPath(const QString& prefix) {
  const QString folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult);
  return folder + pathctl::CPathctlCtrl::GetNextFileInDir(folder, prefix, ".dtu");
}

}  // namespace

ReportWriter::ReportWriter(const TableStyle& style, std::function<void(const QString&)> on_failure)
    : reports_("reports", frame::Delivery::kEvery, std::bind_front(&Store, style),
               [on_failure = std::move(on_failure)](const Outcome& outcome) {
                 if (!outcome.is_stored) on_failure(outcome.path);
               }) {}

void ReportWriter::Write(Sweep sweep, std::optional<QString> path) {
  reports_.Submit({std::move(sweep), std::move(path), QDateTime::currentDateTime()});
}

ReportWriter::Outcome ReportWriter::Store(const TableStyle& style, const Report& report) {
  // A name is free only once the earlier files are there.
  const QString path = report.path ? *report.path : NextResultPath(style.file_prefix);
  return {path, platform::ReplaceFile(path, SweepTable(report.sweep, style, platform::BareName(path), report.time))};
}

}  // namespace qelora::graphs
