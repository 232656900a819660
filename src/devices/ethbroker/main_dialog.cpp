#include "devices/ethbroker/main_dialog.h"

#include <QTimer>

#include "devices/common/list_files.h"
#include "platform/mutex_probe.h"
#include "platform/program.h"
#include "server/pathctl/suite_files.h"

namespace qelora::ethbroker {
namespace {

constexpr std::chrono::milliseconds kLinkWatchPeriod{500};
constexpr std::chrono::milliseconds kListWatchPeriod{2000};

void StartWizard() {
  if (platform::IsMutexHeld(devices::kEthsetupEvent)) return;
  platform::StartDetached(pathctl::InstalledProgram("ethsetup.exe"), {devices::kShortWizardSwitch});
}

}  // namespace

CEthbrokerDlg::CEthbrokerDlg()
    : list_path_(pathctl::ConfigPath(devices::kBrokerListName)),
      end_request_(devices::kEthbrokerEvent, [this](const platform::Message& message) {
        if (message.id == platform::RegisterWindowMessage(devices::kEthbrokerEvent)) accept();
        return 0;
      }) {
  setWindowTitle("Сервер подключения устройств по Ethernet");
  BuildMenu();
  ShowReadyDevices({});
  for (const auto& [period, watch] : {std::pair(kLinkWatchPeriod, &CEthbrokerDlg::WatchLinks),
                                      std::pair(kListWatchPeriod, &CEthbrokerDlg::WatchList)}) {
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, watch);
    timer->start(period);
  }
}

bool CEthbrokerDlg::Start() {
  keeper_.reset();
  records_ = devices::ReadBrokerList(list_path_).value_or(std::vector<devices::NetDeviceEntry>());
  if (records_.empty() || (records_.size() == 1 && records_[0].IsEmpty())) return false;
  keeper_.emplace(records_, [this] { follow_up_.Request(); });
  tray_.show();
  return true;
}

void CEthbrokerDlg::BuildMenu() {
  devices_menu_ = menu_.addMenu(QString());
  menu_.addSeparator();
  menu_.addAction("Настройка...", StartWizard);
  menu_.addSeparator();
  menu_.addAction("Выход", this, &QDialog::accept);
  tray_.setContextMenu(&menu_);
}

void CEthbrokerDlg::WatchLinks() {
  if (!keeper_) return;
  if (const QStringList ready = keeper_->ReadyDevices(); ready != shown_devices_) ShowReadyDevices(ready);
  if (!is_reloading_ || !keeper_->HasEnded()) return;
  is_reloading_ = false;
  if (!Start()) accept();
}

void CEthbrokerDlg::WatchList() {
  if (!keeper_ || devices::ReadBrokerList(list_path_).value_or(records_) == records_) return;
  is_reloading_ = true;
  keeper_->Stop();
}

void CEthbrokerDlg::ShowReadyDevices(const QStringList& descriptions) {
  shown_devices_ = descriptions;
  const QString count = QString("Количество устройств в сети: %1").arg(descriptions.size());
  tray_.setToolTip("ethbroker: " + count);
  tray_.setIcon(QIcon(descriptions.isEmpty() ? ":/icons/none_ready.svg" : ":/icons/some_ready.svg"));
  devices_menu_->setTitle(count);
  devices_menu_->clear();
  for (const QString& description : descriptions) devices_menu_->addAction(description);
}

}  // namespace qelora::ethbroker
