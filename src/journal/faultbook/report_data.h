#pragma once

#include <QString>
#include <vector>

#include "platform/event_log.h"

namespace qelora::faultbook {

/// A row of one of the report's tables. Both texts are plain; "\n" in the value starts a new line of its cell.
struct ReportRow {
  QString label;
  QString value;
  bool bold = false;

  bool operator==(const ReportRow&) const = default;
};
using ReportRows = std::vector<ReportRow>;

/// One record of the journal, with the texts of the export file.
struct JournalEvent {
  platform::EventType type = platform::EventType::kSuccess;  ///< Any 16-bit value.
  QString type_name;
  QString date;
  QString source;
  QString message;
};

/// What the report tells apart from the user's own words.
struct ReportData {
  ReportRows computer;
  ReportRows devices;
  ReportRows settings;
  ReportRows files;
  std::vector<JournalEvent> events;  ///< The page shown, in the order of the file.
};

}  // namespace qelora::faultbook
