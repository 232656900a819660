#include "analysis/crossoctave/main_dialog.h"

#include <cmath>

#include "analysis/bands/analyser/band_levels.h"
#include "analysis/bands/analyser/fraction_choice.h"
#include "analysis/common/cross_table.h"
#include "analysis/common/readout_texts.h"
#include "analysis/crossoctave/parameters_dialog.h"
#include "analysis/crossoctave/texts.h"
#include "frame/about_box.h"
#include "platform/text.h"

namespace qelora::crossoctave {
namespace {

using analysis::Quantity;
using analysis::WindowKind;
using frame::SettingsSource;

/// Calls `visit(kind, flag)` for each window. The flags are stored in the order of the kinds.
void ForEachWindow(auto& flags, auto visit) {
  int kind = static_cast<int>(WindowKind::kRealGraph);
  for (auto* row : {&flags.graphs, &flags.spectrograms, &flags.spectrograms_3d}) {
    for (auto& flag : *row) visit(WindowKind{kind++}, flag);
  }
}

/// The full scale, the smallest step and the reference of levels that are roots of products of two channels.
frame::ChannelInfo PairRange(const frame::ChannelInfo& first, const frame::ChannelInfo& second) {
  return {.max_level = std::sqrt(first.max_level * second.max_level),
          .min_level = std::sqrt(first.min_level * second.min_level),
          .reference = std::sqrt(first.reference * second.reference)};
}

}  // namespace

CcrossoctaveDlg::CcrossoctaveDlg()
    : CrossDialog(kProgram, {.power = "%.4g", .phase = "%7.2f", .coherence = "%6.4f", .response = "%.4g"}) {
  chart_->SetLog(1);
  chart_->FormatX("Частота %7.2fГц");
  frame::AddAboutBox(*this, "About crossoctave", "crossoctave Version 1.0");
}

// Settings ------------------------------------------------------------------------------------------------------------

void CcrossoctaveDlg::Validate(Settings& wanted) const {
  crossoctave::Validate(wanted);
}

void CcrossoctaveDlg::OnApplyParameters(const Settings& previous, SettingsSource source) {
  analysis::KeepFractionOfOpenSpectrogram(*this, windows_, previous);
  // While the server lists no channels all stays as it is; their return applies the settings again.
  if (!(Channel(0).rate_hz > 0)) return;

  const bool new_subject = worker_.Configure(settings(), channels());
  if (new_subject) RenewBands();

  if (settings().integration != previous.integration) chart_->ShowUsualLevels();

  const analysis::SpectrumInfo info = Describe();
  setWindowTitle(info.title + " - " + info.channel_title);
  RenewChart(info, source);
  windows_.Describe(info);
  if (new_subject) windows_.ClearHistories();
  ForEachWindow(settings().open, [this](WindowKind kind, std::int32_t flag) { windows_.SetOpen(kind, flag != 0); });
  FeedWindows(analysis::Fed::kAgain);  // A stopped analyser has no other result for them.
}

void CcrossoctaveDlg::CollectSettings(Settings& settings) {
  chart_->InWindPtr(settings.chart);
  ForEachWindow(settings.open, [this](WindowKind kind, std::int32_t& flag) { flag = windows_.IsOpen(kind); });
}

void CcrossoctaveDlg::RenewBands() {
  frequencies_hz_ = BandFrequencies(settings().fraction, Channel(0).rate_hz, analysis::BandUse::kCrossSpectrum);
  chart_->SetBands({frequencies_hz_.begin(), frequencies_hz_.end()}, Channel(0).rate_hz);
  frequencies_hz_.pop_back();  // It only closes the axis.
  result_ = Result(frequencies_hz_.size());
  has_result_ = false;
  if (!worker_.HasFilters()) {
    ShowErrorLater("Не удалось прочитать файл фильтров из папки " + analysis::BandBank::FilterFolder());
  }
}

void CcrossoctaveDlg::RenewChart(const analysis::SpectrumInfo& info, SettingsSource source) {
  const frame::ChannelInfo range = PairRange(Channel(0), Channel(1));
  presentation_ = {.y_scale = settings().y_scale,
                   .reference = range.reference,
                   .floor = analysis::BandLevelFloor(range, settings().y_scale, settings().integration)};
  chart_->SetLevels(range, settings().y_scale, settings().integration);
  chart_->Formatxy(windowTitle());
  const char* format = settings().level_kind == LevelKind::kRms ? "Уровень(СКЗ) %6.2f" : "Уровень(пик) %6.2f";
  chart_->FormatY(analysis::LevelReadout(format, info.decibels, info.unit));
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().chart);
  ShowLevels();
}

