#include "devices/devhub/main_dialog.h"

#include <QActionGroup>
#include <QApplication>
#include <QBoxLayout>
#include <QFile>
#include <QKeyEvent>
#include <QMenuBar>
#include <QScreen>
#include <algorithm>

#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/model/devices_file.h"
#include "devices/devhub/pages/properties_dialog.h"
#include "devices/devhub/pages/settings_dialog.h"
#include "devices/devhub/placement.h"
#include "devices/devhub/sensors_dialog.h"
#include "devices/devhub/vinto/device.h"
#include "devices/devhub/vinto/device_vintoau.h"
#include "formats/devices_config.h"
#include "formats/sensors_config.h"
#include "frame/config_file.h"
#include "frame/message_box.h"
#include "frame/panel_link.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/clients.h"

namespace qelora::devhub {
namespace {

constexpr std::uint32_t WM_SAVE_DEVICES = platform::WM_USER + 2;
constexpr std::chrono::seconds kAutosaveDelay{1};
constexpr char kPropertiesText[] = "Свойства";

/// A file that is there is never overwritten.
void EnsureSensorDatabase() {
  QFile::copy(pathctl::InstalledProgram(QString("template/") + formats::kSensorsConfigName),
              pathctl::ConfigPath(formats::kSensorsConfigName));
}

}  // namespace

CDevhubDlg::CDevhubDlg() : QDialog(nullptr, Qt::Window) {
  setWindowTitle("Диспетчер устройств QEL");
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->setMenuBar(CreateCommands());
  layout->addWidget(toolbar_);
  layout->addWidget(tree_);
  layout->addWidget(list_);
  EnsureSensorDatabase();
  ConnectViews();

  const auto* link = new frame::PanelLink(this, [this](const platform::Message& message) {
    if (message.id == WM_SAVE_DEVICES) SaveDevicesConfig();
    return 0;
  });
  crawler_.control().SetHostWindow(link->OwnWindow());
  connect(&crawler_.control(), &dataport::CDataportCtrl::Modify, this, [this] {
    if (!save_has_failed_) ScheduleAutosave();  // Else each change of the list would bring the same complaint.
  });
  connect(&crawler_, &crawler::tree_changed, this, [this] {
    // A save leaves what concerns a module of which nothing was known.
    if (save_has_failed_ || !crawler_.unsaved().HasUnsaved()) return;
    change_is_pending_ = true;
    ScheduleAutosave();
  });
  connect(&crawler_, &crawler::server_lost, this, &QDialog::reject);
  connect(&crawler_, &crawler::modules_changed, this, [this] {
    crawler_.unsaved().Follow();
    crawler_.unsaved().GiveBack(crawler_.control().PointAllInfo());
  });
  autosave_timer_.setSingleShot(true);
  autosave_timer_.callOnTimeout(this, &CDevhubDlg::SaveDevicesConfig);

  const Placement placement = LoadPlacement();
  resize(placement.size.boundedTo(screen()->availableVirtualSize()));
  if (placement.maximized) setWindowState(Qt::WindowMaximized);
  SetDetailed(placement.detailed);
  SetAutosave(placement.autosave);
}

QString CDevhubDlg::Shutdown() {
  StopIdentifying();
  SavePlacement({isMaximized() ? normalGeometry().size() : size(), isMaximized(), detailed_->isChecked(), autosave_});
  autosave_timer_.stop();
  return autosave_ && change_is_pending_ ? TrySave() : QString();
}

QAction* CDevhubDlg::Command(const QString& name, const QString& text, const QList<QKeySequence>& keys,
                             const std::function<void()>& act) {
  auto* action = new QAction(text, this);
  action->setObjectName(name);
  action->setShortcuts(keys);
  connect(action, &QAction::triggered, this, act);
  addAction(action);
  return action;
}

QMenuBar* CDevhubDlg::CreateCommands() {
  QAction* const sensors =
      Command("sensors", "Редактировать &базу датчиков", {Qt::CTRL | Qt::Key_D}, [this] { CSensorsDlg(this).exec(); });
  QAction* const refresh = Command("refresh", "&Обновить", {Qt::Key_F5}, [this] { RefreshModel(); });
  // The application answers that key in every window.
  QAction* const help = Command("help", "Прос&мотреть справку\tF1", {}, [this] {
    QApplication::postEvent(this, new QKeyEvent(QEvent::KeyPress, Qt::Key_F1, Qt::NoModifier));
  });
  brief_ = Command("brief", "&Кратко", {Qt::CTRL | Qt::Key_1}, [this] { SetDetailed(false); });
  detailed_ = Command("detailed", "&Подробно", {Qt::CTRL | Qt::Key_2}, [this] { SetDetailed(true); });
  auto* modes = new QActionGroup(this);
  for (QAction* mode : {brief_, detailed_}) modes->addAction(mode)->setCheckable(true);
  // No menu, button or key gives these two.
  Command("settings", "Параметры...", {}, [this] { CSettingsDlg(this).exec(); });
  Command("autosave", "&Автосохранение параметров", {}, [this] { SetAutosave(!autosave_); });

  toolbar_->AddButtons(
      {.save = Command("save", {}, {Qt::CTRL | Qt::Key_S}, [this] { SaveDevicesConfig(); }),
       .sensors = sensors,
       .switch_view = Command("switch view", {}, {}, [this] { SetDetailed(!detailed_->isChecked()); }),
       .properties = Command("properties", {}, {Qt::Key_Return, Qt::Key_Enter}, [this] { ShowProperties(); }),
       .refresh = refresh,
       .help = help});

  auto* bar = new QMenuBar;
  bar->addMenu("&Файл")->addAction(Command("exit", "&Выход\tAlt+F4", {}, [this] { close(); }));
  bar->addMenu("&Действия")->addAction(sensors);
  QMenu* const view = bar->addMenu("&Вид");
  view->addActions(modes->actions());
  view->addSeparator();
  view->addAction(refresh);
  bar->addMenu("&Справка")->addAction(help);
  return bar;
}

void CDevhubDlg::ConnectViews() {
  for (NodeRows* rows : views_) {
    connect(&factory_, &factory::added, rows, &NodeRows::OnObjectAdded);
    connect(&factory_, &factory::removed, rows, &NodeRows::OnObjectRemoved);
    connect(&crawler_, &crawler::crawled, rows, &NodeRows::FollowServer);
    connect(rows, &NodeRows::Selected, rows == views_[0] ? views_[1] : views_[0], &NodeRows::Select);
    connect(rows, &NodeRows::Opened, this, &CDevhubDlg::ShowProperties, Qt::QueuedConnection);
    connect(rows, &NodeRows::MenuRequested, this, &CDevhubDlg::ShowContextMenu);
  }
  connect(&crawler_, &crawler::tree_changed, list_, &CDevicesList::FitColumns);
  connect(&factory_, &factory::added, this, [this](const object* node) {
    if (node->interface)
      connect(node->interface.get(), &vinto::device_vintoAU::Written, this, &CDevhubDlg::ShowFailure);
    if (node->sensor) connect(node->sensor.get(), &vinto::device::Refused, this, &CDevhubDlg::ShowFailure);
  });
}

void CDevhubDlg::SetDetailed(bool detailed) {
  (detailed ? detailed_ : brief_)->setChecked(true);
  toolbar_->ShowDetailed(detailed);
  tree_->setVisible(!detailed);
  list_->setVisible(detailed);
  (detailed ? static_cast<QWidget*>(list_) : tree_)->setFocus();
}

void CDevhubDlg::SetAutosave(bool autosave) {
  autosave_ = autosave;
  toolbar_->ShowSaveButton(!autosave);
}

std::shared_ptr<object> CDevhubDlg::SelectedObject() const {
  const object* const node = tree_->rows().SelectedObject();
  return node ? factory_.find(node->key) : nullptr;
}

void CDevhubDlg::ShowContextMenu(const QPoint& position) {
  const std::shared_ptr<object> node = SelectedObject();
  if (!node || !(node->module || node->channel || node->sensor || node->interface)) return;
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  const bool is_gateway = node->kind == Kind::kSensor && node->sensor->is_gateway();
  if (node->kind == Kind::kInput || is_gateway) {
    const bool is_on = is_gateway ? node->sensor->active() : node->channel->enabled();
    menu->addAction(is_on ? "Отключить" : "Задействовать", this, &CDevhubDlg::ToggleEnabled)
        ->setEnabled(is_gateway || node->channel->can_toggle());
    menu->addSeparator();
  }
  menu->setDefaultAction(menu->addAction(kPropertiesText));
  connect(menu->defaultAction(), &QAction::triggered, this, &CDevhubDlg::ShowProperties, Qt::QueuedConnection);
  menu->defaultAction()->setEnabled(!is_gateway || node->sensor->active());
  if (node->module) {
    menu->addSeparator();
    QAction* const identify = menu->addAction("Выделить", this, &CDevhubDlg::Identify);
    identify->setCheckable(true);
    identify->setChecked(node->module->is_blinking());
    identify->setEnabled(node->module->is_blinking() || !converter::device::blinking());
  }
  menu->popup(position);
}

void CDevhubDlg::ShowProperties() {
  const std::shared_ptr<object> node = SelectedObject();
  if (!node || is_editing_) return;
  StopIdentifyingModuleOf(*node);
  RememberModuleOf(*node);
  crawler_.set_enabled(false);
  is_editing_ = true;
  const bool is_confirmed = CPropertiesDlg(*node, this).exec() == QDialog::Accepted;
  is_editing_ = false;
  if (is_confirmed) crawler_.unsaved().Confirm();
  if (is_confirmed && node->sensor) confirmed_sensor_ = node->sensor;
  const bool has_unsaved = crawler_.unsaved().HasUnsaved();  // After Cancel the steps of a gain.
  if (!has_unsaved) known_modules_.clear();
  if (std::exchange(save_is_waiting_, false)) SaveDevicesConfig();
  if (is_confirmed || has_unsaved) {
    change_is_pending_ = true;
    ScheduleAutosave();
  }
  RefreshRows(*node);
  crawler_.set_enabled(true);
}

void CDevhubDlg::ToggleEnabled() {
  const std::shared_ptr<object> node = SelectedObject();
  if (!node) return;
  if (node->kind == Kind::kInput) {
    StopIdentifyingModuleOf(*node);
    RememberModuleOf(*node);
    node->channel->set_enabled(!node->channel->enabled());
    crawler_.unsaved().Confirm();
    change_is_pending_ = true;
  } else if (node->sensor) {
    node->sensor->set_active(!node->sensor->active());
  }
  RefreshRows(*node);
}

void CDevhubDlg::Identify() {
  const std::shared_ptr<object> node = SelectedObject();
  if (!node || !node->module) return;
  if (node->module->is_blinking()) return StopIdentifying();
  // One of them is its own.
  const bool stops_others =
      std::ranges::count_if(crawler_.control().PointAllInfo().ClientSlot, server::IsWorkingClient) > 1;
  const char* const question =
      "Пока модуль выделен, сбор данных остановлен: измерения и записи других программ прервутся, а выходы "
      "отключатся.\n"
      "Продолжить?";
  if (stops_others && !frame::Confirm(this, windowTitle(), question)) return;
  node->module->blink();
  if (!node->module->is_blinking()) return;
  identified_ = node;
  for (NodeRows* rows : views_) rows->SetBlinking(node.get());
}

void CDevhubDlg::StopIdentifying() {
  if (const auto node = std::exchange(identified_, {}).lock()) node->module->stop_blink();
  for (NodeRows* rows : views_) rows->SetBlinking(nullptr);
}

void CDevhubDlg::StopIdentifyingModuleOf(const object& node) {
  const std::shared_ptr<object> identified = identified_.lock();
  if (identified && (identified.get() == &node || identified.get() == node.parent)) StopIdentifying();
}

void CDevhubDlg::RememberModuleOf(const object& node) {
  const object* const place = node.kind == Kind::kInput ? node.parent : &node;
  const auto module = place && place->module ? describe_module(*place) : std::nullopt;
  if (module && !formats::FindDevice(known_modules_, module->type, module->serial)) known_modules_.push_back(*module);
}

void CDevhubDlg::RefreshRows(const object& node) {
  for (NodeRows* rows : views_) rows->Refresh(node);
}

void CDevhubDlg::RefreshModel() {
  if (autosave_ && change_is_pending_) SaveDevicesConfig();  // The nodes know which inputs are on.
  crawler_.Clear();
}

void CDevhubDlg::ScheduleAutosave() {
  if (!autosave_ || !change_is_pending_) return;
  toolbar_->ShowBusy(true);
  // A running one is left alone, as a program whose channel comes and goes would put the save off for ever.
  if (!autosave_timer_.isActive()) autosave_timer_.start(kAutosaveDelay);
}

void CDevhubDlg::SaveDevicesConfig() {
  save_is_waiting_ = is_editing_;
  if (save_is_waiting_) return;
  autosave_timer_.stop();
  ShowFailure(TrySave());
  toolbar_->ShowBusy(false);
}

QString CDevhubDlg::TrySave() {
  const QString path = pathctl::ConfigPath(formats::kDevicesConfigName);
  save_has_failed_ = !write_devices_cfg(path, factory_, crawler_.unsaved(), known_modules_);
  if (save_has_failed_) return SaveFailureText(path);
  known_modules_.clear();
  change_is_pending_ = false;
  return {};
}

void CDevhubDlg::ShowFailure(const QString& text) {
  if (!text.isEmpty()) frame::NewMessageBox(QMessageBox::Critical, this, text)->open();
}

}  // namespace qelora::devhub
