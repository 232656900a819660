#pragma once

#include <QAction>
#include <QCheckBox>
#include <QFileInfo>
#include <QPushButton>
#include <QTimer>
#include <chrono>
#include <vector>

#include "activex/common/tick_list.h"
#include "frame/dialog_qel.h"
#include "recording/common/folder_edit.h"
#include "recording/common/progress_ctrl_ex.h"
#include "recording/writer/notes_box.h"
#include "recording/writer/recorder.h"
#include "recording/writer/seconds_edit.h"
#include "recording/writer/settings.h"

namespace qelora::writer {

/// The unit host's commands.
enum class Command {
  kNextFolder = 0,
  kPreamble = 1,
  kDuration = 2,
  kChannel = 3,  ///< n ticks channel n, from 1, and -n clears it.
  kFolder = 4,
  kContinuous = 5,
  kRebuildList = 6,
  kStop = 127,
  kStart = 255,
};

/// The kinds of result that the unit host gets.
enum Notice : int { kRecordStopped = 1, kChannelsChanged = 2, kAlive = 255 };

/// The recorder's window. Its controls hold the settings, and every change goes to the `Recorder` as a new order.
class CWriterDlg : public frame::CDialog_QEL {
  Q_OBJECT

 public:
  /// A change of the server's channels is taken up when there has been no further one for `settling_time`.
  explicit CWriterDlg(std::chrono::milliseconds settling_time = std::chrono::seconds(10));

 protected:
  void OnServerModify(int reason) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnClosing() override;

  QByteArray DefaultBlock() override { return CollectBlock(); }
  QByteArray CollectBlock() override;
  void ApplyBlock(const QByteArray& block, frame::SettingsSource source) override;
  /// The file is no block; the constructor has read it, for a hosted program too.
  std::optional<QByteArray> LoadParameters() override { return std::nullopt; }
  bool SaveParameters() override;

  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  // main_dialog_controls.cpp
  void MakeControls();
  void LayOut();
  void ConnectControls();
  void ConnectRecorder();
  void RegisterHotKeys();
  void UpdateButtons();
  void OnDurationChanged();
  void LimitPreamble();
  void ShowFailure(const QString& text);
  /// Any thread may call it. What the journal cannot store is shown in the window.
  void Journal(const QString& text, logviewctl::EventType type, std::uint32_t event_id);

  // main_dialog_settings.cpp
  void LoadSettingsFile();
  Settings CollectSettings() const;
  void ShowTimes(const Settings& settings);
  void ApplyPanelBlock(const QByteArray& block);

  // main_dialog.cpp
  void StartUp();
  void RebuildChannelList();
  /// The box of each of the server's present `channels`: as it was, or as at first for a new one.
  std::vector<bool> CarryTicksOver(const std::vector<Channel>& channels);
  void OnChannelsSettled();
  /// False when the window closes, for want of channels.
  bool TakeUpChannels();
  void WatchServer();
  bool IsListBeingRebuilt() const { return list_->rowCount() != std::ssize(listed_); }
  std::vector<Channel> ChosenChannels() const;
  void SendOrder();
  void NextFolder();
  /// The comment's record may have been deleted by now, in a series.
  QString NoteFolder() const { return QFileInfo::exists(text_folder_) ? text_folder_ : folder_->Folder(); }
  void StartRecordFiles();
  void StopRecordFiles();
  void OnRecordStarted(const QString& folder);
  void OnRecorderIdle(bool failed);

  recording::FolderEdit* folder_ = nullptr;
  QPushButton* open_ = nullptr;
  QPushButton* next_ = nullptr;
  activex::TickList* list_ = nullptr;
  SecondsEdit* duration_ = nullptr;
  SecondsEdit* preamble_ = nullptr;
  QCheckBox* continuous_ = nullptr;
  QPushButton* record_ = nullptr;
  QPushButton* stop_ = nullptr;
  recording::CProgressCtrlEx* progress_ = nullptr;
  QPlainTextEdit* log_ = nullptr;  ///< Hidden while it is empty.
  NotesBox* notes_ = nullptr;
  QAction tray_record_;
  QAction tray_stop_;

  struct Tick {
    dataport::ChannelRef channel;
    bool is_on;
  };

  std::vector<Channel> listed_;  ///< One for each row of the list.
  std::vector<Tick> ticks_;      ///< Of the channels that have left the list, and may come back.
  Settings loaded_;              ///< For the start options, which have no control.
  bool duration_fits_ = true;
  bool recording_ = false;
  bool recorded_before_ = false;
  bool asked_for_record_ = false;  ///< By the user or the host, and not yet begun.

  /// Of the record in which the unsaved comment was begun. Empty if it belongs to the next one.
  QString text_folder_;

  QTimer settling_;
  QTimer server_watch_;
  Recorder recorder_{port()};
};

}  // namespace qelora::writer
