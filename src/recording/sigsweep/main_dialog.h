#pragma once

#include <QDialog>
#include <QTimer>
#include <optional>
#include <thread>

#include "recording/common/progress_ctrl_ex.h"
#include "recording/sigsweep/scan.h"
#include "recording/sigsweep/server.h"

class QListWidget;
class QTableWidget;

namespace qelora::sigsweep {

/// The main window: the folders that the last scan found, and the log of the server.
class CSigsweepDlg : public QDialog {
 public:
  CSigsweepDlg();

  void StartServer();

  /// Saves the settings and ends the scan and the server.
  void done(int result) override;

 protected:
  /// Escape ends neither a scan nor a client's connection.
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

 private:
  void LayOut();
  void SetUpFolderTable();
  void ConnectServerEvents();
  void AppendToLog(const QString& line);
  void OnOptions();
  void OnClearDatabase();

  void StartScan();
  /// The scan's thread. It works on copies and posts its results.
  void Scan(const ScanSettings& settings, QStringList known, std::stop_token stop);
  void OnFolderFound(const QString& folder, int pairs);
  void OnScanFinished(MergeResult merge, const QStringList& known);
  void ShowScanning(bool is_scanning);
  void ShowFilesFound(int files);

  const QString list_path_;
  const QString settings_path_;
  ScanSettings settings_;
  QStringList known_folders_;
  int files_found_ = 0;
  bool closed_from_outside_ = false;  ///< By a signal or another program, with nobody there to answer a box.

  QPushButton* scan_button_;
  QPushButton* options_button_;
  QPushButton* clear_button_;
  recording::CProgressCtrlEx* scan_progress_;
  recording::CProgressCtrlEx* download_progress_;
  QTableWidget* folders_;
  QListWidget* log_;
  QTimer log_scroll_;  ///< A scroll lays all lines out, so a burst of them shares one.

  ServerEvents events_;
  std::optional<Server> server_;
  std::jthread scan_thread_;
};

}  // namespace qelora::sigsweep
