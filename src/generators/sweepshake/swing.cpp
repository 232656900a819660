#include "generators/sweepshake/swing.h"

#include <algorithm>

#include "dsp/decimator.h"
#include "dsp/fir.h"
#include "dsp/statistics.h"

namespace qelora::sweepshake {
namespace {

/// They make 25 points in the shortest period, and the nearest of them lies within 0.8 % of the crest.
constexpr int kStepsPerSample = 12;
constexpr std::size_t kTaps = 128;

}  // namespace

SwingMeter::SwingMeter() : taps_after_(kStepsPerSample) {
  const std::vector<float> fine_taps =
      dsp::FirLowPass(0.5 / kStepsPerSample, kTaps * kStepsPerSample + 1, dsp::WindowKind::kBlackmanStandard);
  for (std::size_t i = 0; i < fine_taps.size(); ++i) {
    taps_after_[i % kStepsPerSample].push_back(kStepsPerSample * fine_taps[i]);
  }
}

double SwingMeter::HalfSwing(std::span<const float> samples, double share) {
  dsp::Extremes<float> swing = dsp::MinMax(samples);
  between_.resize(samples.size());
  const auto stride = static_cast<int>(std::clamp(kHighestShare / share, 1.0, double{kStepsPerSample}));
  for (int steps = stride; steps < kStepsPerSample; steps += stride) {
    const std::size_t count = dsp::Decimate(samples, taps_after_[steps], 1, between_);
    if (count == 0) break;
    const dsp::Extremes<float> found = dsp::MinMax(std::span(between_).first(count));
    swing = {std::min(swing.min, found.min), std::max(swing.max, found.max)};
  }
  return (swing.max - swing.min) / 2;
}

}  // namespace qelora::sweepshake
