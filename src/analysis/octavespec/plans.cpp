#include "analysis/octavespec/plans.h"

#include "analysis/bands/analyser/band_levels.h"

namespace qelora::octavespec {

SpectrumPlan PlanSpectrum(const Settings& settings, const frame::ChannelInfo& channel) {
  return {.fraction = settings.fraction,
          .rate_hz = channel.rate_hz > 0 ? channel.rate_hz : analysis::kKernelRateHz,
          .integration = settings.integration,
          .unit = analysis::DeriveUnit(channel.unit, channel.reference, settings.integration),
          .averaging = settings.averaging};
}

LevelPlan PlanLevels(const Settings& settings, const frame::ChannelInfo& channel, const Spectrum& spectrum,
                     const analysis::Correction& correction) {
  const std::span<const double> frequencies_hz = spectrum.bank().Frequencies();
  return {.frequencies_hz = {frequencies_hz.begin(), frequencies_hz.end()},
          .correction = CorrectionOfBands(correction, frequencies_hz),
          .scale = {.y_scale = settings.y_scale, .reference = spectrum.plan().unit.reference},
          .shows_peaks = settings.representation == Representation::kPeak,
          .floor = analysis::BandLevelFloor(channel, settings.y_scale, settings.integration),
          .weighting = settings.weighting,
          .weights_curves =
              settings.integral_levels && settings.InDecibels() && settings.fraction <= analysis::BandFraction::kThird};
}

QString LevelUnit(const Settings& settings, const analysis::Unit& unit) {
  return settings.InDecibels() ? analysis::DecibelUnitText(unit, 0) : unit.text;
}

}  // namespace qelora::octavespec
