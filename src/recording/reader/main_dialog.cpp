// What the window does. Its controls are made and kept up to date in main_dialog_controls.cpp.

#include "recording/reader/main_dialog.h"

#include <QKeyEvent>
#include <QMessageBox>
#include <cmath>

#include "frame/config_file.h"
#include "platform/text.h"
#include "recording/common/folder_dialog.h"
#include "server/pathctl/pathctl.h"

namespace qelora::reader {
namespace {

bool IsAnyOutputTaken(const dataport::CDataportCtrl& port) {
  int channel = 0;
  while (port.IsFreeChanDac(channel) == 0) ++channel;
  return port.IsFreeChanDac(channel) > 0;
}

}  // namespace

CReaderDlg::CReaderDlg() : Instrument(kProgram) {
  NameControls();
  LayOut();
  ConnectControls();
  SetGraphShown(false);
  ShowState();
  // The modules stop for a record, and with them a running test.
  if (start_mode() != frame::StartMode::kNormal || !IsAnyOutputTaken(port())) return;
  const char* question =
      "Другая программа занимает выход ЦАП. Запись отключит его и заменит сигналы датчиков во всех программах.\n"
      "Открыть запись?";
  if (!frame::Confirm(this, windowTitle(), question)) RequestClose();
}

void CReaderDlg::OnApplyParameters(const ReaderSettings& /*previous*/, frame::SettingsSource source) {
  real_time_->setChecked(settings().real_time != 0);
  continuous_->setChecked(settings().continuous != 0);
  player_.SetRealTime(settings().real_time != 0);

  const QString folder = platform::ReadPathField(settings().folder);
  if (!IsInitialised() && folder.isEmpty()) {
    OpenFolder(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal));
  } else if (!IsInitialised() || (source == frame::SettingsSource::kPanel && !folder.isEmpty())) {
    OpenFolder(FolderOf(folder));
  }
}

void CReaderDlg::OnClosing() {
  player_.Close();
  notes_->SaveEditedNote();
  // A folder that does not fit leaves the last chosen one in the file.
  EditWithoutApply([this](ReaderSettings& s) { std::ignore = platform::WritePathField(s.folder, folder_->Folder()); });
}

void CReaderDlg::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) return Instrument::keyPressEvent(event);
  if (player_.state() != Player::State::kStopped) return;
  player_.StorePosition();
  ShowPosition(NearestPercent());
}

void CReaderDlg::closeEvent(QCloseEvent* event) {
  // After a signal, or the panel's request, nobody is there to be asked.
  if (event->spontaneous() && !notes_->MayLeaveNote()) return event->ignore();
  Instrument::closeEvent(event);
}

void CReaderDlg::ChooseFolder() {
  recording::FolderDialog dialog(this, folder_->Folder());
  if (dialog.exec() != QDialog::Accepted || !notes_->MayLeaveNote()) return;
  const QString folder = FolderOf(dialog.selectedFiles().value(0));
  bool fits = false;
  EditWithoutApply([&](ReaderSettings& s) { fits = platform::WritePathField(s.folder, folder); });
  fits ? OpenFolder(folder) : RefuseLongFolder(folder);
}

void CReaderDlg::OpenFolder(const QString& folder) {
  if (!player_.SetFolder(folder)) return RefuseLongFolder(folder);
  folder_->SetFolder(folder);
  notes_->ShowFolder(folder);
  ListChannels();  // First, so that the server does not find the empty pairs.
  player_.Open();
}

void CReaderDlg::RefuseLongFolder(const QString& folder) {
  ShowError("Слишком длинный путь: " + folder);
}

void CReaderDlg::ListChannels() {
  Record record = ListRecord(folder_->Folder());
  const int channel = settings().graph_channel < std::ssize(record) ? settings().graph_channel : 0;
  if (record == record_ && channel == channel_->currentIndex()) return;
  record_ = std::move(record);
  list_->Show(record_);
  channel_->clear();
  for (const RecordedChannel& listed : record_) channel_->addItem(listed.name);
  channel_->setCurrentIndex(channel);
  MeasureGraph();
}

void CReaderDlg::PlayOrPause() {
  ListChannels();
  if (record_.empty()) {
    QMessageBox::critical(this, "Ошибка воспроизведения", "Файлы сигналов не найдены!");
    return;
  }
  if (player_.state() == Player::State::kStopped) played_start_ = RecordStartTime(folder_->Folder());
  player_.PlayOrPause();
}

void CReaderDlg::PlayNextRecord() {
  if (!settings().continuous) return;
  std::int64_t start = played_start_;
  std::optional<QString> next = NextRecord(folder_->Folder(), start);
  while (next && ListRecord(*next).empty()) {
    start = std::max(start, RecordStartTime(*next));  // 0 when its headers went with the empty files.
    next = NextRecord(folder_->Folder(), start);
  }
  if (!next) return;
  if (!player_.SetFolder(*next)) return RefuseLongFolder(*next);
  folder_->SetFolder(*next);
  notes_->ShowFolder(*next);
  PlayOrPause();
}

void CReaderDlg::OnSliderMoved(int percent) {
  if (record_.size() > 1) {
    Seek(static_cast<int>(percent * DurationS(record_) / 100), percent);
  } else if (player_.state() == Player::State::kStopped) {
    ShowPosition(NearestPercent());
  }
}

void CReaderDlg::OnGraphClicked(int position_s) {
  Seek(position_s, static_cast<int>(std::lround(PercentAt(position_s))));
}

void CReaderDlg::ToggleGraph() {
  SetGraphShown(graph_->isHidden());
  panel().NotifyPanelWindow(this, frame::WindowState::kResized);
  ListChannels();
  MeasureGraph();
}

void CReaderDlg::MeasureGraph() {
  if (!graph_->isHidden()) graph_->Measure(record_.empty() ? RecordedChannel() : record_[channel_->currentIndex()]);
}

double CReaderDlg::PercentAt(double position_s) const {
  const double duration_s = DurationS(record_);
  return duration_s > 0 ? std::min(100 * position_s / duration_s, 100.0) : 0;
}

int CReaderDlg::NearestPercent() const {
  return static_cast<int>(std::lround(PercentAt(player_.PositionS())));
}

}  // namespace qelora::reader
