#include "analysis/narrowspec/main_dialog.h"

#include <QMouseEvent>
#include <limits>
#include <utility>

#include "analysis/common/readout_texts.h"
#include "analysis/common/side_column.h"
#include "analysis/narrowspec/file_reading.h"
#include "analysis/narrowspec/parameters_dialog.h"
#include "analysis/narrowspec/readouts.h"
#include "analysis/narrowspec/result_file.h"
#include "frame/result_file.h"
#include "platform/text.h"

namespace qelora::narrowspec {
namespace {

using analysis::Quantity;
using analysis::WindowKind;
using frame::SettingsSource;
using platform::ReadField;
using Hold = frame::CCustomQelThread::Hold;

constexpr std::chrono::milliseconds kInputLevelPeriod{100};

constexpr std::pair<WindowKind, std::int32_t Settings::*> kChildWindows[] = {
    {WindowKind::kSpectrogram, &Settings::spectrogram},
    {WindowKind::kSpectrogram3D, &Settings::spectrogram_3d},
    {WindowKind::kCepstrum, &Settings::cepstrum},
    {WindowKind::kPassThrough, &Settings::pass_through},
};

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  analysis::LayOutAnalyser(*this, chart_, side_);
  connect(side_->parameters, &QPushButton::clicked, this, &MainDialog::OpenParameters);
  connect(side_->start_stop, &QPushButton::clicked, this, [this] { running_ ? Stop() : Start(); });
  connect(side_->save, &QPushButton::clicked, this, &MainDialog::AskAndSave);
  connect(side_->read, &QPushButton::clicked, this, [this] { CFileReading(this).exec(); });
  connect(&input_level_timer_, &QTimer::timeout, this, &MainDialog::ShowInputLevel);
  input_level_timer_.start(kInputLevelPeriod);
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::CollectSettings(Settings& settings) {
  chart_->InWindPtr(settings.graph);
  for (const auto& [kind, is_open] : kChildWindows) settings.*is_open = windows_.IsOpen(kind);
  const analysis::WindowPreferences& preferences = windows_.preferences();
  settings.colour_view = preferences.colour_view;
  settings.frequency_section = preferences.frequency_section;
  settings.time_section = preferences.time_section;
  settings.pass_through_length = preferences.pass_through_length;
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  KeepBandOfOpenSpectrogram(previous);
  const bool has_other_powers = RenewWorker(previous);
  title_.Set(QString(kProgram.title) + " - " + channel().Title() +
             analysis::CorrectionRemark(port().AFCH(settings().channel)));
  RenewChart(previous, source);
  RenewChildWindows(previous);

  if (!running_) return;
  if (has_other_powers) {
    StartReader();
  } else {
    reader().Resume();
  }
}

void MainDialog::KeepBandOfOpenSpectrogram(const Settings& previous) {
  if (!windows_.HasOpenSpectrogram()) return;
  EditWithoutApply([&](Settings& settings) {
    if (RestoreBand(settings, previous)) ShowErrorLater("Нельзя менять полосу анализа при включенной спектрограмме");
  });
}

bool MainDialog::RenewWorker(const Settings& previous) {
  const frame::BlockShape blocks = reader().Prepare(PlanReading(settings(), channel()));
  const analysis::Correction correction = analysis::ReadCorrectionFile(port().AFCH(settings().channel));
  Measurement wanted = PlanMeasurement(settings(), channel(), blocks, correction);
  // Saving a sensitivity may change its last digit.
  if (worker_ && wanted.signal == measurement().signal) wanted.min_level = measurement().min_level;

  const bool is_new = !worker_ || wanted != measurement();
  bool has_other_powers = false;
  if (is_new) {
    if (worker_ && wanted.signal != measurement().signal) windows_.ClearHistories();
    auto next = std::make_unique<Worker>(std::move(wanted), PlanHolding(settings()));
    has_other_powers = !worker_ || !next->Continue(*worker_);
    // A stopped analyser gets no other spectrum that would fit the new scale.
    if (has_other_powers) shown_.power.clear();
    worker_ = std::move(next);
    rows_.Clear();
    shown_.levels = worker_->ToLevels(shown_.power);
    shown_.levels.resize(measurement().spectrum.Lines(), std::numeric_limits<float>::quiet_NaN());
    ShowPeak();
  }
  if (is_new || PlanHolding(settings()) != PlanHolding(previous)) {
    worker_->ReplanHolding(PlanHolding(settings()));
    snapshots_.Clear();
    shown_.held = worker_->HeldCurves();
    if (shown_.held.elapsed_s == 0) side_->elapsed->clear();
  }
  return has_other_powers;
}

void MainDialog::RenewChart(const Settings& previous, SettingsSource source) {
  chart_->Formatxy(title_.text());
  chart_->Describe(measurement(), channel());
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().graph);
  chart_->Show(shown_);

