#pragma once

#include <QSystemTrayIcon>
#include <array>

#include "devices/btsetup/connector.h"
#include "devices/common/wizard_dialog.h"

class QComboBox;

namespace qelora::devices {
class StatusCell;
}

namespace qelora::btsetup {

class CBtsetupDlg : public devices::WizardDialog {
 public:
  CBtsetupDlg();

  /// "Выход", Escape and the close box: while a module is connected they only put the window away.
  void reject() override;
  /// Saves the settings after the window has closed. Returns what the user must be told.
  QString Shutdown();

 protected:
  void changeEvent(QEvent* event) override;
  void ServeHost() override;

 private:
  struct RowControls {
    QComboBox* type;
    QComboBox* number;
    QPushButton* check;
    devices::StatusCell* status;
  };

  QWidget* BuildRows();
  void Refresh();
  void RefreshRow(int index);
  void ToggleWindow();
  void OnUnitCommand(const unit::UnitCommand& command);
  void OnReport(Report report, const std::vector<float>& values);

  const QString settings_path_;
  const devices::BtSettings settings_;
  Connector connector_;

  QComboBox* row_count_ = nullptr;
  std::array<RowControls, kMostRows> rows_{};
  QPushButton* activate_ = nullptr;
  QPushButton* deactivate_ = nullptr;
  QSystemTrayIcon tray_{this};
};

}  // namespace qelora::btsetup
