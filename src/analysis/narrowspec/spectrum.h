#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "analysis/common/averager.h"
#include "analysis/common/block_transform.h"

namespace qelora::narrowspec {

/// What a line of the spectrum stands for.
enum class Representation : std::int32_t {
  kAmplitudeDensity,  ///< per root of a hertz
  kPowerDensity,      ///< per hertz
  kRms,
  kPeak,
};

struct SpectrumPlan {
  double rate_hz = 0;
  int length = 0;
  /// From one block's end to the next.
  double step_s = 0;
  dsp::WindowKind window = dsp::WindowKind::kHann;
  Representation representation = Representation::kRms;
  analysis::Integration integration = analysis::Integration::kNone;
  /// `Unit::power_scale` of the integrated signal.
  double power_scale = 1;
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  double averaging_s = 0;
  /// A power factor for each line; empty for none.
  std::vector<float> correction = {};

  int Lines() const { return length / 2; }
  double LineStepHz() const { return rate_hz / length; }
  std::vector<double> LineFrequencies() const { return analysis::LineFrequencies(length, rate_hz); }

  bool operator==(const SpectrumPlan&) const = default;
};

/// The time between two blocks: 10 ms, or more where a block is so long that this would be needless work.
double StepSeconds(int length, double rate_hz);

/// The averaged power spectrum of a series of blocks.
class Spectrum {
 public:
  explicit Spectrum(const SpectrumPlan& plan);

  /// Says when the next block ends; see `Averager::MoveTo`.
  void MoveTo(double end_s) { averager_.MoveTo(end_s, block_s_); }
  /// Takes a block of the plan's length. True when it completes an average, which is then in `Power`.
  bool Process(std::span<const float> block);
  /// Makes the next block begin a new linear average.
  void RestartPeriod() { averager_.RestartPeriod(); }
  /// Lets an exponential average go on from this `Power`, and not rise from zero.
  void ContinueFrom(std::span<const float> power);

  /// For each line, the square of its amplitude in the plan's representation.
  std::span<const float> Power() const { return average_; }

  double NoiseBandwidthHz() const { return transform_.NoiseBandwidthHz(); }
  /// The time from one completed average to the next.
  double PeriodSeconds() const { return averager_.PeriodSeconds(); }

 private:
  analysis::BlockTransform transform_;
  analysis::Averager averager_;
  double block_s_;
  /// All that multiplies a line: the window's scale, the representation, the integration and the correction.
  std::vector<float> gains_;
  dsp::AlignedVector<float> block_power_;
  dsp::AlignedVector<float> average_;
};

}  // namespace qelora::narrowspec
