#include "measurements/rpmgauge/tachometer.h"

#include <utility>

namespace qelora::rpmgauge {

using dsp::Comparator;
using dsp::Thresholds;

std::optional<Reading> Tachometer::Take(std::span<const float> block, bool continues, float max_level,
                                        float min_level) {
  if (!continues) {
    samples_.clear();
    is_high_.reset();
    last_pulse_.reset();
  }
  samples_.insert(samples_.end(), block.begin(), block.end());
  if (samples_.size() < setup_.length) return std::nullopt;
  const Reading reading = Measure(max_level, min_level);
  samples_.clear();
  return reading;
}

Reading Tachometer::Measure(float max_level, float min_level) {
  Reading reading{.revolutions = revolutions_};
  std::optional<std::ptrdiff_t> first = std::exchange(last_pulse_, std::nullopt);
  const dsp::Extremes<float> extremes = dsp::MinMax(std::span<const float>(samples_));
  const bool is_automatic = !setup_.thresholds;
  if (!dsp::PassesNoiseGate(extremes, max_level, min_level)) return reading;
  if (is_automatic && dsp::IsStandstill(samples_, extremes, max_level, min_level)) return reading;

  const Thresholds thresholds = setup_.thresholds.value_or(Thresholds::ForSwing(extremes));
  if (is_automatic) reading.thresholds = thresholds;
  const Thresholds counting = thresholds.CountingLowerAsBelow();
  Comparator comparator =
      is_high_ ? Comparator(counting, *is_high_) : Comparator::StartingAt(samples_.front(), counting);
  const std::ptrdiff_t length = std::ssize(samples_);
  int periods = 0;
  for (std::ptrdiff_t i = 0; i < length; ++i) {
    if (comparator.Take(samples_[i]) != dsp::Edge::kFalling) continue;
    first ? void(++periods) : void(first = i);
    last_pulse_ = i;
  }
  is_high_ = comparator.IsHigh();
  if (periods > 0) {
    const double span_s = (*last_pulse_ - *first) / setup_.rate_hz;
    reading.speed_hz = periods / span_s * setup_.revolutions_per_pulse;
    reading.revolutions = revolutions_ += reading.speed_hz * length / setup_.rate_hz;
  }
  if (last_pulse_) *last_pulse_ -= length;
  return reading;
}

}  // namespace qelora::rpmgauge
