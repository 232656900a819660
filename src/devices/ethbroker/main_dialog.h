#pragma once

#include <QDialog>
#include <QMenu>
#include <QSystemTrayIcon>
#include <optional>
#include <vector>

#include "devices/ethbroker/follow_up.h"
#include "devices/ethbroker/link_keeper.h"
#include "platform/window.h"

namespace qelora::ethbroker {

/// The tray server. Its window is never seen: the icon and its menu are all that it shows.
class CEthbrokerDlg : public QDialog {
 public:
  CEthbrokerDlg();

  /// Reads the list and begins to connect. False when there is nothing to keep connected.
  [[nodiscard]] bool Start();

 private:
  void BuildMenu();
  void WatchLinks();
  void WatchList();
  void ShowReadyDevices(const QStringList& descriptions);

  const QString list_path_;
  const platform::Window end_request_;
  /// As they were read: the keeper's own get other types and numbers.
  std::vector<devices::NetDeviceEntry> records_;
  bool is_reloading_ = false;
  FollowUp follow_up_;
  std::optional<LinkKeeper> keeper_;

  QStringList shown_devices_;
  QMenu menu_;
  QMenu* devices_menu_ = nullptr;
  QSystemTrayIcon tray_{this};
};

}  // namespace qelora::ethbroker
