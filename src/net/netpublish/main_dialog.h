#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QTimer>
#include <optional>

#include "net/common/link_dialog.h"
#include "net/common/texts.h"
#include "net/netpublish/command_line.h"
#include "net/netpublish/context.h"
#include "net/netpublish/detector.h"
#include "net/netpublish/senders.h"

namespace qelora::netpublish {

class CNetSenderDlg : public net::LinkDialog {
  Q_OBJECT

 public:
  explicit CNetSenderDlg(const CommandLine& line);

  /// Frees the port, saves the settings and tells the panel. Returns what the user must still be told.
  QString Shutdown();

  /// Whether that is why it ends.
  bool HasLostServer() const { return has_lost_server_; }

 protected:
  QByteArray SettingsForPanel(std::int32_t panel_word) override;
  void TakeFromPanel(const QByteArray& block) override;
  std::int64_t OnMessage(const platform::Message& message) override;

 private:
  void CreateControls();
  void LoadSettings(const QString& description);
  void FollowServer();

  void StartNetwork();
  /// Shows the computer's addresses when they have changed. True when it must listen anew: the chosen one came or went.
  bool ListInterfaces();
  void Listen();
  void TakeInterface();
  void StoreAddress(const QString& address) const;
  void OnParameters();
  void OnStatusTimer();
  void KeepServerGoing();

  template <typename Change>
  void EditSettings(Change change);
  void TakeDescription();
  void DescribeAgain();
  void ShowLog();

  dataport::CDataportCtrl port_;
  SenderContext context_{port_};
  std::optional<int> marked_round_;
  std::vector<int> marked_channels_;  ///< Those that were described in that round.
  std::uint32_t time_zeros_ = 0;      ///< Of `port_`, at the last look.
  bool has_lost_server_ = false;
  std::vector<in_addr_t> listed_addresses_;
  QString chosen_address_;  ///< As in the list, also while it is away; empty before there was a choice.
  std::optional<Senders> senders_;
  std::optional<Detector> detector_;
  net::LossJournal loss_journal_;

  QTimer status_timer_;
  QTimer server_timer_;
  QTimer typing_pause_;
  QTimer list_pause_;

  QLineEdit* description_ = nullptr;
  QComboBox* interfaces_ = nullptr;
  QProgressBar* packed_share_ = nullptr;
  QPlainTextEdit* log_box_ = nullptr;
};

}  // namespace qelora::netpublish
