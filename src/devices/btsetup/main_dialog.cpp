#include "devices/btsetup/main_dialog.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <cmath>

#include "devices/common/status_cell.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "server/pathctl/suite_files.h"

namespace qelora::btsetup {
namespace {

using Phase = Connector::Phase;

constexpr std::chrono::milliseconds kLinkWatchPeriod{500};
constexpr char kSearchingText[] = "Проверка...";

enum HostCommand { kSetType, kSearch, kChoose, kActivate, kDeactivate };

/// Leaves a list alone that has these items, for it may be open.
void ShowNumbers(QComboBox& list, const std::vector<FoundModule>& found) {
  QStringList shown;
  QStringList wanted;
  for (int item = 0; item < list.count(); ++item) shown << list.itemText(item);
  for (const FoundModule& module : found) wanted << QString::number(module.number);
  if (shown == wanted) return;
  list.clear();
  list.addItems(wanted);
}

}  // namespace

CBtsetupDlg::CBtsetupDlg()
    : WizardDialog("Подключение устройств по Bluetooth"),
      settings_path_(pathctl::ConfigPath(devices::kBtSettingsName)),
      settings_(devices::ReadBtSettings(settings_path_)),
      connector_(settings_) {
  row_count_ = frame::Named(new QComboBox, "rows");
  for (int count = 1; count <= kMostRows; ++count) row_count_->addItem(QString::number(count));
  connect(row_count_, &QComboBox::activated, this, [this](int item) { connector_.ApplyRows(item + 1); });
  auto* head = new QHBoxLayout;
  head->addWidget(new QLabel("Количество обнаруженных Bluetooth адаптеров:"));
  head->addWidget(row_count_);
  head->addStretch();

  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addLayout(head);
  layout->addWidget(BuildRows());
  activate_ = NewButton("Активировать", "activate", [this] { connector_.Activate(); });
  deactivate_ = NewButton("Деактивировать", "deactivate", [this] { connector_.Deactivate(); });
  auto* buttons = new QHBoxLayout;
  layout->addLayout(buttons);
  for (QPushButton* button : {activate_, deactivate_, NewButton("Выход", "exit", [this] { reject(); })}) {
    buttons->addWidget(button);
  }
  Refresh();

  connect(&connector_, &Connector::Changed, this, &CBtsetupDlg::Refresh);
  connect(&connector_, &Connector::Changed, this, &CBtsetupDlg::ServeHost, Qt::QueuedConnection);
  connect(&connector_, &Connector::Reported, this, &CBtsetupDlg::OnReport);
  auto* timer = new QTimer(this);
  connect(timer, &QTimer::timeout, &connector_, &Connector::WatchLinks);
  timer->start(kLinkWatchPeriod);

  connect(&tray_, &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
    if (reason == QSystemTrayIcon::Trigger) ToggleWindow();
  });
  tray_.setIcon(windowIcon());
  tray_.setToolTip("btsetup");
  tray_.show();
}

QWidget* CBtsetupDlg::BuildRows() {
  enum Column { kType, kNumber, kCheck, kStatus };
  auto* group = new QGroupBox(windowTitle());
  auto* grid = new QGridLayout(group);
  grid->addWidget(new QLabel("Тип устройства"), 0, kType, Qt::AlignCenter);
  grid->addWidget(new QLabel("Номер устройства"), 0, kNumber, Qt::AlignCenter);
  grid->addWidget(new QLabel("Состояние"), 0, kStatus, Qt::AlignCenter);
  for (int row = 0; row < kMostRows; ++row) {
    const QString suffix = QString::number(row);
    auto* type = frame::Named(new QComboBox, "type" + suffix);
    type->addItem("Oltra", qxadc::kTypeOltra);
    type->addItem("Sorva", qxadc::kTypeSorva);
    connect(type, &QComboBox::activated, this, [=, this] { connector_.SetType(row, type->currentData().toInt()); });
    auto* number = frame::Named(new QComboBox, "number" + suffix);
    connect(number, &QComboBox::activated, this, [=, this](int item) { connector_.Choose(row, item); });
    QPushButton* check = NewButton(kSearchingText, "check" + suffix, [=, this] { connector_.StartSearch(row); });
    check->setMinimumWidth(check->sizeHint().width());
    rows_[row] = {type, number, check, new devices::StatusCell(row)};
    grid->addWidget(type, row + 1, kType);
    grid->addWidget(number, row + 1, kNumber);
    grid->addWidget(check, row + 1, kCheck);
    grid->addWidget(rows_[row].status, row + 1, kStatus);
  }
  return group;
}