void CcrossoctaveDlg::ShowLevels() {
  ShowSpectrum(result_.Curve(Quantity::kLevel, presentation_));
  if (has_result_) chart_->FitDerivedLevels();
}

analysis::SpectrumInfo CcrossoctaveDlg::Describe() const {
  return {.title = analysis::FractionTitle(kProgram, settings().fraction),
          .channel_title = PairTitle(),
          .comment = platform::ReadField(settings().comment),
          .unit = LevelUnit(settings(), Channel(0), Channel(1)),
          .decibels = settings().y_scale == analysis::YScale::kDecibel,
          .rate_hz = Channel(0).rate_hz,
          .row_step_s = worker_.PeriodSeconds(),
          .band_centres_hz = {frequencies_hz_.begin(), frequencies_hz_.end()},
          .bands_per_octave = BandsPerOctave(settings().fraction)};
}

void CcrossoctaveDlg::OpenParameters() {
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, this);
  if (dialog.exec() == Accepted) RequestApply(dialog.ChosenSettings(), shown);
}

// The server and the unit host ----------------------------------------------------------------------------------------

void CcrossoctaveDlg::OnServerStartFile(int) {
  const frame::CCustomQelThread::Hold hold(reader());
  SetRunning(true);
  Reconfigure();
}

void CcrossoctaveDlg::OnServerSetTime(float time_s) {
  // The first average then ends where playback has jumped to.
  worker_.JumpTo(time_s - settings().averaging_s);
}

void CcrossoctaveDlg::OnUnitEvent(const unit::UnitCommand& command) {
  using enum Command;
  const Command code{command.code};
  if (Settings wanted = CollectedSettings(); ChangeSettings(command, wanted)) RequestApply(wanted);
  if (code >= kSendBandCount && code <= kSendNothing) host_request_ = code;
  if (code == kSave) Save(command.text);
  if (code == kStop || code == kStart) SetRunning(code == kStart);
}

// Results -------------------------------------------------------------------------------------------------------------

void CcrossoctaveDlg::SetProcessing(bool on) {
  worker_.SetProcessing(on);
  windows_.RestartTime();
}

void CcrossoctaveDlg::OnResultReady(const Worker::Average& average) {
  result_ = Result(average.bands);
  has_result_ = true;
  ShowLevels();
  windows_.MoveTo(average.end_s);
  FeedWindows(analysis::Fed::kNew);
  const std::vector<float> answer = Answer(host_request_, frequencies_hz_, result_, presentation_);
  if (!answer.empty()) unit().SendResults(answer);
}

void CcrossoctaveDlg::FeedWindows(analysis::Fed fed) {
  for (const Quantity quantity : kQuantities) {
    if (windows_.Wants(quantity)) windows_.Feed(quantity, result_.Curve(quantity, presentation_), fed);
  }
}

void CcrossoctaveDlg::WriteResultFile(const QString& path) {
  const std::vector<float> levels = result_.Curve(Quantity::kLevel, presentation_);
  const analysis::CrossTable table{
      .title = ResultTitle(settings().fraction),
      .comment = platform::ReadField(settings().comment),
      .first_channel = Channel(0),
      .second_channel = Channel(1),
      .unit = LinearUnit(),
      .modulus_unit = LevelUnit(settings(), Channel(0), Channel(1)),
      .from_hz = frequencies_hz_.empty() ? 0 : frequencies_hz_.front(),
      .to_hz = analysis::kUsableBand * Channel(0).rate_hz,
      .frequencies_hz = frequencies_hz_,
      .modulus = levels,
      .spectrum = result_.spectrum(),
      .auto_suffix = analysis::CrossUnitSuffix(settings().integration),
  };
  if (!analysis::WriteCrossTable(path, table)) ShowSaveError(path);
}

}  // namespace qelora::crossoctave
