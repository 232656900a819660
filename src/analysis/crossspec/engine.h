#pragma once

#include <complex>
#include <span>
#include <vector>

#include "analysis/common/averager.h"
#include "analysis/common/block_transform.h"
#include "analysis/common/cross_spectrum.h"

namespace qelora::crossspec {

struct EnginePlan {
  int block_length = 0;
  double rate_hz = 0;
  /// From one block to the next.
  double step_s = 0.1;
  dsp::WindowKind window = dsp::WindowKind::kHann;
  analysis::Integration integration = analysis::Integration::kNone;
  analysis::Averaging averaging = analysis::Averaging::kLinear;

  bool operator==(const EnginePlan&) const = default;
};

/// Averages the cross spectrum and the auto spectra of two channels, N/2 lines each. A sine on a line reads its mean
/// square with any window.
class Engine {
 public:
  Engine(const EnginePlan& plan, double averaging_s);

  const EnginePlan& plan() const { return plan_; }
  analysis::Averager& averager() { return averager_; }

  /// Takes N samples of each channel. True when that completes an average. A pair without finite powers is passed over.
  bool ProcessBlockPair(std::span<const float> first, std::span<const float> second);
  /// The running average.
  const analysis::CrossSpectrum& spectrum() const { return average_; }

 private:
  EnginePlan plan_;
  analysis::BlockTransform first_transform_;
  analysis::BlockTransform second_transform_;
  analysis::Averager averager_;
  std::vector<float> gains_;
  std::vector<float> first_power_;
  std::vector<float> second_power_;
  std::vector<std::complex<float>> cross_;
  analysis::CrossSpectrum average_;
};

}  // namespace qelora::crossspec
