#pragma once

#include <span>
#include <vector>

#include "dsp/random.h"
#include "generators/common/shocks/engine/signals.h"
#include "generators/shockburst/profile.h"

/// The drive of the bursts, and how a measured one is timed. Profiles are within their ranges.
namespace qelora::shockburst {

/// The whole samples in so many ms.
std::size_t SamplesIn(float milliseconds, double rate_hz);

/// The envelope over one period, with this height.
std::vector<float> BuildTrapezoidPeriod(const BURSTPROFILE& profile, double rate_hz, float height);

/// By bin of the inverse response at this rate of the inputs: the share of the amplitude that the dispersion table
/// gives it, all alike without a table, and 0 outside the pass band.
std::vector<float> LineWeights(const BURSTPROFILE& profile, double rate_hz);

/// What a burst of the profile's amplitude takes at least: the motion of a sine at the highest frequency that it holds.
shaker::PeakMotion LeastMotion(const BURSTPROFILE& profile, const QString& unit);

/// The factor of the inverse response by which bursts are made.
float ResponseScale(double rate_hz);

/// Cuts bursts out of blocks of random noise, which is shaped so that the shaker plays it by the line weights.
class BurstSynthesiser {
 public:
  /// The output is four times faster than `rate_hz`.
  BurstSynthesiser(const BURSTPROFILE& profile, double rate_hz, std::span<const float> inverse_magnitude);

  /// As many bursts as a block has periods, but at most `due`, each without its rest. Under the envelope's top the
  /// RMS value is `gain` times the measuring voltage.
  std::vector<std::vector<float>> NextBlock(int due, float gain);
  /// The shaker's RMS answer under the envelope's top at a gain of 1, in the control channel's unit.
  float AnswerRms() const { return answer_rms_; }

 private:
  const float noise_mv_;
  const std::size_t block_length_;
  std::vector<float> amplitudes_;
  float answer_rms_;
  std::vector<float> envelope_;
  const std::size_t period_;
  dsp::RandomIntegers random_;
};

/// Clips a drive. What clipping adds where the shaker answers strongly would make the burst too strong, so then it is
/// turned down. The rate is that of the inputs.
void ClipBurst(std::span<float> burst, float most_mv, std::span<const float> inverse_magnitude, double rate_hz);

/// In ms, from the first to the last ten samples that vary by more than ten times the noise; 0 when none do.
float MeasurePulseDuration(std::span<const float> record, double rate_hz, double noise_deviation);

}  // namespace qelora::shockburst
