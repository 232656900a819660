#include "devices/ethsetup/main_dialog.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QMouseEvent>
#include <QPushButton>
#include <QScrollBar>
#include <QTimer>
#include <algorithm>

#include "activex/common/address_box.h"
#include "devices/common/status_cell.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "platform/network.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"

namespace qelora::ethsetup {
namespace {

using devices::kMostNetDevices;

constexpr std::chrono::milliseconds kMonitorPeriod{500};
constexpr char kCheckText[] = "Проверить";
constexpr char kCheckBusyText[] = "Проверка...";
constexpr char kInitialiseText[] = "Инициализировать";

enum HostCommand { kSetCount = 0, kSetOnlyChecked = 1, kDeactivate = 127, kActivate = 255, kSetFirstAddress = 1000 };

}  // namespace

CEthsetupDlg::CEthsetupDlg(const QStringList& arguments)
    : WizardDialog("Подключение устройств по Ethernet"),
      is_short_(arguments == QStringList{devices::kShortWizardSwitch}),
      table_(IsNormalStart() ? devices::ReadWizardSettings(pathctl::ConfigPath(devices::kWizardSettingsName))
                             : devices::WizardSettings{.only_checked = !is_short_}) {
  count_ = frame::Named(new QLineEdit, "count");
  count_->setFixedWidth(fontMetrics().horizontalAdvance("00000000"));
  connect(count_, &QLineEdit::editingFinished, this, &CEthsetupDlg::ApplyDeviceCount);
  auto* head = new QHBoxLayout;
  head->addWidget(frame::Named(new QLabel("Количество подключаемых по Ethernet устройств:"), "count_label"));
  head->addWidget(count_);
  head->addStretch();

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addLayout(head);
  layout->addWidget(BuildRows());
  QWidget* footer = BuildFooter();
  layout->addWidget(footer);
  if (is_short_) footer->hide();
  SetDeviceCount(table_.Count());

  connect(&table_, &DeviceTable::Changed, this, &CEthsetupDlg::RefreshRows);
  auto* timer = new QTimer(this);
  connect(timer, &QTimer::timeout, this, &CEthsetupDlg::Monitor);
  timer->start(kMonitorPeriod);
}

QWidget* CEthsetupDlg::BuildRows() {
  enum Column { kNumber, kAddress, kCheck, kStatus, kScrollBar };
  auto* group = new QGroupBox(windowTitle());
  auto* grid = new QGridLayout(group);
  grid->addWidget(new QLabel("IP-адрес"), 0, kAddress, Qt::AlignCenter);
  grid->addWidget(new QLabel("Состояние"), 0, kStatus, Qt::AlignCenter);
  grid->setColumnMinimumWidth(kNumber, fontMetrics().horizontalAdvance(QString::number(kMostNetDevices)));
  for (int row = 0; row < kVisibleRows; ++row) {
    const QString suffix = QString::number(row);
    RowControls& controls = rows_[row];
    controls = {frame::Named(new QLabel, "number" + suffix), frame::Named(new activex::AddressBox, "address" + suffix),
                NewButton(kCheckBusyText, "check" + suffix,
                          [this, row] {
                            table_.CheckRow(FirstRow() + row);
                            RefreshRows();
                          }),
                new devices::StatusCell(row)};
    controls.check->setMinimumWidth(controls.check->sizeHint().width());
    connect(controls.address, &QLineEdit::textEdited, this, [this, row] { OnAddressChanged(row); });
    grid->addWidget(controls.number, row + 1, kNumber, Qt::AlignRight);
    grid->addWidget(controls.address, row + 1, kAddress);
    grid->addWidget(controls.check, row + 1, kCheck);
    grid->addWidget(controls.status, row + 1, kStatus);
  }
  scroll_bar_ = frame::Named(new QScrollBar(Qt::Vertical), "scroll");
  connect(scroll_bar_, &QScrollBar::valueChanged, this, &CEthsetupDlg::FillAddresses);
  grid->addWidget(scroll_bar_, 1, kScrollBar, kVisibleRows, 1);
  return group;
}

QWidget* CEthsetupDlg::BuildFooter() {
  only_checked_ =
      frame::Named(new QCheckBox("Подключение только успешно прошедших проверку устройств"), "only_checked");
  only_checked_->setChecked(table_.OnlyChecked());
  connect(only_checked_, &QCheckBox::toggled, this, [this](bool is_set) {
    table_.SetOnlyChecked(is_set);
    RefreshButtons();
  });
  activate_ = NewButton("Активировать", "activate", [this] { Activate(); });
  deactivate_ = NewButton("Деактивировать", "deactivate", [this] { Deactivate(); });
  initialise_ = NewButton(kInitialiseText, "initialise", [this] {
    table_.Initialize();
    RefreshButtons();
  });
  abort_ = NewButton("Прервать", "abort", [this] { table_.AbortInitialisation(); });

  auto* buttons = new QHBoxLayout;
  for (QPushButton* button : {activate_, deactivate_, initialise_, abort_}) buttons->addWidget(button, 1);
  auto* footer = new QWidget;
  auto* layout = new QVBoxLayout(footer);
  layout->setContentsMargins({});
  layout->addWidget(only_checked_);
  layout->addLayout(buttons);
  return footer;
}

int CEthsetupDlg::FirstRow() const {
  return scroll_bar_->value();
}

void CEthsetupDlg::Monitor() {
  broker_.Follow();
  table_.Monitor();
  RefreshRows();
}

void CEthsetupDlg::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) ApplyDeviceCount();
  WizardDialog::mousePressEvent(event);
}

