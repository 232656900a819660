#include "analysis/modalscope/main_dialog.h"

#include <QBoxLayout>
#include <algorithm>
#include <cmath>

#include "analysis/modalscope/remote.h"
#include "analysis/modalscope/settings_dialog.h"
#include "platform/text.h"

namespace qelora::modalscope {
namespace {

using frame::SettingsSource;

/// From one running block to the next.
constexpr double kStepSeconds = 0.1;
constexpr std::chrono::milliseconds kLevelPeriod{100};

const char* WordFor(DetectState state) {
  switch (state) {
    case DetectState::kLearning:
      return " : обработка шумов";
    case DetectState::kTriggered:
      return " : обработка данных удара";
    case DetectState::kCaptured:
      return " : сигнал удара";
    case DetectState::kArmed:
      break;
  }
  return "";
}

}  // namespace

MainDialog::MainDialog()
    : Instrument(kProgram),
      scope_(new Scope([this] { OpenParameters(); })),
      parameters_(new ParameterList([this] {
        if (!shock_source_) return ShowError(frame::kNoResultToSaveText);
        AskAndSave(DialogFor("ResModal_"),
                   ResultsTableText(*shock_source_, parameters_->Dump() + parameters_->Table()));
      })),
      journal_(new JournalList([this] {
        if (!shock_source_) return ShowError(frame::kNoResultToSaveText);
        AskAndSave(DialogFor("Journal_", "Записать журнал данных в файл"),
                   JournalText(*shock_source_, journal_->Dump()));
      })) {
  LayOut();
  ConnectControls();
  auto_start_timer_.setSingleShot(true);
  connect(&auto_start_timer_, &QTimer::timeout, this, &MainDialog::RestartDetection);
  connect(&level_timer_, &QTimer::timeout, this, [this] {
    for (const Side side : kSides) side_->levels[side]->SetLevel(port().CurLevel(settings().channels[side]));
  });
  level_timer_.start(kLevelPeriod);
}

void MainDialog::LayOut() {
  constexpr QSize kFirstSize{1100, 560};
  constexpr QSize kSmallestSize{200, 160};
  auto* lists = new QVBoxLayout;
  lists->addWidget(frame::Named(parameters_, "figures"), 1);
  lists->addWidget(frame::Named(journal_, "journal"), 1);
  journal_->setFixedWidth(parameters_->width());
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(2);
  row->addWidget(scope_, 1);
  row->addLayout(lists);
  row->addWidget(side_);
  journal_->hide();
  setMinimumSize(kSmallestSize);
  resize(kFirstSize);
}

void MainDialog::ConnectControls() {
  connect(side_->parameters, &QPushButton::clicked, this, &MainDialog::OpenParameters);
  connect(side_->apply, &QPushButton::clicked, this, &MainDialog::ApplyInterval);
  connect(side_->auto_scale, &QPushButton::clicked, scope_, &Scope::AutoScale);
  connect(side_->start, &QPushButton::clicked, this, &MainDialog::RestartDetection);
  connect(side_->stop, &QPushButton::clicked, this, &MainDialog::ShowCapture);
  connect(side_->spectrum, &QPushButton::clicked, this, &MainDialog::ShowAnalysisWindow);
  connect(side_->save, &QPushButton::clicked, this, [this] {
    if (!has_signals_) return ShowError(frame::kNoResultToSaveText);
    AskAndSave(DialogFor("modalscope_"), WaveformText(source_, shown_));
  });
  connect(side_->auto_start, &QCheckBox::clicked, this, &MainDialog::ToggleAutoStart);
  connect(side_->journal, &QCheckBox::toggled, this, &MainDialog::ToggleJournal);
  connect(side_->exit, &QPushButton::clicked, this, &MainDialog::CloseForUser);
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::CollectSettings(Settings& settings) {
  scope_->CollectView(settings);
  settings.auto_delay_s = static_cast<float>(side_->auto_delay->value());
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  const Settings& s = settings();
  if (source != SettingsSource::kServer || s.interval_s != previous.interval_s) side_->interval->Show(s.interval_s);
  if (source != SettingsSource::kServer) side_->auto_delay->Show(s.auto_delay_s);
  side_->auto_start->setChecked(s.auto_start);
  if (!s.auto_start) auto_start_timer_.stop();

  // A capture that is held stays as it was taken; the next start takes the new settings.
  if (frozen_) {
    if (s.q_window_percent != previous.q_window_percent) ShowCapture();
  } else if (!worker_ || !PlanDetection(s, channels()).Continues(worker_->detection())) {
    RestartDetection();
  } else {
    DescribeSource();
  }
  if (source != SettingsSource::kProgram && source != SettingsSource::kServer) {
    scope_->RestoreView(s);
    for (const Side side : kSides) {
      const float full_scale = channels()[s.channels[side]].max_level;
      // Earlier versions stored the first levels themselves.
      const bool has_first_levels = s.y_bottoms[side] == -full_scale && s.y_heights[side] == 2 * full_scale;
      const bool is_unchosen = !(s.y_heights[side] > 0) && !scope_->IsFitting(side);
      if (is_unchosen || has_first_levels) scope_->FitNext(side, full_scale);
    }
  }
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  SettingsDialog dialog(present, shown, side_->journal->isChecked(), this);
  if (dialog.exec() == Accepted) RequestApply(dialog.settings(), shown);
}

void MainDialog::ApplyInterval() {
  Edit([this](Settings& s) { s.interval_s = side_->interval->value(); });
  RestartDetection();
  scope_->ShowWhole();
}

void MainDialog::ToggleAutoStart(bool on) {
  Edit([on](Settings& s) { s.auto_start = on; });
  if (frozen_) StartCountdown();
}

void MainDialog::ToggleJournal(bool on) {
  if (on) journal_->Begin(settings().journal_flags);
  journal_->setVisible(on);
}

// The server and the unit host ----------------------------------------------------------------------------------------

void MainDialog::OnServerFileMode(int) {
  Reconfigure();
  if (!frozen_) RestartDetection();
}

void MainDialog::OnServerStartFile(int) {
  Reconfigure();
  RestartDetection();
}

void MainDialog::OnServerSetTime(float time_s) {
  const frame::ReaderSet::Hold hold = HoldReaders();
  ReadRunningBlocks(time_s);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (ChangeSettings(command, wanted)) return RequestApply(wanted);
  if (command.code == kWriteWaveform) {
    if (!has_signals_) return ShowError(frame::kNoResultToSaveText);
    return Save(command.text, WaveformText(source_, shown_));
  }
  if (command.code == kStop) return ShowCapture();
  if (command.code == kStart) return RestartDetection();
}

void MainDialog::OnClosing() {
  auto_start_timer_.stop();
  if (spectrum_window_) spectrum_window_->Close();
}

// Detecting -----------------------------------------------------------------------------------------------------------

void MainDialog::RestartDetection() {
  const Settings& s = settings();
  for (const Side side : kSides) {
    if (HasNewScale(side)) scope_->FitNext(side, channels()[s.channels[side]].max_level);
  }
  const Detection detection = PlanDetection(s, channels());
  reader().Prepare({.channels = {s.channels[kReference], s.channels[kMeasured]},
                    .step_s = kStepSeconds,
                    .length = detection.sizes.block,
                    .decade = s.decade});
  snapshots_.Clear();
  auto_start_timer_.stop();
  frozen_ = false;
  if (!worker_ || sizes() != detection.sizes || worker_->detection().channels != detection.channels) {
    const std::vector<float> silence(detection.sizes.capture);
    shown_ = {detection.sizes.rate_hz, {silence, silence}};
    has_signals_ = false;
  }
  worker_.emplace(detection);
  resume_s_ = 0;

  state_ = DetectState::kLearning;
  scope_->SetSizes(sizes());
  scope_->MarkWindow({});
  scope_->Show(shown_, state_);
  DescribeSource();

  const frame::ReaderSet::Hold hold = HoldReaders();
  reader().Start([this](const frame::Block& block) { ProcessBlock(block); });
  // The noise must not be learnt from what came before: a shock, or the walk from the keyboard to the specimen.
  reader().SetTime(port().CurrentTime(s.channels[kReference]) + sizes().block / sizes().rate_hz);
}

void MainDialog::DescribeSource() {
  source_.comment = platform::ReadField(settings().comment);
  source_.interval_s = settings().interval_s;
  for (const Side side : kSides) {
    const int channel = settings().channels[side];
    source_.channels[side] = channels()[channel];
    scope_->Label(side, channels()[channel], -channels()[channel].middle, settings().y_unit_mode);
  }
  ShowState(state_);
}

void MainDialog::ProcessBlock(const frame::Block& block) {
  const double rate_hz = sizes().rate_hz;
  const bool wanted_capture = worker_->WantedCapture().has_value();
  if (!wanted_capture) {
    if (!block.continues) worker_->Restart();
    resume_s_ = block.end_s + block.shape.step_s;
  }
  const std::int64_t end = block.end / std::llround(worker_->detection().full_rates_hz[kReference] / rate_hz);
  std::optional<Snapshot> snapshot = worker_->Process(block.samples, end);

  // The reader itself fetches the capture, so that it is resampled like the running blocks.
  if (const std::optional<std::int64_t> capture_end = worker_->WantedCapture()) {
    reader().SetBlockSize(sizes().capture);
    reader().SetTime(*capture_end / rate_hz);
  } else if (wanted_capture && snapshot) {
    reader().Pause();
  } else if (wanted_capture) {
    ReadRunningBlocks(resume_s_);
  }
  if (snapshot) snapshots_.Post(std::move(*snapshot));
}

void MainDialog::ReadRunningBlocks(double end_s) {
  worker_->Restart();
  reader().SetBlockSize(sizes().block);
  reader().SetTime(end_s);
}

// Results -------------------------------------------------------------------------------------------------------------

void MainDialog::Show(const Snapshot& snapshot) {
  shown_ = snapshot.curves;
  has_signals_ = true;
  scope_->Show(shown_, snapshot.state);
  if (snapshot.state != state_) ShowState(snapshot.state);
  if (snapshot.shock) {
    ShowShock(*snapshot.shock);
  } else if (snapshot.state == DetectState::kCaptured) {
    ShowCapture();
  }
  SendCurves();
}

void MainDialog::ShowState(DetectState state) {
  state_ = state;
  const auto& [reference, measured] = source_.channels;
  const char* word =
      sizes().is_in_reach ? WordFor(state) : " : частота дискретизации слишком низка для канала измерений";
  setWindowTitle(QString("%1 - %2 (%3)%4").arg(kProgram.title, measured.Title(), reference.Title(), word));
}

void MainDialog::ShowShock(const Shock& shock) {
  shock_source_ = source_;
  for (const Side side : kSides) pulse_noise_[side] = shock.pulses[side].noise;
  ShowCapture();
  const Figures figures =
      FiguresOf(shock, sizes(), {source_.channels[kReference].unit, source_.channels[kMeasured].unit});
  parameters_->Show(figures);
  if (side_->journal->isChecked()) journal_->Append(figures);
  unit().SendResults(ResultsForHost(figures), kFigures);
}

void MainDialog::ShowCapture() {
  reader().Pause();
  snapshots_.Clear();
  frozen_ = true;
  StartCountdown();
  if (spectrum_window_ && spectrum_window_->IsOpen()) {
    Analyse();
  } else {
    scope_->MarkWindow({});
  }
}

void MainDialog::StartCountdown() {
  if (settings().auto_start) auto_start_timer_.start(static_cast<int>(CollectedSettings().auto_delay_s * 1000));
}

void MainDialog::ShowAnalysisWindow() {
  if (!spectrum_window_) spectrum_window_ = std::make_unique<SpectrumWindow>(*this);
  spectrum_window_->Open();
  Analyse();
}

void MainDialog::Analyse() {
  if (frozen_) scope_->MarkWindow(WindowStart(sizes().capture, settings().q_window_percent));
  spectrum_window_->Analyse(source_, {shown_, pulse_noise_, settings().q_window_percent});
}

void MainDialog::SendCurves() {
  if (!IsHosted()) return;
  unit().SendResults(scope_->shown(kReference), kReferenceCurve);
  unit().SendResults(scope_->shown(kMeasured), kMeasuredCurve);
  std::vector<float> times(sizes().capture);
  for (std::size_t i = 0; i < times.size(); ++i)
    times[i] = static_cast<float>((i - times.size() / 2.0) / sizes().rate_hz);
  unit().SendResults(times, kTimeAxis);
}

void MainDialog::AskAndSave(const frame::ResultDialog& dialog, const QString& text) {
  if (const std::optional<QString> path = frame::AskResultPath(this, dialog)) Save(*path, text);
}

void MainDialog::Save(const QString& path, const QString& text) {
  if (!WriteResultFile(path, text)) ShowSaveError(path);
}

}  // namespace qelora::modalscope
