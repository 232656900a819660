#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "dsp/window.h"

namespace qelora::dsp {

/// The taps of a windowed-sinc low-pass with a gain of 1 at 0 Hz, designed in double precision. It halves a tone at
/// `cutoff`, which is a fraction of the rate, and delays by (length - 1) / 2 samples. Empty unless the cut-off is
/// above 0 and at most 0.5.
std::vector<float> FirLowPass(double cutoff, std::size_t length, WindowKind window);

/// Filters one block as if silence came before it: out[n] = the sum of taps[j] * in[n - j].
class BlockFir {
 public:
  /// With no taps it copies its input.
  explicit BlockFir(std::span<const float> taps = {});

  /// `out` is at least as long as `in`, and may be the same. Only a block longer than all before it allocates.
  void Filter(std::span<const float> in, std::span<float> out);

 private:
  std::vector<float> reversed_taps_;
  /// The silence, then the block.
  std::vector<float> padded_;
};

}  // namespace qelora::dsp