  const QString norm_path = ReadField(settings().norm_path);
  if (settings().norm_curve != previous.norm_curve || norm_path != ReadField(previous.norm_path)) {
    norm_ = settings().norm_curve ? analysis::ReadNormFile(norm_path) : std::nullopt;
  }
  chart_->ShowNorm(NormLevels());
}

void MainDialog::RenewChildWindows(const Settings& previous) {
  analysis::WindowPreferences preferences = windows_.preferences();
  preferences.colour_view = settings().colour_view;
  preferences.frequency_section = settings().frequency_section;
  preferences.time_section = settings().time_section;
  preferences.pass_through_length = settings().pass_through_length;
  windows_.SetPreferences(preferences);

  const SpectrumPlan& plan = measurement().spectrum;
  windows_.Describe({.title = kProgram.title,
                     .channel_title = channel().Title(),
                     .comment = ReadField(settings().comment),
                     .unit = LevelUnit(measurement()),
                     .decibels = measurement().InDecibels(),
                     .decibel_unit = DecibelUnit(measurement()),
                     .rate_hz = plan.rate_hz,
                     .row_step_s = worker_->RowStepSeconds(),
                     .lines = plan.Lines(),
                     .noise_bandwidth = worker_->NoiseBandwidthHz() / plan.LineStepHz()});
  if (settings().averaging_s != previous.averaging_s) windows_.ClearHistories();
  for (const auto& [kind, is_open] : kChildWindows) windows_.SetOpen(kind, settings().*is_open);
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() != Accepted) return;
  RequestApply(dialog.settings(), shown);
  // Of stopped curves only "Старт" begins new ones.
  if (running_ && !analysis::OnlyCommentDiffers(present, dialog.settings())) RestartHolding();
}

void MainDialog::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::RightButton) OpenParameters();
}

// The server and the unit host ----------------------------------------------------------------------------------------

void MainDialog::OnServerModify(int reason) {
  const Hold hold(reader());
  Reconfigure();
  // Only playback moves the clock. Going back for less would count up to a second of blocks twice.
  if (reason == dataport::ModifyReason::kRebuiltBySeek) reader().SyncTime();
}

void MainDialog::OnServerFileMode(int) {
  OnServerModify(dataport::ModifyReason::kRebuiltBySeek);
}

void MainDialog::OnServerStartFile(int) {
  const Hold hold(reader());
  Reconfigure();
  Start();
}

void MainDialog::OnServerSetTime(float time_s) {
  // One averaging time earlier, so that the first spectrum is that of the place which playback has jumped to.
  const Hold hold(reader());
  worker_->RestartAverage();
  reader().SetTime(time_s - settings().averaging_s);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (const std::optional<AfterChange> after = ChangeSettings(command, wanted)) {
    RequestApply(wanted);
    if (after == AfterChange::kStart || (after == AfterChange::kRestartIfRunning && running_)) Start();
    return;
  }

  switch (const Command code{command.code}) {
    case Command::kSendLength:
    case Command::kSendFrequencies:
    case Command::kSendSpectrum:
    case Command::kSendCurves:
    case Command::kSendNothing:
      host_request_ = code;
      return;
    case Command::kShowNorm:
      return TakeNormFromHost(command.array);
    case Command::kCursor:
      return chart_->SetPx(command.Integer());
    case Command::kViewBottom:
      return chart_->SetMathly(command.value);
    case Command::kViewHeight:
      if (command.value > 0) chart_->SetMathdy(command.value);
      return;
    case Command::kSave:
      return Save(command.text);
    case Command::kStop:
      return Stop();
    case Command::kStart:
      return Start();
    default:
      return;
  }
}

