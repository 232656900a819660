#include "analysis/octavespec/main_dialog.h"

#include <QMessageBox>
#include <QMouseEvent>
#include <utility>

#include "analysis/bands/analyser/band_levels.h"
#include "analysis/bands/analyser/fraction_choice.h"
#include "analysis/common/readout_texts.h"
#include "analysis/common/side_column.h"
#include "analysis/octavespec/parameters_dialog.h"
#include "analysis/octavespec/plans.h"
#include "analysis/octavespec/result_file.h"
#include "dsp/statistics.h"
#include "frame/result_file.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::octavespec {
namespace {

using analysis::WindowKind;
using frame::SettingsSource;
using Hold = frame::CCustomQelThread::Hold;
using namespace std::chrono_literals;

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  if (port().QuanChan() < 0 && !IsHosted())
    QMessageBox::critical(nullptr, kProgram.title, "Error connect to acqserver");
  analysis::LayOutAnalyser(*this, chart_, side_);

  connect(side_->parameters, &QPushButton::clicked, this, [this] {
    // Of stopped curves only "Старт" begins new ones.
    if (EditParameters() && !side_->stop->isChecked()) RestartHolding();
  });
  connect(side_->start, &QPushButton::clicked, this, &MainDialog::Start);
  connect(side_->stop, &QPushButton::clicked, this, &MainDialog::Stop);
  connect(side_->save, &QPushButton::clicked, this, [this] {
    if (!shown_.HasSpectrum()) return ShowError(analysis::kNothingToSaveText);
    if (const std::optional<QString> path = frame::AskResultPath(this, {.prefix = kProgram.name})) Save(*path);
  });
  connect(chart_, &SpectrumChart::MouseUp, this, &MainDialog::RenewIntegralScale);
  connect(chart_, &SpectrumChart::MouseWheel, this, &MainDialog::RenewIntegralScale);
  connect(chart_, &SpectrumChart::Modify, this, &MainDialog::RenewIntegralScale);

