// The window's life, and the starts and stops of records.

#include "recording/writer/main_dialog.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMessageBox>
#include <algorithm>
#include <iterator>
#include <utility>

#include "frame/entry_guard.h"

namespace qelora::writer {
namespace {

constexpr std::chrono::milliseconds kServerWatchPeriod{100};
constexpr int kWholeProgress = 100;

}  // namespace

CWriterDlg::CWriterDlg(std::chrono::milliseconds settling_time) : CDialog_QEL(kProgram, sizeof(PanelHeader)) {
  MakeControls();
  LayOut();
  RebuildChannelList();
  if (IsClosing()) return;
  NextFolder();
  ConnectControls();
  ConnectRecorder();
  LoadSettingsFile();

  settling_.setSingleShot(true);
  settling_.setInterval(settling_time);
  connect(&settling_, &QTimer::timeout, this, &CWriterDlg::OnChannelsSettled);
  connect(&server_watch_, &QTimer::timeout, this, &CWriterDlg::WatchServer);
}

void CWriterDlg::OnServerModify(int reason) {
  if (reason == server::kSignalChanged) return;  // What is missing is written as NaN.
  settling_.start();
}

void CWriterDlg::closeEvent(QCloseEvent* event) {
  // After a signal, or the panel's request, nobody is there to be asked.
  if (event->spontaneous() && !notes_->MayLeaveText(NoteFolder())) return event->ignore();
  CDialog_QEL::closeEvent(event);
}

void CWriterDlg::OnClosing() {
  settling_.stop();
  server_watch_.stop();
  notes_->StopVoiceNote();
  if (notes_->HasUnsavedText()) notes_->SaveTextNote(NoteFolder());
  recorder_.Finish();
  // The recorder's last words still have to reach the journal and the host.
  QCoreApplication::sendPostedEvents(this, QEvent::MetaCall);
}

void CWriterDlg::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) return CDialog_QEL::keyPressEvent(event);
  if (!frame::RefuseEntry()) record_->click();
}

void CWriterDlg::StartUp() {
  server_watch_.start(kServerWatchPeriod);
  RegisterHotKeys();
  const bool autostart = QCoreApplication::arguments().mid(1).join(' ').contains("autostart");
  if (loaded_.start_recording || autostart) StartRecordFiles();
  if (loaded_.start_voice) notes_->StartVoiceNote();
}

void CWriterDlg::RebuildChannelList() {
  std::vector<Channel> channels = ReadChannels(port());
  if (channels.empty()) {
    if (port().QuanChan() == 0 && !IsHosted()) QMessageBox::warning(this, windowTitle(), "Каналы АЦП не выбраны");
    return RequestClose();
  }
  const std::vector<bool> ticks = CarryTicksOver(channels);
  listed_ = std::move(channels);
  const bool is_as_shown = !IsListBeingRebuilt() && std::ranges::all_of(listed_, [&](const Channel& channel) {
    return list_->Name(channel.index) == channel.name && list_->IsTicked(channel.index) == ticks[channel.index];
  });
  if (!is_as_shown) {
    list_->RemoveRows();
    for (const Channel& channel : listed_) list_->AddRow(channel.name, ticks[channel.index]);
  }
  LimitPreamble();
  SendOrder();
}

std::vector<bool> CWriterDlg::CarryTicksOver(const std::vector<Channel>& channels) {
  for (const Channel& channel : listed_) {
    const bool is_on = list_->IsTicked(channel.index);
    ticks_.push_back({channel.ref, is_on});
    // The program may end before the modules are back.
    const bool is_leaving = !is_on && !channel.is_stand_in && channels.front().is_stand_in;
    if (is_leaving && !loaded_.Ignores(channel)) loaded_.ignored_channels.push_back({channel.name, channel.ref.id});
    if (is_on) std::erase_if(loaded_.ignored_channels, [&](const auto& ignored) { return ignored.Means(channel); });
  }
  std::vector<bool> ticks;
  for (const Channel& channel : channels) {
    ticks.push_back(!channel.from_program && !loaded_.Ignores(channel));
  }
  const auto ref_of = [&](int place) { return channels[place].ref; };
  const std::vector<dataport::Departure> departures = port().Departures();
  std::erase_if(ticks_, [&](const Tick& tick) {
    const std::optional<int> index =
        dataport::Locate(tick.channel, static_cast<int>(channels.size()), ref_of, departures);
    if (index) ticks[*index] = tick.is_on;
    return index.has_value();
  });
  return ticks;
}

