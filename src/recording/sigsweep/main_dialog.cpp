#include "recording/sigsweep/main_dialog.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QHeaderView>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QTableWidget>

#include "formats/folder_list.h"
#include "frame/about_box.h"
#include "frame/controls.h"
#include "frame/dialog_qel.h"
#include "platform/save_failure.h"
#include "recording/sigsweep/options_dialog.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::sigsweep {
namespace {

using frame::Named;
using recording::CProgressCtrlEx;

constexpr char kTitle[] = "Сканер сигналов";
constexpr QSize kStartSize(720, 540);
constexpr int kLogHeight = 140;
constexpr int kMostLogLines = 10'000;
constexpr std::chrono::milliseconds kLogScrollDelay{100};
constexpr QColor kOddRowColor(210, 210, 210);

using pathctl::ConfigPath;

}  // namespace

CSigsweepDlg::CSigsweepDlg()
    : QDialog(nullptr, Qt::Window),
      list_path_(ConfigPath(formats::kFolderListName)),
      settings_path_(ConfigPath(kSettingsName)),
      settings_(LoadScanSettings(settings_path_)),
      scan_button_(Named(new QPushButton("Сканировать"), "scan")),
      options_button_(Named(new QPushButton("Опции"), "options")),
      clear_button_(Named(new QPushButton("Очистить БД"), "clear")),
      scan_progress_(Named(new CProgressCtrlEx, "scan_progress")),
      download_progress_(Named(new CProgressCtrlEx, "download_progress")),
      folders_(Named(new QTableWidget(0, 1), "folders")),
      log_(Named(new QListWidget, "log")) {
  setWindowTitle(kTitle);
  frame::AddAboutBox(*this, "About sigsweep", "sigsweep, Version 1.0");
  LayOut();
  ShowScanning(false);
  ConnectServerEvents();
  connect(scan_button_, &QPushButton::clicked, this, &CSigsweepDlg::StartScan);
  connect(options_button_, &QPushButton::clicked, this, &CSigsweepDlg::OnOptions);
  connect(clear_button_, &QPushButton::clicked, this, &CSigsweepDlg::OnClearDatabase);
}

void CSigsweepDlg::StartServer() {
  server_.emplace(list_path_, events_);
}

void CSigsweepDlg::done(int result) {
  if (!SaveScanSettings(settings_path_, settings_)) {
    const QString text = platform::SaveFailure(settings_path_);
    logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, frame::kFileEventId, text);
    if (!closed_from_outside_) QMessageBox::warning(this, kTitle, text);
  }
  scan_thread_ = {};
  server_.reset();
  QDialog::done(result);
}

void CSigsweepDlg::keyPressEvent(QKeyEvent* event) {
  event->key() == Qt::Key_Escape ? event->ignore() : QDialog::keyPressEvent(event);
}

void CSigsweepDlg::closeEvent(QCloseEvent* event) {
  closed_from_outside_ = !event->spontaneous();
  QDialog::closeEvent(event);
}

void CSigsweepDlg::SetUpFolderTable() {
  folders_->setHorizontalHeaderLabels({"Найденные папки"});
  folders_->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  folders_->horizontalHeader()->setHighlightSections(false);
  folders_->setColumnWidth(0, kStartSize.width() * 2 / 3);
  folders_->verticalHeader()->hide();
  folders_->verticalHeader()->setDefaultSectionSize(folders_->verticalHeader()->minimumSectionSize());
  folders_->setEditTriggers(QTableWidget::NoEditTriggers);
  folders_->setTabKeyNavigation(false);
  folders_->setWordWrap(false);
  folders_->setTextElideMode(Qt::ElideMiddle);
  QPalette colors = folders_->palette();
  colors.setColor(QPalette::Text, Qt::black);
  colors.setColor(QPalette::Base, Qt::white);
  colors.setColor(QPalette::AlternateBase, kOddRowColor);
  folders_->setPalette(colors);
}

void CSigsweepDlg::LayOut() {
  SetUpFolderTable();
  log_->setFixedHeight(kLogHeight);
  log_scroll_.setSingleShot(true);
  log_scroll_.callOnTimeout(log_, &QListWidget::scrollToBottom);
  scan_progress_->setRange(0, 0);

  auto* row = new QHBoxLayout;
  for (QPushButton* button : {scan_button_, options_button_, clear_button_}) row->addWidget(button);
  row->addWidget(scan_progress_, 1);
  row->addWidget(download_progress_, 1);
  row->addStretch();
  auto* column = new QVBoxLayout(this);
  column->addLayout(row);
  column->addWidget(folders_, 1);
  column->addWidget(log_);
  download_progress_->hide();
  resize(kStartSize);
}

