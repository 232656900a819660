#include "measurements/phasegauge/phase.h"

namespace qelora::phasegauge {

Phase PhaseMeter::Measure(std::span<const float> reference, std::span<const float> measured) {
  const auto cycles = dsp::CountCycles(reference);
  if (!cycles) return {};
  detector_.Tune(*cycles);
  return {detector_.Detect(cycles->Of(measured)).LagBehind(detector_.Detect(cycles->Of(reference)))};
}

}  // namespace qelora::phasegauge
