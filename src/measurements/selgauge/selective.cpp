#include "measurements/selgauge/selective.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"

namespace qelora::selgauge {

Reading SelectiveVoltmeter::MeasureFundamental(std::span<const float> block, double rate_hz) {
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  const auto cycles = dsp::CountCycles(block, dsp::Thresholds::ForSwing(extremes, dsp::Mean(block)));
  if (!cycles) return {.peak = extremes.Peak()};
  detector_.Tune(*cycles);
  return {.rms = detector_.Detect(cycles->Of(block)).Rms(),
          .peak = extremes.Peak(),
          .tuning = {.centre_hz = rate_hz * cycles->PerSample(), .band_hz = rate_hz / cycles->Length()}};
}

Reading SelectiveVoltmeter::MeasureAt(const Tuning& tuning, std::span<const float> block, double rate_hz) {
  Reading reading{.peak = dsp::MinMax(block).Peak(), .tuning = tuning};
  if (tuning.centre_hz <= 0) return reading;
  // A band is kept as a float. Its rounding must not cost a sample: 0.1f lies a little above a tenth.
  const double length = tuning.band_hz > 0 ? static_cast<float>(rate_hz / tuning.band_hz) : block.size();
  detector_.Tune(tuning.centre_hz / rate_hz, static_cast<std::size_t>(std::min<double>(length, block.size())));
  reading.rms = detector_.Detect(block).Rms();
  return reading;
}

}  // namespace qelora::selgauge
