#include "measurements/freqgauge/frequency.h"

#include "dsp/crossings.h"
#include "dsp/statistics.h"

namespace qelora::freqgauge {

Reading MeasureFrequency(std::span<const float> block, double rate_hz, float max_level, float min_level,
                         Reading previous) {
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  if (!dsp::PassesNoiseGate(extremes, max_level, min_level)) return {};
  const auto thresholds = dsp::Thresholds::ForSwing(extremes);
  const auto cycles = dsp::CountFewCycles(block, thresholds);
  if (!cycles) {
    const bool stands = dsp::MayGoOn(block, thresholds, ++previous.repeats, previous.frequency_hz / rate_hz);
    return stands ? previous : Reading{};
  }
  const double frequency_hz = cycles->PerSample() * rate_hz;
  return {.frequency_hz = frequency_hz, .period_ms = 1000 / frequency_hz};
}

}  // namespace qelora::freqgauge
