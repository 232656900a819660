#pragma once

#include "frame/editable_table.h"
#include "generators/common/control/journal_entry.h"
#include "generators/common/control/test_log.h"

namespace qelora::shaker {

/// The test journal: the list in the main window, and its copy in the test log.
class Journal {
 public:
  explicit Journal(QString clause_prefix);

  /// For the window to place and own.
  frame::CListCtrlEx* list() const { return list_; }
  TestLog& log() { return log_; }

  /// `test_time` is what the window shows as the test's time now.
  void Add(const JournalEntry& entry, const QString& test_time);
  /// A line for the log alone, at the times of the last row.
  void AddToLog(const QString& text);

 private:
  const QString clause_prefix_;
  frame::CListCtrlEx* const list_;
  TestLog log_;
  bool told_of_log_ = false;
};

}  // namespace qelora::shaker
