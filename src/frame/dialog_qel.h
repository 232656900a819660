#pragma once

#include <QDialog>
#include <QTimer>
#include <cstdint>
#include <functional>
#include <optional>

#include "activex/unit/unit.h"
#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/multi_reader.h"
#include "frame/panel_link.h"
#include "frame/program_info.h"
#include "frame/reader_set.h"
#include "server/dataport/dataport.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::frame {

// Journal event identifiers.
inline constexpr std::uint32_t kServiceEventId = 0xC0020008;  ///< A service or the server could not be reached.
inline constexpr std::uint32_t kServerLostEventId = 0xC0020014;
inline constexpr std::uint32_t kFileEventId = 0xC0020018;  ///< A file, a folder or the help could not be used.

enum class StartMode { kNormal, kPanel, kHosted };

/// The shell of an instrument's main window: the server connection, the readers, the settings file, the launcher panel,
/// the unit host and the journal. It knows the settings only as bytes; programs derive from `Instrument`, which gives
/// them a type. See docs/instruments.md.
///
/// The constructor connects, so a derived one can already ask the server. Its owner, as a rule `RunInstrument`,
/// then calls `FinishInit`, and `Shutdown` before destroying it.
class CDialog_QEL : public QDialog {
  Q_OBJECT

 public:
  /// Applies the first settings: a block that the panel sent meanwhile, else the file's, else the defaults. Only from
  /// now on do server events and unit commands reach the program.
  void FinishInit();
  /// Ends the program in order: emits `finished`, upon which the owner calls `Shutdown`. Nobody need be there: what
  /// fails meanwhile is only journalled.
  void RequestClose();
  /// The same at the wish of the user, or after a box that the user has confirmed: a box then tells what has failed.
  void CloseForUser();
  /// Stops the readers, saves the settings, disconnects, and tells the panel and the host.
  void Shutdown();

  /// False until the first settings have been applied.
  bool IsInitialised() const { return initialised_; }
  bool IsClosing() const { return closing_; }
  StartMode start_mode() const { return start_mode_; }
  bool IsHosted() const { return start_mode_ == StartMode::kHosted; }
  /// 1 for the first copy of the program; 0 without a server.
  int InstanceNumber() const { return instance_number_; }

  dataport::CDataportCtrl& port() { return port_; }
  /// The channels as they were when settings were last applied or a server event last came. Behind the server's own
  /// stand those that the settings mean and that have left it.
  const ChannelList& channels() const { return channels_; }
  PanelLink& panel() { return panel_; }
  /// For `SendResults`, which does nothing unless the program is hosted.
  unit::CDUnit& unit() { return unit_; }

  /// Journals the program's title and number, the text and a non-zero code. Errors and warnings also go to the panel.
  /// False when the journal could not store the entry.
  bool ReportMessage(const QString& text, logviewctl::EventType type = logviewctl::EventType::kInformation,
                     std::uint32_t event_id = logviewctl::kInformationEventId, int code = 0) const;
  void ReportError(const QString& text, std::uint32_t event_id = kServiceEventId, int code = 0) const;
  /// Tells the user of a failure in a message box, or the journal when the program is hosted or closing.
  void ShowError(const QString& text);
  /// `ShowError` for `OnApplyParameters`, where neither the readers nor the panel may wait for the user.
  void ShowErrorLater(const QString& text);
  /// `ShowError` for a file that could not be written.
  void ShowSaveError(const QString& path);

  /// What went wrong, such as a save, after the user had closed the window; one line for each failure.
  QString ClosingFailures() const { return closing_failures_.join('\n'); }

  /// A hosted window stays hidden until its host shows it.
  void setVisible(bool visible) override;

 protected:
  CDialog_QEL(const ProgramInfo& info, qsizetype block_size);

  /// The readers start a thread only when they are used. They stand still while settings are applied and while the
  /// program reconnects, follow a seek, and end with the program or the server.
  CThreadDataport& reader() { return reader_; }
  CThreadDataportmulti& multi_reader() { return multi_reader_; }
  /// Has the shell treat a further reader like those two. It must live until `Shutdown`.
  void AddReader(CCustomThreadDataport& reader);
  /// While the result lives, the window's thread may touch whatever the readers' handlers use.
  ReaderSet::Hold HoldReaders() { return ReaderSet::Hold(readers_); }

