#include "analysis/narrowspec/measurement.h"

namespace qelora::narrowspec {
namespace {

// The least powers that are shown in decibels, as shares of the channel's smallest step.
constexpr float kLowestSpectrumValue = 1e-17f;
constexpr float kAverageFloor = 1e-20f;

analysis::LevelScale ScaleWithFloor(const Measurement& measurement, float floor_share) {
  return {.y_scale = measurement.y_scale,
          .reference = measurement.unit.reference,
          .power_floor = measurement.min_level * floor_share,
          .shows_power = measurement.spectrum.representation == Representation::kPowerDensity};
}

}  // namespace

analysis::LevelScale Measurement::SpectrumScale() const {
  return ScaleWithFloor(*this, kLowestSpectrumValue);
}

analysis::LevelScale Measurement::AverageScale() const {
  return ScaleWithFloor(*this, kAverageFloor);
}

frame::ReadPlan PlanReading(const Settings& settings, const frame::ChannelInfo& channel) {
  return {.channels = {settings.channel},
          .step_s = StepSeconds(settings.length, analysis::DecadeRate(channel.rate_hz, settings.decade)),
          .length = settings.length,
          .decade = settings.decade,
          .start = frame::StartRule::kPastSecond};
}

Measurement PlanMeasurement(const Settings& settings, const frame::ChannelInfo& channel,
                            const frame::BlockShape& blocks, const analysis::Correction& correction) {
  const analysis::Unit unit = analysis::DeriveUnit(channel.unit, channel.reference, settings.integration);
  SpectrumPlan spectrum{.rate_hz = blocks.rate_hz,
                        .length = settings.length,
                        .step_s = blocks.step_s,
                        .window = settings.window,
                        .representation = settings.representation,
                        .integration = settings.integration,
                        .power_scale = unit.power_scale,
                        .averaging = settings.averaging,
                        .averaging_s = settings.averaging_s};
  spectrum.correction = correction.PowerFactors(spectrum.LineFrequencies(), analysis::Correction::Straight::kFactor);
  return {.signal = channel.Signal(),
          .spectrum = std::move(spectrum),
          .unit = unit,
          .y_scale = settings.y_scale,
          .min_level = channel.min_level,
          .median_filter = settings.median_filter != 0};
}

analysis::HoldPlan PlanHolding(const Settings& settings) {
  return {.maximum = settings.maximum_curve != 0,
          .average = settings.average_curve != 0,
          .interval_s = settings.interval_s};
}

}  // namespace qelora::narrowspec
