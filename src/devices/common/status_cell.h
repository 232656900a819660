#pragma once

#include <QWidget>

#include "devices/common/status.h"

class QLineEdit;

namespace qelora::devices {

/// A row's lamp and its read-only text, whose `objectName` is "status" and the row. Disabled, it has no lamp.
class StatusCell : public QWidget {
 public:
  explicit StatusCell(int row);

  void Show(const RowStatus& status);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QLineEdit* const text_;
  Lamp lamp_ = Lamp::kIdle;
};

}  // namespace qelora::devices
