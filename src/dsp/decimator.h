#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace qelora::dsp {

/// FIR filtering that computes every `factor`-th output only:
/// out[k] = the sum of taps[j] * in[k * factor + j].
/// Writes as many outputs as `in` has whole windows for and `out` has room for, and returns that
/// count. The caller goes on at in[count * factor]; this form suits input that stays in a ring.
std::size_t Decimate(std::span<const float> in, std::span<const float> taps, std::size_t factor, std::span<float> out);

/// Decimate() for a signal that arrives in blocks: the outputs are those of the whole signal,
/// however it is cut. The first one comes when as many samples as taps have arrived.
class FirDecimator {
 public:
  /// There must be at least `factor` taps, and `factor` must be above zero.
  FirDecimator(std::span<const float> taps, std::size_t factor);

  /// The outputs that `block` completes. They stay valid until the next call.
  std::span<const float> Process(std::span<const float> block);

  /// Forgets the samples carried over, as after a gap in the signal.
  void Reset() { pending_.clear(); }

 private:
  std::vector<float> taps_;
  std::size_t factor_;
  std::vector<float> pending_;
  std::vector<float> outputs_;
};

}  // namespace qelora::dsp
