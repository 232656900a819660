#pragma once

#include <QComboBox>
#include <QDateTimeEdit>
#include <QDialog>
#include <QLabel>
#include <QTimer>

#include "activex/unit/unit.h"
#include "recording/common/folder_edit.h"
#include "registration/autolog/windows/file_side.h"
#include "registration/autolog/worker.h"

namespace qelora::autolog {

/// The main window: a folder of the computer beside the card of the chosen recorder. All that touches a recorder is a
/// job of the worker.
class CAutologDlg : public QDialog {
 public:
  /// Throws std::runtime_error when the server's block cannot be had.
  CAutologDlg();

  /// Asks first while a transfer runs.
  void reject() override;
  /// A hosted program shows itself only when its host says so.
  void setVisible(bool visible) override;

 private:
  enum class Transfer { kNone, kDownload, kUpload, kFormat };

  // main_dialog.cpp: the devices and the program's life.
  void CompleteStartUp();
  void Tick();
  void RecheckDevices();
  void AcceptDeviceList(const DeviceList& list);
  void ChooseDevice(int index, Worker::Done done = {});
  RecorderEntry Chosen() const;
  void ReportDeviceError(const QString& text);
  void ShowClock(const QDateTime& time);
  void SetRecorderClocks(Worker::Done done = {});
  void EditParameters();
  void EditSensors();

  // main_dialog_controls.cpp
  void LayOut();
  QGroupBox* NewRecorderBox();
  void FillComputerSide();
  void FillCardSide();
  template <typename Action>
  QPushButton* NewButton(const QString& name, const QString& text, const QString& tip, Action action);
  void TurnTo(FileSide* side);
  void EnableControls();

  // main_dialog_files.cpp
  void ShowListing(const CardListing& listing);
  void ShowProgress(const TransferProgress& progress);
  void SetFolder(const QString& folder);
  void KeepOutputFolder(const QString& folder);
  void ListComputerFolder();
  void RefreshLists();
  void BrowseForFolder();
  void OpenNextFolder();
  std::vector<CardFileEntry> SelectedCardFiles() const;
  QStringList SelectedPcFiles() const;
  void ConfirmDeletion(int count, std::function<void()> act);
  void DeleteSelectedCardFiles();
  void DeleteSelectedPcFiles();
  void StartCardDownload();
  void StartCardUpload(const QStringList& paths);
  void StartCardFormat();
  /// Runs a job on the chosen recorder with the controls locked.
  void RunLocked(Worker::Job job, Worker::Done done = {}, Worker::AtClose at_close = Worker::AtClose::kDrop);
  void RunTransfer(Transfer transfer, Worker::Job job);
  void SetTransfer(Transfer transfer);
  static QString FirstFolder();

  // main_dialog_remote.cpp
  void AttachUnit();
  void ServeUnit();
  void OnUnitCommand(const unit::UnitCommand& command);

  dataport::CDataportCtrl port_;
  unit::CDUnit unit_;
  bool is_shown_by_host_ = false;
  bool is_serving_ = false;  ///< The host's next command waits for the end of this one.
  bool is_ending_ = false;

  std::vector<RecorderEntry> recorders_;
  int channel_count_ = 0;
  std::vector<RecorderEntry> modules_;  ///< The server's.
  int rechecks_waiting_ = 0;
  bool is_reading_clock_ = false;
  CardListing listing_;
  Transfer transfer_ = Transfer::kNone;
  int locks_ = 0;
  FileSide* active_side_ = nullptr;  ///< The one in which the user has selected last.
  QTimer tick_;
  QTimer keep_slot_;

  FileSide* const computer_ = new FileSide("Персональный компьютер", "pc", "Удалить файл на ПК");
  FileSide* const card_ = new FileSide({}, "card", "Удалить файл на регистраторе");
  recording::FolderEdit* const folder_ = new recording::FolderEdit;
  QComboBox* const devices_ = new QComboBox;
  QLabel* const sensors_label_ = new QLabel("Профиль датчика");
  QDateEdit* const date_ = new QDateEdit;
  QTimeEdit* const time_ = new QTimeEdit;
  recording::CProgressCtrlEx* const usage_bar_ = new recording::CProgressCtrlEx;
  recording::CProgressCtrlEx* const format_bar_ = new recording::CProgressCtrlEx;
  QPushButton* sensors_ = nullptr;
  QPushButton* download_ = nullptr;
  QPushButton* upload_ = nullptr;
  QPushButton* format_ = nullptr;
  QWidgetList locked_controls_;

  Worker worker_{port_};
};

}  // namespace qelora::autolog
