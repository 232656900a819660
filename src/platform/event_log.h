#pragma once

#include <QDateTime>
#include <QString>
#include <cstdint>
#include <vector>

/// The installation's event log. Any thread of any process may append at any time; the oldest records give way once
/// it holds some megabytes.
namespace qelora::platform {

enum class EventType : std::uint16_t {
  kSuccess = 0,
  kError = 1,
  kWarning = 2,
  kInformation = 4,
  kAuditSuccess = 8,
  kAuditFailure = 16,
};

/// The source under which the suite writes its journal.
inline constexpr char kJournalSource[] = "QEL";

struct EventRecord {
  EventType type = EventType::kInformation;
  std::uint32_t id = 0;
  QString text;
  QString source = kJournalSource;
  std::uint16_t category = 0;
  QDateTime time = QDateTime::currentDateTime();
};

/// Texts are cut at 32,000 characters. False when the record could not be stored: it then goes to standard error.
bool ReportEvent(const EventRecord& record);

/// Up to `most` records of a source, newest first. Damaged records are passed over.
std::vector<EventRecord> ReadEvents(std::size_t most, const QString& source = kJournalSource);

}  // namespace qelora::platform
