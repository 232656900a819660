#include "measurements/phasegauge/phase.h"

#include <algorithm>
#include <cmath>

#include "dsp/crossings.h"
#include "dsp/statistics.h"

namespace qelora::phasegauge {
namespace {

/// The most that noise leaves at one frequency. The fewer samples there are, the more it is.
double NoiseAmplitude(const Signal& signal) {
  constexpr double kMoreStepsThanAnyInput = 2e6;
  // An integral's or a derivative's stated range lies far above its signal.
  if (signal.levels.max > kMoreStepsThanAnyInput * signal.levels.min) {
    return dsp::NoiseGate(signal.levels.max, signal.levels.min);
  }
  constexpr double kShareOfRange = 1e-5;
  constexpr double kEnoughSamples = 7500;
  const auto samples = static_cast<double>(signal.samples.size());
  return kShareOfRange * signal.levels.max * std::sqrt(std::max(1.0, kEnoughSamples / samples));
}

}  // namespace

Phase PhaseMeter::Measure(const Signal& reference, const Signal& measured, Phase previous) {
  const dsp::Extremes<float> extremes = dsp::MinMax(reference.samples);
  if (!dsp::PassesNoiseGate(extremes, reference.levels.max, reference.levels.min)) return {};
  const auto thresholds = dsp::Thresholds::ForSwing(extremes);
  const auto cycles = dsp::CountFewCycles(reference.samples, thresholds);
  if (!cycles) return dsp::MayGoOn(reference.samples, thresholds, ++previous.repeats) ? previous : Phase{};
  detector_.Tune(*cycles);
  const dsp::Component first = detector_.Detect(cycles->Of(reference.samples));
  const dsp::Component second = detector_.Detect(cycles->Of(measured.samples));
  if (first.Amplitude() <= NoiseAmplitude(reference) || second.Amplitude() <= NoiseAmplitude(measured)) return {};
  return {second.LagBehind(first)};
}

}  // namespace qelora::phasegauge
