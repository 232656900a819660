#include <QApplication>
#include <algorithm>
#include <cmath>

#include "frame/entry_guard.h"
#include "frame/message_box.h"
#include "generators/common/main_window.h"
#include "generators/common/resume_question.h"
#include "platform/waiting.h"

namespace qelora::shaker {
namespace {

/// The server advances the inputs before the echo, so for a moment in each of its cycles the echo may lag.
constexpr std::chrono::milliseconds kEchoPatience{300};

bool KeepsUpWith(Port& port, ChannelId channel) {
  const auto is_ahead = [&] {
    const std::optional<double> channel_s = port.Time(channel);
    return port.Time(port.Echo()) >= channel_s;
  };
  return platform::PollUntil(is_ahead, kEchoPatience);
}

}  // namespace

void MainWindow::StartTest() {
  // One that is heard from the click on ends this start.
  const int stops = std::max(stops_before_input_, noted_stops_);
  if (frame::RefuseEntry()) return;
  // The button takes no focus, so what is just being typed, in any window, would count only after the start.
  if (QWidget* edited = QApplication::focusWidget()) edited->clearFocus();
  CatchUp();
  if (IsRunning()) return AddJournalEntry({program_.wording.already_running});
  PollChildProcesses();
  // The shaker's editor may still be open after a save.
  if (ReadShakerInUse().value_or(SHAKERINFO()) != shaker_) ReadShaker();
  RefreshSensors();
  const std::vector<JournalEntry> refusals = Refusals();
  for (const JournalEntry& refusal : refusals) AddJournalEntry(refusal);
  if (!refusals.empty()) return;

  generator_.Choose();
  for (const Editor& editor : editors_) editor.dialog->hide();
  ShowSigns();
  ShowTimes(0, 0);
  test_ = {};
  test_ = {Facts(), TestRows()};
  recorded_.reset();
  host_.HoldSettings(test_.rows);
  std::unique_ptr<ControlLaw> law = BeginTest({.port = *port(),
                                               .clock = platform::ClockThroughSleep(),
                                               .listener = Receiver(&MainWindow::OnLawEvent),
                                               .server_error = program_.server_error,
                                               .lost_link_clause = program_.clauses.lost_link});
  host_.Start(std::move(law), stops);
  is_stopping_ = false;
  AddJournalEntry({"Виброиспытания начаты"});
  journal_.log().AddLines(QStringList{ShakerLogLine(shaker_)} + SetupLines());
  ShowRunButtons(false);
  ReloadResultWindows();
}

std::vector<JournalEntry> MainWindow::Refusals() {
  for (const auto& [dialog, has_edits] : editors_) {
    if (!has_edits || !dialog->isVisible() || !has_edits()) continue;
    const QString text = "Изменения не применены! Нажмите \"Применить\" или \"Отменить\" и начните снова";
    frame::NewMessageBox(QMessageBox::Warning, dialog, text)->open();
    return {{dialog->windowTitle() + ": " + text, kRefusalColor}};
  }
  if (IsRecordOpen()) return {JournalEntry{"Воспроизводится запись! Закройте её и начните снова", kRefusalColor}};
  if (!generator_.IsPresent()) return {{"Отсутствует канал генератора!", kRefusalColor, program_.clauses.no_generator}};
  if (const QStringList missing = MissingControls(); !missing.isEmpty()) {
    return {{"Нет контрольного канала " + missing.join(", "), kRefusalColor, program_.clauses.no_control_channel}};
  }
  std::vector<JournalEntry> refusals;
  for (const Step& step : steps_) {
    if (!step.setup.is_ready()) refusals.push_back(step.setup.refusal);
  }
  if (!refusals.empty()) return refusals;
  // A record that has been played leaves the modules at the rates of devices.cfg.
  SetRates();
  OnIdle();  // The program's own check goes by them.
  if (const std::optional<JournalEntry> refusal = CheckTest()) return {*refusal};
  return CheckChannels();
}

std::vector<JournalEntry> MainWindow::CheckChannels() {
  const double input_hz = port()->Rate(port()->Echo());
  const double ratio = port()->OutputRate() / input_hz;
  const double wanted_ratio = program_.rate_ratio > 0 ? program_.rate_ratio : std::max(1.0, std::round(ratio));
  if (!std::isfinite(ratio) || ratio != wanted_ratio) return {OutputRateFailure()};

  const std::vector<CHANNELINFO> rows = TestRows();
  for (std::size_t index = 0; index < rows.size(); ++index) {
    const CHANNELINFO& row = rows[index];
    if (row.IsUsed() && index >= kMostChannelRows) {
      return {{QString("Слишком много каналов: в испытании участвуют только первые %1").arg(kMostChannelRows),
               kRefusalColor, program_.clauses.no_control_channel}};
    }
    if (row.IsSensor() && port()->Rate(row.id) != input_hz) return {InputRateFailure()};
  }

  const auto control = std::ranges::find(rows, Role::kControl, &CHANNELINFO::role);
  if (control == rows.end() || KeepsUpWith(*port(), control->id)) return {};
  std::vector<JournalEntry> refusals{{"Время по каналу генератора отстаёт от измерительных каналов", kRefusalColor,
                                      program_.clauses.lagging_generator}};
  if (program_.lag_is_server_error) refusals.push_back(program_.server_error.Entry(dataport::ReadCode::kNotWrittenYet));
  return refusals;
}

void MainWindow::StopTest() {
  host_.RequestStop();
  is_stopping_ = true;
  DismissQuestion();
  AddJournalEntry({"Нажата кнопка \"СТОП\""});
}

void MainWindow::NoteEmergencyStops() {
  for (const int stops = host_.Stops(); noted_stops_ < stops; ++noted_stops_) StopTest();
}

void MainWindow::CatchUp() {
  NoteEmergencyStops();
  deliveries_.Flush();
}

void MainWindow::OnLawEvent(const LawEvent& event) {
  NoteEmergencyStops();
  switch (event.kind) {
    case LawEvent::Kind::kNote:
      return AddJournalEntry(event.entry);
    case LawEvent::Kind::kAlarm:
      AddJournalEntry(event.entry);
      return AskResume();
    case LawEvent::Kind::kPaused:
      ShowRunButtons(true);
      return AddJournalEntry({program_.wording.pause_pressed});
    case LawEvent::Kind::kResumed:
      ShowRunButtons(false);
      AddJournalEntry({program_.wording.pause_released});
      return RestoreRates();
    case LawEvent::Kind::kEnded:
      return EndTest();
  }
}

void MainWindow::AskResume() {
  if (is_stopping_) return;
  question_ = new ResumeQuestion(this);
  connect(question_, &QMessageBox::finished, this, [this](int answer) {
    question_.clear();
    NoteEmergencyStops();
    if (is_stopping_) return;
    if (answer != QMessageBox::Yes) return StopTest();
    AddJournalEntry({"Виброиспытания возобновляются"});
    OnResumedAfterAlarm();
    RestoreRates();
    TellLaw<ControlLaw>(&ControlLaw::Resume);
  });
  question_->open();
}

/// A module that has been away is back at other rates, and so are all after a record that was played. The law reckons
/// with those of its start, at which another program may have kept the module from taking the usual ones.
void MainWindow::RestoreRates() {
  if (generator_.IsPresent()) SetRates(host_.port()->HeldRates());
}

void MainWindow::DismissQuestion() {
  if (!question_) return;
  question_->disconnect(this);
  std::exchange(question_, nullptr)->reject();
}

void MainWindow::EndTest() {
  host_.Remove();
  DismissQuestion();
  ShowRunButtons(false);
  AddJournalEntry({"Виброиспытания закончены"});
  OnTestEnded();
}

void MainWindow::ReloadResultWindows() {
  for (QObject* child : children()) {
    if (auto* window = dynamic_cast<ResultWindow*>(child)) window->Reload();
  }
}

JournalEntry MainWindow::OutputRateFailure(double rate_hz) const {
  return {"Ошибка! Невозможно установить частоту генератора " + RateText(rate_hz) + '!', program_.rate_failure_color,
          program_.clauses.output_rate};
}

JournalEntry MainWindow::InputRateFailure(double rate_hz) const {
  return {"Ошибка! Невозможно установить частоту канала " + RateText(rate_hz) + '!', program_.rate_failure_color,
          program_.clauses.input_rate};
}

}  // namespace qelora::shaker
