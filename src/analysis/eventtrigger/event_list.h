#pragma once

#include <QFile>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>

#include "analysis/eventtrigger/event_rows.h"
#include "frame/editable_table.h"

namespace qelora::eventtrigger {

/// The newest rows about events. While it keeps a log, each row is also appended to that file.
class EventList : public frame::CListCtrlEx {
 public:
  /// `on_log_failure` is called when lines begin to get lost.
  EventList(const QString& log_path, std::function<void(const QString& path)> on_log_failure);

  void KeepLog(bool on);
  void WriteLogLine(const QString& line);

  /// The row of an event's end names the event, for its analysis to find it.
  void Append(const EventRow& row, std::optional<std::int64_t> event = {});
  /// Above the row of the event's end, unless that has gone already.
  void Insert(const EventAnalysis& analysis);

 private:
  void Put(int position, const EventRow& row, std::optional<std::int64_t> event);
  void Trim();

  /// For each row.
  std::deque<std::optional<std::int64_t>> events_;
  QFile log_;
  const std::function<void(const QString&)> on_log_failure_;
  bool keeps_log_ = false;
  bool log_has_failed_ = false;
};

}  // namespace qelora::eventtrigger