void MainDialog::TakeNormFromHost(std::span<const float> levels) {
  if (levels.empty()) return;
  EditWithoutApply([](Settings& settings) { settings.norm_curve = true; });
  norm_ = NormFromLevels(levels, measurement().spectrum);
  chart_->ShowNorm(NormLevels());
}

// Running -------------------------------------------------------------------------------------------------------------

void MainDialog::Start() {
  const Hold hold(reader());
  running_ = true;
  side_->start_stop->setText("Стоп");
  snapshots_.Clear();
  RestartHolding();
  StartReader();
}

void MainDialog::Stop() {
  running_ = false;
  side_->start_stop->setText("Старт");
  reader().Pause();
}

void MainDialog::StartReader() {
  windows_.RestartTime();
  reader().Start([this](const frame::Block& block) {
    if (block.result == 0) worker_->MoveTo(block.end_s);
    const Wanted wanted{.rows = windows_.Wants(Quantity::kLevel), .cepstrum = windows_.Wants(Quantity::kCepstrum)};
    Results results = worker_->Process(block.samples.front(), wanted);
    title_.Expect(analysis::SecondsToWholeBlock(block));
    if (results.row) rows_.Post({std::move(*results.row), block.end_s});
    if (results.snapshot) snapshots_.Post(std::move(*results.snapshot));
  });
}

void MainDialog::RestartHolding() {
  const Hold hold(reader());
  worker_->RestartAverage();
  worker_->RestartHolding(PlanHolding(settings()));
  side_->elapsed->clear();
}

// Results -------------------------------------------------------------------------------------------------------------

void MainDialog::Show(const Snapshot& snapshot) {
  shown_ = snapshot;
  chart_->Show(snapshot);
  ShowPeak();
  if (PlanHolding(settings()).Any()) {
    side_->elapsed->setText(analysis::ElapsedText(snapshot.held.elapsed_s));
  }

  if (!snapshot.cepstrum.empty()) windows_.Feed(Quantity::kCepstrum, snapshot.cepstrum);
  for (const auto& [kind, values] : Answer(host_request_, measurement().spectrum, snapshot)) {
    unit().SendResults(values, kind);
  }
}

void MainDialog::ShowPeak() {
  const PeakTexts peak = shown_.power.empty() ? PeakTexts() : DescribePeak(measurement(), shown_.levels);
  side_->ShowPeak(peak.frequency, peak.level);
}

void MainDialog::ShowRow(const Row& row) {
  windows_.MoveTo(row.end_s);
  windows_.Feed(Quantity::kLevel, row.levels);
}

void MainDialog::ShowInputLevel() {
  side_->input_level->SetLevel(port().CurLevel(settings().channel));
}

std::vector<float> MainDialog::NormLevels() const {
  return norm_ ? analysis::SampleCurve(*norm_, measurement().spectrum.LineFrequencies()) : std::vector<float>();
}

void MainDialog::AskAndSave() {
  if (shown_.power.empty()) return ShowError(analysis::kNothingToSaveText);
  if (const std::optional<QString> path = frame::AskResultPath(this, {.prefix = kProgram.name})) Save(*path);
}

void MainDialog::Save(const QString& path) {
  if (shown_.power.empty()) return ShowError(analysis::kNothingToSaveText);
  const bool written = WriteResultTable(path, {.channel = channel().Title(),
                                               .comment = ReadField(settings().comment),
                                               .measurement = measurement(),
                                               .noise_bandwidth_hz = worker_->NoiseBandwidthHz(),
                                               .graph = chart_->DtuHeader(),
                                               .snapshot = shown_,
                                               .norm = NormLevels()});
  if (!written) ShowSaveError(path);
}

}  // namespace qelora::narrowspec
