#include "measurements/phasegauge/phase.h"

#include "dsp/crossings.h"
#include "dsp/statistics.h"

namespace qelora::phasegauge {

Phase PhaseMeter::Measure(std::span<const float> reference, std::span<const float> measured, Phase previous) {
  const auto thresholds = dsp::Thresholds::ForSwing(dsp::MinMax(reference));
  const auto cycles = dsp::CountCycles(reference, thresholds);
  if (!cycles) return dsp::MayGoOn(reference, thresholds) ? previous : Phase{};
  detector_.Tune(*cycles);
  return {detector_.Detect(cycles->Of(measured)).LagBehind(detector_.Detect(cycles->Of(reference)))};
}

}  // namespace qelora::phasegauge