void CBtsetupDlg::Refresh() {
  row_count_->setCurrentIndex(connector_.RowCount() - 1);
  row_count_->setEnabled(connector_.CurrentPhase() == Phase::kIdle);
  for (int row = 0; row < kMostRows; ++row) RefreshRow(row);
  activate_->setEnabled(connector_.MayActivate());
  deactivate_->setEnabled(connector_.MayDeactivate());
}

void CBtsetupDlg::RefreshRow(int index) {
  const Row& row = connector_.RowAt(index);
  const RowControls& controls = rows_[index];
  const bool is_used = index < connector_.RowCount();
  const bool is_free = is_used && connector_.CurrentPhase() == Phase::kIdle && !row.is_connected;
  controls.type->setCurrentIndex(is_used ? controls.type->findData(row.type) : -1);
  controls.type->setEnabled(is_free);
  ShowNumbers(*controls.number, row.found);
  controls.number->setCurrentIndex(row.choice);
  controls.number->setEnabled(is_free);
  controls.check->setText(is_used && connector_.CurrentPhase() == Phase::kSearching ? kSearchingText : "Проверить");
  controls.check->setEnabled(is_free && !connector_.IsConnected());
  controls.status->setEnabled(is_used);
  controls.status->Show(row.status);
}

void CBtsetupDlg::reject() {
  if (!connector_.IsConnected()) return WizardDialog::reject();
  IsHosted() || QSystemTrayIcon::isSystemTrayAvailable() ? hide() : showMinimized();
}

void CBtsetupDlg::changeEvent(QEvent* event) {
  if (event->type() == QEvent::WindowStateChange && isMinimized() && QSystemTrayIcon::isSystemTrayAvailable()) {
    QTimer::singleShot(0, this, &QWidget::hide);
  }
  WizardDialog::changeEvent(event);
}

void CBtsetupDlg::ToggleWindow() {
  if (isVisible()) return hide();
  showNormal();
  raise();
  activateWindow();
}

void CBtsetupDlg::ServeHost() {
  // A search takes commands meanwhile; in the other phases they wait for the outcome.
  while (connector_.CurrentPhase() == Phase::kIdle || connector_.CurrentPhase() == Phase::kSearching) {
    const std::optional<unit::UnitCommand> command = Unit().FetchCommand();
    if (!command) return;
    OnUnitCommand(*command);
  }
}

void CBtsetupDlg::OnUnitCommand(const unit::UnitCommand& command) {
  switch (command.code) {
    case kSetType:
      if (rows_[0].type->findData(command.Integer()) >= 0) connector_.SetType(0, command.Integer());
      return;
    case kSearch:
      return connector_.StartSearch(0);
    case kChoose:
      return connector_.Choose(0, std::abs(command.value) < kMostRows ? qRound(command.value) : -1);
    case kActivate:
      return connector_.Activate();
    case kDeactivate:
      return connector_.Deactivate();
  }
}

void CBtsetupDlg::OnReport(Report report, const std::vector<float>& values) {
  Unit().SendResults(values, static_cast<int>(report));
  if (report != Report::kNoRadio) return;
  if (IsHosted()) return accept();
  QMessageBox* box = frame::NewMessageBox(QMessageBox::Warning, this, "Bluetooth адаптеров не обнаружено");
  box->setWindowTitle("Внимание!");
  connect(box, &QDialog::finished, this, &QDialog::accept);
  box->open();
}

QString CBtsetupDlg::Shutdown() {
  tray_.hide();
  return devices::WriteBtSettings(settings_path_, settings_) ? QString() : FailedSave(devices::kBtSettingsName);
}

}  // namespace qelora::btsetup
