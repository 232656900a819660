#include "measurements/phasegauge/phase.h"

#include "dsp/crossings.h"
#include "dsp/statistics.h"

namespace qelora::phasegauge {

Phase PhaseMeter::Measure(const Signal& reference, const Signal& measured, Phase previous) {
  const auto thresholds = dsp::Thresholds::ForSwing(dsp::MinMax(reference.samples));
  const auto cycles = dsp::CountCycles(reference.samples, thresholds);
  if (!cycles) return dsp::MayGoOn(reference.samples, thresholds) ? previous : Phase{};
  detector_.Tune(*cycles);
  const dsp::Component first = detector_.Detect(cycles->Of(reference.samples));
  const dsp::Component second = detector_.Detect(cycles->Of(measured.samples));
  if (first.Amplitude() <= reference.noise || second.Amplitude() <= measured.noise) return {};
  return {second.LagBehind(first)};
}

}  // namespace qelora::phasegauge
