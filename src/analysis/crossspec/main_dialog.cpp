#include "analysis/crossspec/main_dialog.h"

#include <utility>

#include "analysis/common/cross_table.h"
#include "analysis/crossspec/parameters_dialog.h"
#include "frame/about_box.h"

namespace qelora::crossspec {
namespace {

using analysis::CrossPoint;
using frame::SettingsSource;

}  // namespace

MainDialog::MainDialog()
    : CrossDialog(kProgram, {.power = "%.3g", .phase = "%.2f", .coherence = "%.4f", .response = "%.3g"}) {
  windows_.AfterChoosingNoise([this] { FeedAgain(); });
  frame::AddAboutBox(*this, "О программе", kProgram.title + QString("\ncrossspec, версия 1.0"));
}

void MainDialog::Validate(Settings& wanted) const {
  crossspec::Validate(wanted, channels());
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  // While the server lists no channels all stays as it is; their return applies the settings again.
  if (!(Channel(0).rate_hz > 0)) return;

  const bool new_subject = worker_.Configure(settings(), channels());

  const analysis::SpectrumInfo info{
      .title = kProgram.title,
      .channel_title = PairTitle(),
      .comment = comment_,
      .unit = LinearUnit(),
      .rate_hz = RateHz(),
      .row_step_s = worker_.PeriodSeconds(),
      .lines = settings().block_length / 2,
  };
  title_.Set(info.title + " - " + info.channel_title);

  // A new rate shows the band that the filters keep flat; a range that the user has chosen is shown whole.
  const bool new_range = settings().decade != previous.decade;
  chart_->SetFrequencyAxis(info.lines, info.rate_hz / 2, new_range ? 1 : 2 * analysis::kUsableBand);
  chart_->SetLevelAxis(analysis::LevelAxis::Linear(Channel(0).max_level));
  chart_->SetUnit(info.unit);
  chart_->Formatxy(title_.text());
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().chart);
  if (new_subject) ForgetSpectrum();
  // The numbers become others by powers of ω.
  const bool has_stored_view = source == SettingsSource::kFile || source == SettingsSource::kPanel;
  if (settings().integration != previous.integration && !has_stored_view) chart_->ShowUsualLevels();

  windows_.Apply(settings(), info);
  if (new_subject) windows_.ClearHistories();
  FeedAgain();
}

void MainDialog::FeedAgain() {
  if (has_result_) windows_.Feed(spectrum_, analysis::Fed::kAgain);
}

void MainDialog::CollectSettings(Settings& settings) {
  chart_->InWindPtr(settings.chart);
  windows_.Collect(settings);
}

void MainDialog::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, comment_, shown, this);
  if (dialog.exec() != Accepted) return;
  comment_ = dialog.ChosenComment();
  RequestApply(dialog.ChosenSettings(), shown);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  using enum Command;
  const Command code{command.code};
  if (Settings wanted = CollectedSettings(); ChangeSettings(command, wanted)) RequestApply(wanted);
  if (code >= kSendLineCount && code <= kSendNothing) host_request_ = code;
  if (code == kSave) Save(command.text);
  if (code == kStop || code == kStart) SetProcessing(code == kStart);
}

void MainDialog::OnServerModify(int reason) {
  const frame::CCustomQelThread::Hold hold(reader());
  Reconfigure();
  // Only playback moves the clock. Going back for less would count up to a second of blocks twice.
  if (reason == dataport::ModifyReason::kRebuiltBySeek) worker_.SyncTime();
}

void MainDialog::OnServerFileMode(int) {
  const frame::CCustomQelThread::Hold hold(reader());
  worker_.RestartAverage();
  OnServerModify(dataport::ModifyReason::kRebuiltBySeek);
}

void MainDialog::OnServerStartFile(int) {
  SetRunning(true);
  OnServerFileMode(1);
}

void MainDialog::OnServerSetTime(float time_s) {
  worker_.JumpTo(time_s - settings().averaging_s);
}

void MainDialog::ForgetSpectrum() {
  has_result_ = false;
  spectrum_ = analysis::CrossSpectrum(settings().block_length / 2);
  frequencies_hz_ = analysis::LineFrequencies(settings().block_length, RateHz());
  ShowSpectrum(spectrum_.Curve(&CrossPoint::Modulus));
}

void MainDialog::SetProcessing(bool on) {
  worker_.SetProcessing(on);
  windows_.RestartTime();
}

void MainDialog::OnSpectrum(const Worker::Average& average) {
  spectrum_ = average.spectrum;
  const std::vector<float> modulus = spectrum_.Curve(&CrossPoint::Modulus);
  if (!std::exchange(has_result_, true)) chart_->FitFirst(modulus);
  ShowSpectrum(modulus);
  windows_.MoveTo(average.end_s);
  windows_.Feed(spectrum_);
  for (const auto& [kind, values] : Answer(host_request_, spectrum_, frequencies_hz_, windows_)) {
    unit().SendResults(values, kind);
  }
}

void MainDialog::WriteResultFile(const QString& path) {
  const std::vector<float> modulus = spectrum_.Curve(&CrossPoint::Modulus);
  const analysis::CrossTable table{
      .title = kProgram.title,
      .comment = comment_,
      .first_channel = Channel(0),
      .second_channel = Channel(1),
      .unit = LinearUnit(),
      .from_hz = 0,
      .to_hz = RateHz() / 2,
      .frequencies_hz = frequencies_hz_,
      .modulus = modulus,
      .spectrum = spectrum_,
      .auto_suffix = analysis::CrossUnitSuffix(settings().integration),
  };
  if (!analysis::WriteCrossTable(path, table)) ShowSaveError(path);
}

}  // namespace qelora::crossspec
