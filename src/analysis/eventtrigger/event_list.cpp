#include "analysis/eventtrigger/event_list.h"

#include <algorithm>

#include "platform/files.h"

namespace qelora::eventtrigger {

EventList::EventList(const QString& log_path, std::function<void(const QString&)> on_log_failure)
    : CListCtrlEx({"Время", "Амплитуда", "Азимут", "Угол места", "Комментарий"}),
      log_(log_path),
      on_log_failure_(std::move(on_log_failure)) {
  QPalette colors = palette();
  colors.setColor(QPalette::Base, QColor(0xFF, 0xFF, 0xE6));
  colors.setColor(QPalette::AlternateBase, QColor(0xE6, 0xFF, 0xFF));
  colors.setColor(QPalette::Text, Qt::black);
  setPalette(colors);
  setWordWrap(false);
  resizeColumnsToContents();
  setColumnWidth(0, fontMetrics().horizontalAdvance("  00:00:0000 00:00:00  "));
}

void EventList::KeepLog(bool on) {
  keeps_log_ = on;
  if (!on) log_.close();
}

void EventList::WriteLogLine(const QString& line) {
  constexpr int kByteOrderMarkSize = 3;
  if (!keeps_log_) return;
  QByteArray bytes = platform::EncodeTextFile(line + '\n', platform::TextEncoding::kUtf8);
  const bool is_open = log_.isOpen() || log_.open(QIODevice::Append | QIODevice::Unbuffered);
  if (log_.size() > 0) bytes.remove(0, kByteOrderMarkSize);
  const bool failed = !is_open || log_.write(bytes) != bytes.size();
  if (failed && !log_has_failed_) on_log_failure_(log_.fileName());
  log_has_failed_ = failed;
}

void EventList::Append(const EventRow& row, std::optional<std::int64_t> event) {
  WriteLogLine(row.log_line);
  Put(rowCount(), row, event);
  Trim();
}

void EventList::Insert(const EventAnalysis& analysis) {
  for (const EventRow& row : RowsOf(analysis)) {
    WriteLogLine(row.log_line);
    const auto end_row = std::ranges::find(events_, std::optional(analysis.number));
    if (end_row != events_.end()) Put(static_cast<int>(end_row - events_.begin()), row, {});
  }
  Trim();
}

void EventList::Put(int position, const EventRow& row, std::optional<std::int64_t> event) {
  events_.insert(events_.begin() + position, event);
  insertRow(position);
  for (int column = 0; column < row.cells.size(); ++column) SetText(position, column, row.cells[column]);
}

void EventList::Trim() {
  constexpr int kMostRows = 50;
  for (; rowCount() > kMostRows; events_.pop_front()) removeRow(0);
  scrollToBottom();
}

}  // namespace qelora::eventtrigger
