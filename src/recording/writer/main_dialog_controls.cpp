// The window's controls and the rules of their input.

#include <QGridLayout>
#include <QLabel>
#include <QStyle>
#include <QTime>
#include <algorithm>

#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "frame/message_box.h"
#include "frame/open_path.h"
#include "platform/keys/hot_keys.h"
#include "recording/common/icons.h"
#include "recording/writer/disk_space.h"
#include "recording/writer/icon_button.h"
#include "recording/writer/main_dialog.h"

namespace qelora::writer {
namespace {

using recording::Symbol;

constexpr int kLeastDurationS = 10;
constexpr int kMostSpinSeconds = 10'000'000;
constexpr int kMostLogLines = 1000;
constexpr QSize kFirstSize(520, 470);

}  // namespace

void CWriterDlg::MakeControls() {
  tray_record_.setText("Начать запись сигналов");
  tray_record_.setIcon(SymbolIcon(Symbol::kRecord));
  tray_stop_.setText("Остановить запись сигналов");
  tray_stop_.setIcon(SymbolIcon(Symbol::kStop));

  folder_ = frame::Named(new recording::FolderEdit, "folder", "Директория записи");
  open_ = IconButton("open", style()->standardIcon(QStyle::SP_DirOpenIcon), "Открыть директорию записи");
  next_ = frame::Named(new QPushButton(SymbolIcon(Symbol::kNext), "Следующая"), "next",
                       "Создать следующую директорию (Ctrl+F6)");
  list_ = frame::Named(new activex::TickList({{"-", 24}, {"#", 35}, {"Название", 150}}), "channels");
  duration_ = frame::Named(new SecondsEdit, "duration", "Длительность записи в секундах");
  duration_->SetSpinRange(kLeastDurationS, kMostSpinSeconds);
  preamble_ = frame::Named(new SecondsEdit, "preamble", "За сколько секунд до нажатия кнопки начинается запись");
  continuous_ = frame::Named(
      new QCheckBox("Непр."), "continuous",
      "Непрерывная запись.\nКогда на диске кончается место, самые старые записи удаляются, кроме одиночных");
  record_ = IconButton("record", tray_record_.icon(), tray_record_.text() + " (Ctrl+F1)");
  frame::EntryGuard::Hold(*record_);
  stop_ = IconButton("stop", tray_stop_.icon(), tray_stop_.text() + " (Ctrl+F2)");
  progress_ = frame::Named(new recording::CProgressCtrlEx, "progress", "Индикатор хода записи");
  progress_->AddTrayButton(&tray_record_);
  progress_->AddTrayButton(&tray_stop_);
  log_ = frame::Named(new QPlainTextEdit, "log", "Сообщения, которые не удалось записать в журнал");
  log_->setReadOnly(true);
  log_->setMaximumBlockCount(kMostLogLines);
  log_->hide();
  notes_ = new NotesBox(*folder_);
}

void CWriterDlg::LayOut() {
  auto* folder_row = new QHBoxLayout;
  folder_row->addWidget(new QLabel("Директория:"));
  folder_row->addWidget(folder_, 1);
  folder_row->addWidget(open_);
  folder_row->addWidget(next_);

  auto* deck = new QHBoxLayout;
  for (QPushButton* button : {record_, stop_}) {
    button->setIconSize({28, 28});
    deck->addWidget(button);
  }
  auto* side = new QVBoxLayout;
  side->addWidget(new QLabel("Длитель., с"));
  side->addWidget(duration_);
  side->addWidget(new QLabel("Преамбула, с"));
  side->addWidget(preamble_);
  side->addWidget(continuous_);
  side->addStretch();
  side->addLayout(deck);

  auto* middle = new QHBoxLayout;
  middle->addWidget(list_, 1);
  middle->addLayout(side);

  auto* rows = new QVBoxLayout(this);
  rows->addLayout(folder_row);
  rows->addLayout(middle, 2);
  rows->addWidget(progress_);
  rows->addWidget(log_, 1);
  rows->addWidget(notes_, 1);
  resize(kFirstSize);
  folder_->setFocus();
}

void CWriterDlg::ConnectControls() {
  connect(open_, &QPushButton::clicked, this, [this] { frame::OpenPath(this, folder_->Folder()); });
  connect(next_, &QPushButton::clicked, this, &CWriterDlg::NextFolder);
  connect(record_, &QPushButton::clicked, this, &CWriterDlg::StartRecordFiles);
  connect(&tray_record_, &QAction::triggered, this, &CWriterDlg::StartRecordFiles);
  connect(stop_, &QPushButton::clicked, this, &CWriterDlg::StopRecordFiles);
  connect(&tray_stop_, &QAction::triggered, this, &CWriterDlg::StopRecordFiles);
  connect(notes_, &NotesBox::Failed, this, &CWriterDlg::ShowFailure);
  connect(notes_, &NotesBox::TextEdited, this, [this] {
    if (recording_ && text_folder_.isEmpty()) text_folder_ = folder_->Folder();
  });
  connect(notes_, &NotesBox::NothingUnsaved, this, [this] { text_folder_.clear(); });

  connect(list_, &activex::TickList::TicksChanged, this, [this] {
    LimitPreamble();
    SendOrder();
  });
  connect(continuous_, &QCheckBox::toggled, this, [this](bool on) {
    // A series makes room for a record that did not fit.
    on && !duration_fits_ ? OnDurationChanged() : SendOrder();
  });
  connect(duration_, &SecondsEdit::Changed, this, &CWriterDlg::OnDurationChanged);
  connect(duration_, &SecondsEdit::FocusLost, this, [this] {
    if (duration_->Seconds() < kLeastDurationS) duration_->SetSeconds(kLeastDurationS);
  });
  connect(preamble_, &SecondsEdit::Changed, this, [this] {
    LimitPreamble();
    SendOrder();
  });
}

void CWriterDlg::ConnectRecorder() {
  connect(&recorder_, &Recorder::Started, this, &CWriterDlg::OnRecordStarted);
  connect(&recorder_, &Recorder::Idle, this, &CWriterDlg::OnRecorderIdle);
  connect(&recorder_, &Recorder::Failed, this, &CWriterDlg::ShowFailure);
  connect(&recorder_, &Recorder::Stopped, this, [this] { unit().SendResult(0, kRecordStopped); });
  connect(&recorder_, &Recorder::Progress, this, [this](int seconds, int percent) {
    progress_->SetCaption(QString::asprintf("Идет запись... %i с", seconds));
    progress_->SetPos(percent);
  });
  // On the recorder's thread, so that a loss is in the journal before it is in the files.
  connect(
      &recorder_, &Recorder::Warning, this,
      [this](const QString& text) { Journal(text, logviewctl::EventType::kWarning, frame::kFileEventId); },
      Qt::DirectConnection);
  connect(&recorder_, &Recorder::OldRecordDeleted, this, [this](const QString& folder) {
    Journal("Чтобы освободить диск, удалена запись " + folder, logviewctl::EventType::kInformation,
            logviewctl::kInformationEventId);
  });
}

void CWriterDlg::Journal(const QString& text, logviewctl::EventType type, std::uint32_t event_id) {
  if (ReportMessage(text, type, event_id)) return;
  QMetaObject::invokeMethod(this, [this, line = QTime::currentTime().toString("HH:mm:ss - ") + text] {
    log_->appendPlainText(line);
    log_->show();
  });
}

void CWriterDlg::RegisterHotKeys() {
  auto* keys = new platform::HotKeys(this);
  const auto add = [&](Qt::Key key, auto action) {
    keys->Add(Qt::CTRL | key, [this, action] {
      setWindowState(windowState() & ~Qt::WindowMinimized);
      raise();
      activateWindow();
      action();
    });
  };
  add(Qt::Key_F1, [this] {
    if (!frame::RefuseEntry()) StartRecordFiles();
  });
  add(Qt::Key_F2, [this] { stop_->click(); });
  add(Qt::Key_F3, [this] { notes_->StartVoiceNote(); });
  add(Qt::Key_F4, [this] { notes_->StopVoiceNote(); });
  add(Qt::Key_F5, [this] { notes_->SaveTextNote(folder_->Folder()); });
  add(Qt::Key_F6, [this] { NextFolder(); });
}

void CWriterDlg::UpdateButtons() {
  // Else the focus would move on into the comment box, and stamp it.
  if (recording_ && (record_->hasFocus() || duration_->hasFocus() || preamble_->hasFocus())) folder_->setFocus();
  if (!recording_ && stop_->hasFocus()) folder_->setFocus();
  record_->setEnabled(!recording_ && duration_fits_);
  stop_->setEnabled(recording_);
  tray_record_.setEnabled(!recording_);
  tray_stop_.setEnabled(recording_);
  duration_->setEnabled(!recording_);
  preamble_->setEnabled(!recording_);
  notes_->AllowVoice(duration_fits_);
}

void CWriterDlg::OnDurationChanged() {
  const double duration_s = duration_->Seconds();
  std::optional<DiskSpace> disk = MeasureDiskSpace(folder_->Folder());
  // A series keeps the disk full, and deletes old records to make room.
  if (disk && continuous_->isChecked()) disk->free_bytes = disk->total_bytes;
  const std::optional<int> shorter_s =
      disk ? FitDurationToDisk(*disk, RecordBytes(listed_, duration_s), duration_s) : std::nullopt;
  if (shorter_s) {
    const QSignalBlocker no_second_check(duration_);
    duration_->SetSeconds(*shorter_s);
  }
  duration_fits_ = !shorter_s;
  UpdateButtons();
  SendOrder();
}

void CWriterDlg::LimitPreamble() {
  // All rings have one length, so that of the fastest channel reaches back the least.
  const std::vector<Channel> chosen = ChosenChannels();
  if (chosen.empty()) return;
  const double rate_hz = std::ranges::max(chosen, {}, &Channel::rate_hz).rate_hz;
  const double half_ring_s = rate_hz > 0 ? 0.5 * port().BufferSize() / rate_hz : 0;
  const int limit_s = static_cast<int>(std::clamp<double>(half_ring_s, 0, kMostSpinSeconds));
  preamble_->SetSpinRange(0, limit_s);
  if (preamble_->Seconds() < 0) preamble_->SetSeconds(0);
  if (preamble_->Seconds() > std::max(half_ring_s, 0.0)) preamble_->SetSeconds(limit_s);
}

void CWriterDlg::ShowFailure(const QString& text) {
  ReportError(text, frame::kFileEventId);
  if (IsHosted() || IsClosing()) return;
  // It does not wait: the stop button and the keys stay in reach of whoever watches a running test.
  auto* box = frame::NewMessageBox(QMessageBox::Critical, this, text);
  box->setModal(false);
  box->show();
}

}  // namespace qelora::writer