void CSigsweepDlg::ConnectServerEvents() {
  connect(&events_, &ServerEvents::Logged, this, &CSigsweepDlg::AppendToLog);
  connect(&events_, &ServerEvents::ReceiveFailed, this,
          [this](int error) { QMessageBox::warning(this, kTitle, QString("OnReceive error: %1").arg(error)); });
  connect(&events_, &ServerEvents::DownloadStarted, this, [this] {
    download_progress_->setValue(0);
    download_progress_->SetCaption("Загрузка базы данных");
    download_progress_->show();
  });
  connect(&events_, &ServerEvents::DownloadProgressed, this, [this](int percent) {
    download_progress_->setValue(percent);
    download_progress_->SetCaption(QString::number(percent));
  });
  connect(&events_, &ServerEvents::DownloadEnded, download_progress_, &QWidget::hide);
}

void CSigsweepDlg::AppendToLog(const QString& line) {
  if (log_->count() >= kMostLogLines) delete log_->item(0);
  log_->addItem(line);
  if (!log_scroll_.isActive()) log_scroll_.start(kLogScrollDelay);
}

void CSigsweepDlg::OnOptions() {
  CScanProperty options(settings_, this);
  if (options.exec() == Accepted) settings_ = options.Settings();
}

void CSigsweepDlg::OnClearDatabase() {
  const auto answer = QMessageBox::warning(
      this, "Внимание!", "Внимание! Вы действительно хотите очистить базу данных предварительного просмотра записей?",
      QMessageBox::Yes | QMessageBox::No);
  if (answer != QMessageBox::Yes) return;
  known_folders_.clear();
  folders_->setRowCount(0);
  setWindowTitle(kTitle);
  if (!formats::ClearFolderList(list_path_)) events_.LogLine(platform::SaveFailure(list_path_));
}

void CSigsweepDlg::StartScan() {
  folders_->setRowCount(0);
  ShowFilesFound(0);
  ShowScanning(true);
  setWindowTitle(kTitle);
  events_.LogLine("Сканирование начато");
  scan_thread_ = std::jthread(
      [this, settings = settings_, known = known_folders_](std::stop_token stop) { Scan(settings, known, stop); });
}

void CSigsweepDlg::Scan(const ScanSettings& settings, QStringList known, std::stop_token stop) {
  QStringList found;
  const auto on_found = [&](const QString& folder, int pairs) {
    found << folder;
    QMetaObject::invokeMethod(this, [=, this] { OnFolderFound(folder, pairs); });
  };
  RunScan(settings.scan_all ? LocalDisks() : OneFolder(ChosenFolder(settings)), settings, on_found, stop);
  if (stop.stop_requested()) return;
  const MergeResult merge = MergeAndSaveFolderList(list_path_, found, known);
  QMetaObject::invokeMethod(this, [=, this] { OnScanFinished(merge, known); });
}

void CSigsweepDlg::OnFolderFound(const QString& folder, int pairs) {
  auto* item = new QTableWidgetItem(folder);
  item->setToolTip(folder);
  const int row = folders_->rowCount();
  folders_->insertRow(row);
  folders_->setItem(row, 0, item);
  ShowFilesFound(files_found_ + pairs);
}

void CSigsweepDlg::OnScanFinished(MergeResult merge, const QStringList& known) {
  known_folders_ = known;
  ShowScanning(false);
  setWindowTitle(QString("%1 - Найдено %2 файлов в %3 директориях").arg(kTitle).arg(files_found_).arg(merge.folders));
  if (!merge.is_saved) events_.LogLine(platform::SaveFailure(list_path_));
  events_.LogLine("Сканирование завершено");
}

void CSigsweepDlg::ShowScanning(bool is_scanning) {
  for (QPushButton* button : {scan_button_, options_button_, clear_button_}) button->setEnabled(!is_scanning);
  scan_progress_->setVisible(is_scanning);
  folders_->setAlternatingRowColors(!is_scanning);
}

void CSigsweepDlg::ShowFilesFound(int files) {
  files_found_ = files;
  scan_progress_->SetCaption(QString("Cканирование... Найдено %1 файлов").arg(files));
}

}  // namespace qelora::sigsweep
