#pragma once

#include <QElapsedTimer>
#include <QLabel>
#include <QPushButton>
#include <QSocketNotifier>
#include <QTableView>
#include <QTimer>

#include "activex/common/address_box.h"
#include "net/common/link_dialog.h"
#include "net/netfetch/command_line.h"
#include "net/netfetch/log_dialog.h"
#include "net/netfetch/sender_table.h"
#include "net/netfetch/server_list.h"
#include "platform/udp_socket.h"

namespace qelora::netfetch {

class CNetClientDlg : public net::LinkDialog {
  Q_OBJECT

 public:
  explicit CNetClientDlg(const CommandLine& line);

  /// Saves the list and tells the panel. Returns what the user must still be told.
  QString CloseReceiver();

 protected:
  QByteArray SettingsForPanel(std::int32_t panel_word) override;
  void TakeFromPanel(const QByteArray& block) override;
  std::int64_t OnMessage(const platform::Message& message) override;

  void showEvent(QShowEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void CreateControls();
  void CreateList();
  void FollowSenders();
  void AddListed(const QByteArray& block);

  Address TypedAddress() const;
  bool CanAddTyped() const;
  void AddTyped(bool connects);
  void Search();
  void OnAnnouncement();
  void Switch(Address address, bool on);
  void ShowMenu(const QPoint& point);
  QString LogOf(Address address) const;
  void OnTimer();
  void ShowTotals(const QString& rate, const QString& volume);

  const Address demo_sender_;  ///< 0 for none
  ServerList senders_{OwnWindow()};
  SenderTable table_{demo_sender_};
  const platform::UdpSocket detector_;
  QSocketNotifier announcements_{detector_.Descriptor(), QSocketNotifier::Read};
  net::LossJournal loss_journal_;

  QTimer timer_;
  QElapsedTimer since_tick_;
  double bytes_at_tick_ = 0;

  activex::AddressBox* address_ = nullptr;
  QPushButton* add_ = nullptr;
  QTableView* list_ = nullptr;
  QLabel* rate_line_ = nullptr;
  QLabel* volume_line_ = nullptr;
  CLogDlg* const log_window_ = new CLogDlg(this);
};

}  // namespace qelora::netfetch
