#include "analysis/histview/remote.h"

#include "frame/remote_fields.h"

namespace qelora::histview {
namespace {

using unit::UnitCommand;

constexpr int kScaleCommand = 0;

auto SwitchOf(std::uint8_t Settings::*field) {
  return [field](const UnitCommand& command, Settings& settings) { settings.*field = command.value != 0; };
}

void TakeInterval(const UnitCommand& command, Settings& settings) {
  const auto interval_s = static_cast<float>(command.value);
  if (interval_s >= settings.averaging_s && interval_s <= kLongestIntervalSeconds) settings.interval_s = interval_s;
}

void TakeAveraging(const UnitCommand& command, Settings& settings) {
  const int code = command.Integer();
  if (code >= 0 && code < std::ssize(kAveragingSeconds)) settings.averaging_s = kAveragingSeconds[code];
}

const frame::RemoteFields<Settings> kRemoteFields{
    {1, &Settings::step},
    {2, &Settings::channel_id},
    {3, &Settings::y_mode},
    {4, TakeInterval},
    {5, TakeAveraging},
    {6, SwitchOf(&Settings::normal_law)},
    {7, SwitchOf(&Settings::harmonic_law)},
    {8, SwitchOf(&Settings::chi_square_law)},
    {9, &Settings::degrees_of_freedom},
};

enum ResultKind { kAbscissae, kHistogram, kFirstLaw, kFigures = 5 };

}  // namespace

bool ChangeSettings(const UnitCommand& command, const frame::ChannelInfo& measured, Settings& settings) {
  if (command.code != kScaleCommand) return kRemoteFields.Write(command, settings);
  settings.by_voltage = command.value == 0;
  settings.step = settings.by_voltage ? 4 * measured.min_level : 2;
  return true;
}

std::vector<unit::UnitResult> HostResults(const Distribution& result) {
  const Axis& axis = result.axis;
  std::vector<float> abscissae(axis.columns);
  for (int i = 0; i < axis.columns; ++i) abscissae[i] = static_cast<float>(i * axis.nominal_width - axis.half_range);

  std::vector<unit::UnitResult> results;
  results.push_back({kAbscissae, std::move(abscissae)});
  results.push_back({kHistogram, result.histogram});
  std::vector<float> figures;
  for (const double figure : result.Figures()) figures.push_back(static_cast<float>(figure));
  for (const int law : {kNormal, kHarmonic, kChiSquare}) {
    if (!result.curves[law].empty()) results.push_back({kFirstLaw + law, result.curves[law]});
    figures.push_back(static_cast<float>(result.comparisons.deviations_per_cent[law]));
  }
  figures.push_back(static_cast<float>(result.comparisons.entropy));
  figures.push_back(static_cast<float>(result.comparisons.entropy_quality));
  results.push_back({kFigures, std::move(figures)});
  return results;
}

}  // namespace qelora::histview