  /// What connecting gave at the start: 0, or a `dataport::ConnectCode`.
  int ConnectResult() const { return connect_result_; }
  /// Connects anew, for instance with another number of virtual channels. The server and the instance number stay.
  int Reconnect(const ServerUse& use);
  /// Brings `channels` up to date, for a program that has just added or deleted channels of its own.
  void RefreshChannels();
  /// Adds to the server's list the channels that have left it and are still measured.
  virtual void KeepChosen(ChannelList& /*present*/) const {}
  /// While they are off, server events are dropped. They are on after `FinishInit`.
  void SetEventsEnabled(bool enabled) { events_enabled_ = enabled; }

  /// Validates and applies the present settings again, against the present channels.
  void Reconfigure();

  // The first three call `Reconfigure`; the fourth moves the readers to that time.
  virtual void OnServerModify(int reason);
  virtual void OnServerFileMode(int reading);
  virtual void OnServerStartFile(int start);
  virtual void OnServerSetTime(float time_s);
  /// Journals the loss and closes the program.
  virtual void OnServerLost();
  /// Each command of the unit host, in order.
  virtual void OnUnitEvent(const unit::UnitCommand& /*command*/) {}
  virtual void OnProgramCommand(std::int64_t /*wparam*/, std::int64_t /*lparam*/) {}
  /// Window messages that the shell does not know.
  virtual std::int64_t OnWindowMessage(const platform::Message& /*message*/) { return 0; }
  /// What `Escape::kOpensParameters` calls.
  virtual void OpenParameters() {}
  /// The place to stop threads and devices of the program's own. The readers have ended; the settings are saved and the
  /// server is left afterwards. Called only when the first settings have been applied.
  virtual void OnClosing() {}

  // The settings as bytes. Only a program whose block is no plain struct implements these itself.
  virtual QByteArray DefaultBlock() = 0;
  virtual QByteArray CollectBlock() = 0;
  /// The block has the right size and the program's identity, but its fields are unchecked.
  virtual void ApplyBlock(const QByteArray& block, SettingsSource source) = 0;
  const QString& SettingsPath() const { return settings_path_; }
  virtual std::optional<QByteArray> LoadParameters();
  virtual bool SaveParameters();

  /// Runs `ApplyBlock` with the readers held and `channels` fresh. It does nothing while `CanApply` is false.
  void Apply(const QByteArray& block, SettingsSource source);
  /// False before `FinishInit`, while settings are being applied, and once the program is closing.
  bool CanApply() const { return initialised_ && !applying_ && !closing_; }

  bool event(QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 signals:
  /// Takes a message for the panel from any thread to the window's.
  void ProblemReported(uint message, QPrivateSignal) const;

 private:
  void AttachUnit();
  void ConnectServer();
  void ForwardServerEvents();
  void WatchServer();
  void LoseServer();
  void AnnounceEnd();
  void CheckFolders() const;
  void ReportStart() const;
  void FitFixedWidth();
  void RunApply(QByteArray block, SettingsSource source);
  /// Serves what had to wait for the start-up or for an apply to end.
  void ServeWaiting();
  QByteArray OutgoingBlock();
  std::int64_t OnMessage(const platform::Message& message);
  std::int64_t OnPanelGetSettings(std::int32_t word);
  std::int64_t OnPanelSettings(const QByteArray& block);
  void MeetPanel(const platform::Message& copy_data);
  bool IsOlder() const { return info_.family == Family::kOlder; }
  bool UsesSettingsFile() const { return start_mode_ == StartMode::kNormal && !settings_path_.isEmpty(); }

  const ProgramInfo info_;
  const SettingsBlock block_rules_;
  PanelLink panel_;
  unit::CDUnit unit_;
  dataport::CDataportCtrl port_;
  ServerConnection connection_{port_};
  CThreadDataport reader_{port_};
  CThreadDataportmulti multi_reader_{port_};
  ReaderSet readers_;
  QTimer server_watch_;
  ChannelList channels_;

  StartMode start_mode_ = StartMode::kNormal;
  int connect_result_ = 0;
  int instance_number_ = 0;
  std::optional<std::int32_t> number_from_panel_;
  QString settings_path_;
  std::optional<std::int32_t> panel_word_;
  QStringList closing_failures_;

  bool initialised_ = false;
  bool events_enabled_ = true;
  bool applying_ = false;
  bool serving_ = false;
  bool closing_ = false;
  bool closed_by_user_ = false;
  bool shut_down_ = false;
  bool shown_by_host_ = false;

  std::optional<QByteArray> waiting_block_;
  std::optional<std::int32_t> waiting_request_;
  bool waiting_reconfigure_ = false;
};

}  // namespace qelora::frame
