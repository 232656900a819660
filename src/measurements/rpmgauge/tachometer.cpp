#include "measurements/rpmgauge/tachometer.h"

namespace qelora::rpmgauge {

using dsp::Thresholds;

Reading Tachometer::Take(std::span<const float> block, float max_level, float min_level) {
  Reading reading{.revolutions = revolutions_};
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  if (!dsp::PassesNoiseGate(extremes, max_level, min_level)) return reading;

  const Thresholds thresholds = setup_.thresholds.value_or(Thresholds::ForSwing(extremes));
  if (!setup_.thresholds) reading.thresholds = thresholds;
  const auto cycles = CountCycles(block, thresholds.CountingLowerAsBelow(), dsp::Edge::kFalling);
  if (!cycles) return reading;

  reading.speed_hz = cycles->PerSample() * setup_.rate_hz * setup_.revolutions_per_pulse;
  reading.revolutions = revolutions_ += reading.speed_hz * setup_.step_s;
  reading.overlap = block.size() - cycles->last + 1;
  return reading;
}

}  // namespace qelora::rpmgauge