void CWriterDlg::OnChannelsSettled() {
  if (TakeUpChannels()) recorder_.Restart();
}

bool CWriterDlg::TakeUpChannels() {
  settling_.stop();
  RebuildChannelList();
  if (IsClosing()) return false;
  unit().SendResult(0, kChannelsChanged);
  return true;
}

void CWriterDlg::WatchServer() {
  unit().SendResults({}, kAlive);
  if (port().NumFileUsed(0) == dataport::UseCode::kServerLost && !IsClosing()) OnServerLost();
}

std::vector<Channel> CWriterDlg::ChosenChannels() const {
  std::vector<Channel> chosen;
  if (IsListBeingRebuilt()) return chosen;
  std::ranges::copy_if(listed_, std::back_inserter(chosen),
                       [this](const Channel& channel) { return list_->IsTicked(channel.index); });
  return chosen;
}

void CWriterDlg::SendOrder() {
  if (IsListBeingRebuilt()) return;
  std::vector<Channel> channels = ChosenChannels();
  // When none gives a signal, the record waits for those that come back.
  if (!std::ranges::all_of(channels, &Channel::is_away)) {
    std::erase_if(channels, [](const Channel& channel) { return channel.is_away && !channel.is_cut_off; });
  }
  recorder_.SetOrder({.channels = channels,
                      .duration_s = duration_->Seconds(),
                      .preamble_s = preamble_->Seconds(),
                      .continuous = continuous_->isChecked()});
}

void CWriterDlg::NextFolder() {
  folder_->SetFolder(NextRecordFolder());
  progress_->SetRange(kWholeProgress);
}

void CWriterDlg::StartRecordFiles() {
  const auto pressed = std::chrono::steady_clock::now();  // A busy disk may take seconds to give the folder.
  if (!(duration_->Seconds() > 0)) return ShowFailure(kZeroDurationText);
  // Else the record would soon be broken off for a change from before it.
  if (settling_.isActive() && !ReadChannels(port()).empty() && !TakeUpChannels()) return;
  for (const Channel& channel : ChosenChannels()) {
    // The line to another computer breaks and comes back without a new list.
    const std::optional<int> index = port().Locate(channel.ref);
    if (!index || !port().IsAway(*index)) continue;
    Journal(QString("Канал «%1» отключен и пока не записывается.").arg(channel.name), logviewctl::EventType::kWarning,
            frame::kFileEventId);
  }
  if (notes_->HasUnsavedText() && QFileInfo::exists(text_folder_)) notes_->SaveTextNote(text_folder_);
  text_folder_.clear();  // What is in the box now has its place, or is of the record to come.
  NextFolder();
  progress_->SetCaption("Подготовка...");
  recording_ = true;
  asked_for_record_ = true;
  UpdateButtons();
  recorder_.StartRecordFiles(folder_->Folder(), pressed);
}

void CWriterDlg::StopRecordFiles() {
  recorder_.StopRecordFiles(folder_->Folder());
}

void CWriterDlg::OnRecordStarted(const QString& folder) {
  folder_->SetFolder(folder);
  // When recording goes on by itself in a new folder, or the box was edited since the press, the user may be in the
  // middle of a sentence.
  const bool is_text_finished = std::exchange(asked_for_record_, false) && text_folder_.isEmpty();
  if (is_text_finished && notes_->HasUnsavedText()) notes_->SaveTextNote(folder);
  if (std::exchange(recorded_before_, true) && !notes_->HasUnsavedText()) notes_->ClearText();
  progress_->SetRange(kWholeProgress);
  recording_ = true;
  UpdateButtons();
}

void CWriterDlg::OnRecorderIdle(bool failed) {
  progress_->SetCaption(failed ? "Запись прервана!" : "Запись окончена.");
  progress_->SetRange(0);
  recording_ = false;
  duration_fits_ = true;
  UpdateButtons();
}

}  // namespace qelora::writer