  input_level_timer_.callOnTimeout([this] { side_->input_level->SetLevel(port().CurLevel(settings().channel)); });
  input_level_timer_.start(100ms);
  repeat_timer_.callOnTimeout(this, &MainDialog::AnswerHost);
  repeat_timer_.setInterval(500ms);
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::CollectSettings(Settings& settings) {
  chart_->InWindPtr(settings.graph);
  settings.spectrogram = windows_.IsOpen(WindowKind::kSpectrogram);
  settings.spectrogram_3d = windows_.IsOpen(WindowKind::kSpectrogram3D);
  settings.pass_through = windows_.IsOpen(WindowKind::kPassThrough);
  if (!spectrum_) return;  // The windows have not had the stored preferences.
  const analysis::WindowPreferences& chosen = windows_.preferences();
  settings.spectrogram_interval_s = static_cast<float>(chosen.interval_s);
  settings.spectrogram_3d_interval_s = static_cast<float>(chosen.interval_3d_s);
  settings.colour_view = chosen.colour_view;
  settings.frequency_section = chosen.frequency_section;
  settings.time_section = chosen.time_section;
  settings.pass_through_length = chosen.pass_through_length;
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  analysis::KeepFractionOfOpenSpectrogram(*this, windows_, previous);
  const SpectrumPlan plan = PlanSpectrum(settings(), channel());
  const bool is_new = !spectrum_ || plan != spectrum_->plan() || channel().Signal() != measured_;
  if (is_new && !RenewSpectrum(plan)) {
    SetEventsEnabled(false);
    ShowError("Error loading flt file");
    return CloseForUser();
  }
  spectrum_->averager().SetTime(settings().averaging_s);

  setWindowTitle(Title() + " - " + channel().Title() + analysis::CorrectionRemark(port().AFCH(settings().channel)));
  RenewLevels(previous, is_new);
  RenewChart(source);
  RenewChildWindows();
}

bool MainDialog::RenewSpectrum(const SpectrumPlan& plan) {
  std::optional bank = analysis::BandBank::Build(plan.fraction, plan.rate_hz, analysis::BandUse::kSpectrum);
  if (!bank) return false;
  spectrum_.emplace(plan, settings().averaging_s, std::move(*bank));
  measured_ = channel().Signal();
  bands_.Read({settings().channel}, spectrum_->bank(), std::bind_front(&MainDialog::OnStep, this));
  return true;
}

void MainDialog::RenewLevels(const Settings& previous, bool is_new_spectrum) {
  LevelPlan plan =
      PlanLevels(settings(), channel(), *spectrum_, analysis::ReadCorrectionFile(port().AFCH(settings().channel)));
  const bool is_new_plan = is_new_spectrum || plan != levels_.plan();
  const bool is_new_time = settings().averaging_s != previous.averaging_s;
  if (is_new_spectrum || is_new_time || plan.scale != levels_.plan().scale ||
      plan.shows_peaks != levels_.plan().shows_peaks) {
    rows_.Clear();
    windows_.ClearHistories();
  }

  if (is_new_spectrum) shown_ = {};
  if (is_new_plan) {
    levels_ = Levels(std::move(plan), levels_.collected());
    // A stopped analyser gets no other result that would fit the new scale.
    if (shown_.HasSpectrum()) shown_ = levels_.Make(shown_.powers);
  }

  if (is_new_spectrum || is_new_time) {
    RestartHolding();
  } else if (is_new_plan || settings().Holding() != previous.Holding()) {
    levels_.ReplanHolding(settings().Holding());
    TakeHeldCurves();
  }

  const std::optional norm =
      settings().norm_curve ? analysis::ReadNormFile(platform::ReadField(settings().norm_path)) : std::nullopt;
  norm_ = norm ? NormOfBands(*norm, Frequencies()) : std::vector<float>();
}

void MainDialog::RenewChart(SettingsSource source) {
  const SpectrumPlan& plan = spectrum_->plan();
  chart_->Formatxy(windowTitle());
  chart_->SetBands(spectrum_->bank().ChartCoordinates(), plan.rate_hz);
  chart_->SetLevels(channel(), settings().y_scale, plan.integration);
  chart_->SetReference(plan.unit.reference);
  chart_->SetTextYAxis(plan.unit.text);
  chart_->SetReadouts(settings().representation, settings().InDecibels(), LevelUnit());
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().graph);
  side_->SetIntegralLevels(settings().integral_levels, settings().weighting);
  RenewIntegralScale();
  ShowLevels();
}

void MainDialog::RenewIntegralScale() {
  if (settings().InDecibels()) {
    const chart::Interval shown = chart_->ShownY();  // Whatever scale the user has chosen in the chart's sheet.
    return side_->SetIntegralScale(shown.from, shown.to - shown.from);
  }
  const analysis::LevelAxis range = analysis::BandLevelAxis(channel(), analysis::YScale::kDecibel);
  side_->SetIntegralScale(range.bottom, range.top - range.bottom);
}

void MainDialog::RenewChildWindows() {
  windows_.SetPreferences({.colour_view = settings().colour_view != 0,
                           .frequency_section = settings().frequency_section != 0,
                           .time_section = settings().time_section != 0,
                           .interval_s = settings().spectrogram_interval_s,
                           .interval_3d_s = settings().spectrogram_3d_interval_s,
                           .pass_through_length = settings().pass_through_length});
  windows_.Describe({.title = Title(),
                     .channel_title = channel().Title(),
                     .comment = platform::ReadField(settings().comment),
                     .unit = LevelUnit(),
                     .decibels = settings().InDecibels(),
                     .rate_hz = spectrum_->plan().rate_hz,
                     .row_step_s = spectrum_->averager().PeriodSeconds(),
                     .band_centres_hz = {Frequencies().begin(), Frequencies().end()},
                     .bands_per_octave = BandsPerOctave(settings().fraction)});
  windows_.SetOpen(WindowKind::kPassThrough, settings().pass_through);
  windows_.SetOpen(WindowKind::kSpectrogram, settings().spectrogram);
  windows_.SetOpen(WindowKind::kSpectrogram3D, settings().spectrogram_3d);
}

bool MainDialog::EditParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() != Accepted) return false;
  RequestApply(dialog.settings(), shown);
  return !analysis::OnlyCommentDiffers(present, dialog.settings());
}

