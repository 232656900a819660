#include "measurements/rpmgauge/tachometer.h"

#include <algorithm>
#include <utility>

namespace qelora::rpmgauge {
namespace {

using dsp::Extremes;
using dsp::Thresholds;

constexpr float kLowestSurePulse = 0.02f;  ///< Of the channel's range. Lower ones may be noise.

/// Whether these are a shaft's pulses, and not the noise or the drift of a sensor whose shaft stands.
bool HasPulses(std::span<const float> samples, float max_level, float min_level) {
  const std::size_t half = samples.size() / 2;
  const Extremes<float> before = dsp::MinMax(samples.first(half));
  const Extremes<float> after = dsp::MinMax(samples.subspan(half));
  // A drift does not come back to where it was.
  const Extremes<float> common{std::max(before.min, after.min), std::min(before.max, after.max)};
  return !dsp::MayBeHum(common, max_level) && !dsp::IsStandstill(samples, common, max_level, min_level);
}

}  // namespace

bool PulseFinder::Take(float sample, const Thresholds& thresholds) {
  const bool was_high = std::exchange(is_high_, sample > (is_high_ ? thresholds.lower : thresholds.upper));
  if (is_high_ != was_high) turn_ = sample;
  turn_ = is_high_ ? std::max(turn_, sample) : std::min(turn_, sample);
  return was_high && !is_high_;
}

std::optional<Reading> Tachometer::Take(std::span<const float> block, bool continues, float max_level,
                                        float min_level) {
  if (!continues) signal_ = {};
  std::vector<float>& samples = signal_.samples;
  samples.insert(samples.end(), block.begin(), block.end());
  signal_.fresh += block.size();
  if (signal_.fresh < setup_.length) return std::nullopt;
  const Reading reading = Measure(std::span(samples).last(signal_.fresh), max_level, min_level);
  samples.erase(samples.begin(), samples.end() - std::exchange(signal_.fresh, 0));
  return reading;
}

Reading Tachometer::Measure(std::span<const float> fresh, float max_level, float min_level) {
  Reading reading{.revolutions = pulses_ * setup_.revolutions_per_pulse};
  std::optional<std::ptrdiff_t> first = std::exchange(signal_.last_pulse, std::nullopt);
  const Extremes<float> extremes = dsp::MinMax(std::span<const float>(signal_.samples));
  if (!dsp::PassesNoiseGate(extremes, max_level, min_level)) return reading;
  const Thresholds middle = Thresholds::ForSwing(extremes);
  const bool has_pulses = HasPulses(signal_.samples, max_level, min_level);
  if (has_pulses) reading.thresholds = middle;
  // Where there may be only noise, a pulse must be a sure one.
  const double height = std::max(middle.upper - middle.lower, has_pulses ? 0.0 : kLowestSurePulse * max_level);

  PulseFinder& finder = signal_.finder;
  const auto thresholds = [&] {
    if (setup_.thresholds) return *setup_.thresholds;
    const auto [lower, upper] = finder.FromLastTurn(height);
    return Thresholds{std::min(lower, middle.Centre()), std::max(upper, middle.Centre())};
  };
  const std::ptrdiff_t length = std::ssize(fresh);
  int periods = 0;
  for (std::ptrdiff_t i = 0; i < length; ++i) {
    if (!finder.Take(fresh[i], thresholds())) continue;
    ++pulses_;
    first ? void(++periods) : void(first = i);
    signal_.last_pulse = i;
  }
  reading.revolutions = pulses_ * setup_.revolutions_per_pulse;
  if (periods > 0) {
    const double span_s = (*signal_.last_pulse - *first) / setup_.rate_hz;
    reading.speed_hz = periods / span_s * setup_.revolutions_per_pulse;
  }
  if (signal_.last_pulse) *signal_.last_pulse -= length;
  return reading;
}

}  // namespace qelora::rpmgauge
