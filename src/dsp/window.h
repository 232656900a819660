#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace qelora::dsp {

/// The numbers are the codes that the analysers store in their settings.
enum class WindowKind {
  kRectangular = 0,
  kHann = 1,
  kHamming = 2,
  kBlackmanOptimal = 3,  ///< The Blackman window whose side lobes fall fastest.
  kBartlett = 4,
  kBlackmanStandard = 5,
  kKaiser = 6,  ///< With alpha = 1, that is beta = pi.
};

/// One weight of the window that `Window` holds, in double precision.
double WindowWeight(WindowKind kind, std::size_t index, std::size_t length);

/// A symmetric weighting window of one length.
class Window {
 public:
  /// An unknown kind is rectangular, and so is a window of fewer than four points.
  Window(WindowKind kind, std::size_t length);

  std::span<const float> Weights() const { return weights_; }

  /// The mean weight: the factor by which the window lowers a tone's amplitude.
  double Mean() const { return mean_; }

  /// The equivalent noise bandwidth in bins.
  double NoiseBandwidth() const { return noise_bandwidth_; }

  /// out = (block - centre) * weights, in one pass; `centre` is usually the block's mean. Both
  /// spans hold at least the window's length, and may be the same.
  void Apply(std::span<const float> block, std::span<float> out, float centre = 0) const;

 private:
  std::vector<float> weights_;
  double mean_ = 1;
  double noise_bandwidth_ = 1;
};

}  // namespace qelora::dsp
