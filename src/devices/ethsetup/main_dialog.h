#pragma once

#include <QCoreApplication>
#include <array>

#include "devices/common/wizard_dialog.h"
#include "devices/ethsetup/broker_control.h"
#include "devices/ethsetup/device_table.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QScrollBar;

namespace qelora::activex {
class AddressBox;
}
namespace qelora::devices {
class StatusCell;
}

namespace qelora::ethsetup {

class CEthsetupDlg : public devices::WizardDialog {
 public:
  explicit CEthsetupDlg(const QStringList& arguments = QCoreApplication::arguments().mid(1));

  /// One tick of the status monitor.
  void Monitor();
  /// Saves the lists after the window has closed. Returns what the user must be told.
  QString Shutdown();

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void ServeHost() override;

 private:
  static constexpr int kVisibleRows = 10;

  struct RowControls {
    QLabel* number;
    activex::AddressBox* address;
    QPushButton* check;
    devices::StatusCell* status;
  };

  /// Neither hosted nor started by the tray server: only then are the settings read and written.
  bool IsNormalStart() const { return !is_short_ && !IsHosted(); }
  int FirstRow() const;

  QWidget* BuildRows();
  QWidget* BuildFooter();

  void ApplyDeviceCount();
  void SetDeviceCount(int count);
  void OnAddressChanged(int row);
  /// Unlike `RefreshRows`, it replaces what is being typed.
  void FillAddresses();
  void RefreshRows();
  void RefreshButtons();

  void Activate();
  void Deactivate();
  [[nodiscard]] bool SaveBrokerList() const;
  void OnUnitCommand(const unit::UnitCommand& command);

  const bool is_short_;
  DeviceTable table_;
  BrokerControl broker_;

  QLineEdit* count_ = nullptr;
  std::array<RowControls, kVisibleRows> rows_{};
  QScrollBar* scroll_bar_ = nullptr;
  QCheckBox* only_checked_ = nullptr;
  QPushButton* activate_ = nullptr;
  QPushButton* deactivate_ = nullptr;
  QPushButton* initialise_ = nullptr;
  QPushButton* abort_ = nullptr;
};

}  // namespace qelora::ethsetup