void CEthsetupDlg::ApplyDeviceCount() {
  const double typed = frame::TypedNumber(*count_).value_or(table_.Count());
  SetDeviceCount(static_cast<int>(std::clamp<double>(typed, 0, kMostNetDevices)));
}

void CEthsetupDlg::SetDeviceCount(int count) {
  table_.SetCount(count);
  count_->setText(QString::number(table_.Count()));
  scroll_bar_->setRange(0, std::max(table_.Count() - kVisibleRows, 0));
  FillAddresses();
}

void CEthsetupDlg::OnAddressChanged(int row) {
  const std::uint32_t address = rows_[row].address->Address().value_or(0);
  table_.SetAddress(FirstRow() + row, platform::ToString(in_addr{htonl(address)}));
  RefreshRows();
}

void CEthsetupDlg::FillAddresses() {
  for (int row = 0, index = FirstRow(); row < kVisibleRows; ++row, ++index) {
    rows_[row].address->setText(index < table_.Count() ? table_.Address(index) : QString());
  }
  RefreshRows();
}

void CEthsetupDlg::RefreshRows() {
  const std::optional<int> checked = table_.RowBeingChecked();
  const bool is_editable = is_short_ || !broker_.IsRunning();
  for (int row = 0, index = FirstRow(); row < kVisibleRows; ++row, ++index) {
    const RowControls& controls = rows_[row];
    const bool is_used = index < table_.Count();
    controls.number->setNum(index + 1);
    controls.address->setEnabled(is_used && is_editable && checked != index);
    controls.check->setEnabled(is_used && !checked);
    controls.check->setText(checked == index ? kCheckBusyText : kCheckText);
    controls.status->setEnabled(is_used);
    controls.status->Show(is_used ? table_.Status(index) : RowState().status);
  }
  count_->setEnabled(is_editable && !checked);
  scroll_bar_->setEnabled(table_.Count() > kVisibleRows && !checked);
  RefreshButtons();
}

void CEthsetupDlg::RefreshButtons() {
  const bool is_idle = !broker_.IsRunning() && !table_.IsInitialising();
  activate_->setEnabled(is_idle && table_.MayActivate());
  deactivate_->setEnabled(broker_.IsRunning() && !broker_.IsStopping());
  initialise_->setEnabled(is_idle);
  initialise_->setText(table_.IsInitialising() ? "Инициализация..." : kInitialiseText);
  abort_->setEnabled(table_.IsInitialising());
}

void CEthsetupDlg::Activate() {
  if (!SaveBrokerList()) {
    const QString failure = FailedSave(devices::kBrokerListName);
    if (!failure.isEmpty()) frame::NewMessageBox(QMessageBox::Critical, this, failure)->open();
    return;
  }
  broker_.Start();
  scroll_bar_->setValue(0);
  RefreshRows();
}

void CEthsetupDlg::Deactivate() {
  table_.ForgetChecks();
  broker_.Stop();
  RefreshRows();
}

bool CEthsetupDlg::SaveBrokerList() const {
  return devices::WriteBrokerList(pathctl::ConfigPath(devices::kBrokerListName), table_.BrokerList());
}

void CEthsetupDlg::ServeHost() {
  while (const std::optional<unit::UnitCommand> command = Unit().FetchCommand()) OnUnitCommand(*command);
}

void CEthsetupDlg::OnUnitCommand(const unit::UnitCommand& command) {
  switch (command.code) {
    case kSetCount:
      return SetDeviceCount(command.Integer());
    case kSetOnlyChecked:
      only_checked_->setChecked(command.value != 0);
      return Deactivate();
    case kDeactivate:
      return Deactivate();
    case kActivate:
      return Activate();
    default:
      if (command.code < kSetFirstAddress || command.code >= kSetFirstAddress + kMostNetDevices) return;
      table_.SetAddress(command.code - kSetFirstAddress, command.text);
      FillAddresses();
  }
}

QString CEthsetupDlg::Shutdown() {
  table_.AbortInitialisation();
  if (!IsNormalStart()) return {};
  ApplyDeviceCount();
  broker_.Follow();
  QStringList failures;
  // The check marks do not outlive the wizard, so a running server's list could only lose modules here.
  if (!broker_.IsRunning() && !SaveBrokerList()) failures << FailedSave(devices::kBrokerListName);
  if (!devices::WriteWizardSettings(pathctl::ConfigPath(devices::kWizardSettingsName), table_.Settings())) {
    failures << FailedSave(devices::kWizardSettingsName);
  }
  return failures.join('\n');
}

}  // namespace qelora::ethsetup
