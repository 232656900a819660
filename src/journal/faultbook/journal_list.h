#pragma once

#include <QIcon>
#include <QTableWidget>
#include <map>
#include <vector>

#include "journal/faultbook/report_data.h"

namespace qelora::faultbook {

/// The table of one page of the journal. A click on a heading sorts by it and reverses the direction of the next sort.
class JournalList : public QTableWidget {
  Q_OBJECT

 public:
  enum Column { kIcon, kType, kTime, kSource, kMessage };

  explicit JournalList(QWidget* parent);

  /// Takes the events in the order of the file, and shows them by time.
  void ShowEvents(std::vector<JournalEvent> events);
  /// Shows a text in place of any rows.
  void ShowNotice(const QString& notice);
  QString Notice() const { return notice_; }

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  void SortBy(Column column);
  void FillRow(int row, const JournalEvent& event);

  std::vector<JournalEvent> events_;
  std::map<platform::EventType, QIcon> icons_;
  QString notice_;
  bool descending_ = true;
  int fitted_width_ = 0;
};

}  // namespace qelora::faultbook
