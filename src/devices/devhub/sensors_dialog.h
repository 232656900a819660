#pragma once

#include <QDialog>

#include "devices/devhub/views/list_sensors.h"

namespace qelora::devhub {

/// Edits sensors.cfg, which only OK writes.
class CSensorsDlg : public QDialog {
 public:
  explicit CSensorsDlg(QWidget* parent = nullptr);

  /// It stays open when the file cannot be saved.
  void accept() override;

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  const QString path_;
  CListSensors* const list_ = new CListSensors;
};

}  // namespace qelora::devhub
