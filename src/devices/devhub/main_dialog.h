#pragma once

#include <QDialog>
#include <QTimer>
#include <array>
#include <memory>

#include "devices/devhub/model/crawler.h"
#include "devices/devhub/views/devices_list.h"
#include "devices/devhub/views/devices_tree.h"
#include "devices/devhub/views/main_tool_bar.h"
#include "formats/devices_config.h"

class QMenuBar;

namespace qelora::devhub {

/// The device manager's main window: the tree of devices in a brief or a detailed view, the commands on its nodes, and
/// the saving of devices.cfg.
class CDevhubDlg : public QDialog {
  Q_OBJECT

 public:
  /// Throws std::runtime_error when the server's block cannot be had.
  CDevhubDlg();

  /// Once it is closed: ends an identification, and saves what is due. Returns what to tell the user, if that failed.
  QString Shutdown();

 private:
  QMenuBar* CreateCommands();
  QAction* Command(const QString& name, const QString& text, const QList<QKeySequence>& keys,
                   const std::function<void()>& act);
  void ConnectViews();
  void SetDetailed(bool detailed);
  void SetAutosave(bool autosave);

  std::shared_ptr<object> SelectedObject() const;
  void ShowContextMenu(const QPoint& position);
  void ShowProperties();
  void ToggleEnabled();
  /// Asks first where that stops others' records and outputs.
  void Identify();
  void StopIdentifying();
  /// Before a change that the end of the identification would undo.
  void StopIdentifyingModuleOf(const object& node);
  void RememberModuleOf(const object& node);
  void RefreshRows(const object& node);
  void RefreshModel();

  void ScheduleAutosave();
  /// Tells the user when it fails.
  void SaveDevicesConfig();
  QString TrySave();
  void ShowFailure(const QString& text);

  factory factory_;
  crawler crawler_{factory_};
  CMainToolBar* const toolbar_ = new CMainToolBar;
  CDevicesTree* const tree_ = new CDevicesTree;
  CDevicesList* const list_ = new CDevicesList;
  const std::array<NodeRows*, 2> views_{&tree_->rows(), &list_->rows()};
  QAction* brief_ = nullptr;
  QAction* detailed_ = nullptr;

  bool autosave_ = true;
  bool change_is_pending_ = false;  ///< Until it is stored.
  bool save_has_failed_ = false;
  /// What the edited modules were like before, until that is saved: one that the file does not have may be away by
  /// then.
  std::vector<formats::DeviceConfig> known_modules_;
  QTimer autosave_timer_;
  /// The properties dialog is open, and its edits may yet be cancelled: a save waits until it closes.
  bool is_editing_ = false;
  bool save_is_waiting_ = false;
  std::weak_ptr<object> identified_;
  /// Tells when it has not taken what was confirmed, also if its row is gone by then.
  std::shared_ptr<vinto::device> confirmed_sensor_;
};

}  // namespace qelora::devhub
