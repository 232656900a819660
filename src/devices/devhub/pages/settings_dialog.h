#pragma once

#include <QBoxLayout>
#include <QDialog>

#include "devices/devhub/dialog_parts.h"

namespace qelora::devhub {

/// The program's own settings, of which there are none.
class CSettingsDlg : public QDialog {
 public:
  explicit CSettingsDlg(QWidget* parent = nullptr) : QDialog(parent) {
    setWindowTitle("Параметры");
    auto* layout = new QVBoxLayout(this);
    layout->addStretch();
    layout->addLayout(ButtonRow(*this));
    resize(474, 406);
  }
};

}  // namespace qelora::devhub
