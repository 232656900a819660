#pragma once

#include <QTreeWidget>

#include "recording/reader/record.h"

namespace qelora::reader {

/// The table of a record's channels: name, rate, duration and start.
class RecordList : public QTreeWidget {
 public:
  explicit RecordList(QWidget* parent = nullptr);

  void Show(const Record& record);
};

}  // namespace qelora::reader