void MainDialog::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::RightButton) EditParameters();
}

QString MainDialog::Title() const {
  return analysis::FractionTitle(kProgram, settings().fraction);
}

QString MainDialog::LevelUnit() const {
  return octavespec::LevelUnit(settings(), spectrum_->plan().unit);
}

// The server and the unit host ----------------------------------------------------------------------------------------

void MainDialog::OnServerStartFile(int) {
  Start();
  Reconfigure();
}

void MainDialog::OnServerSetTime(float time_s) {
  const Hold hold(reader());
  spectrum_->averager().RestartPeriod();
  // The first average then ends where playback has jumped to.
  reader().SetTime(time_s - settings().averaging_s);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  using enum Command;
  const Command code{command.code};
  if (Settings wanted = CollectedSettings(); ChangeSettings(command, wanted)) RequestApply(wanted);
  if (Starts(code)) Start();
  if (code == kStop) Stop();
  if (code == kSave) Save(command.text);
  if (code >= kSendBandCount && code <= kSendFrequencies) host_request_ = code;
}

// Running -------------------------------------------------------------------------------------------------------------

void MainDialog::Start() {
  const Hold hold(reader());
  side_->stop->setChecked(false);
  repeat_timer_.stop();
  windows_.RestartTime();
  RestartHolding();
  bands_.SetProcessing(true);
}

void MainDialog::Stop() {
  const Hold hold(reader());  // No result is made after this.
  side_->stop->setChecked(true);
  bands_.SetProcessing(false);
  repeat_timer_.start();
}

void MainDialog::OnStep(const analysis::BandReader::Step& step) {
  spectrum_->averager().MoveTo(step.end_s, step.length_s);
  levels_.CountStep(analysis::kBandStepSeconds);
  if (!spectrum_->Add(step.blocks.front())) return;
  levels_.Collect(spectrum_->Powers());
  Result result = levels_.Make(spectrum_->Powers());
  if (windows_.Wants(analysis::Quantity::kLevel)) rows_.Post({result.levels, step.end_s});
  results_.Post(std::move(result));
}

void MainDialog::RestartHolding() {
  const Hold hold(reader());
  spectrum_->averager().RestartPeriod();
  levels_.RestartHolding(settings().Holding());
  TakeHeldCurves();
}

void MainDialog::TakeHeldCurves() {
  results_.Clear();
  shown_.held = levels_.Held();
  if (shown_.held.elapsed_s == 0) side_->elapsed->clear();
}

// Results -------------------------------------------------------------------------------------------------------------

void MainDialog::Show(const Result& result) {
  shown_ = result;
  ShowLevels();
  AnswerHost();
}

void MainDialog::ShowLevels() {
  chart_->Show(shown_, norm_);
  if (!shown_.HasSpectrum()) return;
  side_->ShowIntegralLevels(shown_);
  if (const std::optional peak = shown_.highest_band) {
    side_->ShowPeak(
        analysis::PeakFrequencyText(Frequencies()[*peak]),
        analysis::PeakLevelText(shown_.levels[*peak], settings().InDecibels(), spectrum_->plan().unit.text));
  } else {
    side_->ShowPeak("No Data", "No Data");
  }
  if (shown_.held.elapsed_s >= settings().interval_s) {
    side_->elapsed->setText(analysis::ElapsedText(shown_.held.elapsed_s));
  }
}

void MainDialog::ShowRow(const Row& row) {
  windows_.MoveTo(row.end_s);
  windows_.Feed(analysis::Quantity::kLevel, row.levels);
}

void MainDialog::AnswerHost() {
  if (const std::optional answer = Answer(host_request_, Frequencies(), shown_)) {
    unit().SendResults(answer->values, answer->kind);
  }
}

void MainDialog::Save(const QString& path) {
  if (!shown_.HasSpectrum()) return ShowError(analysis::kNothingToSaveText);
  if (!WriteResultTable(path, {settings(), channel(), LevelUnit(), Frequencies(), shown_, norm_})) ShowSaveError(path);
}

}  // namespace qelora::octavespec
