#pragma once

#include <cstddef>
#include <functional>
#include <span>

namespace qelora::dsp {

/// For how many samples a filter shows what came before a break: then what is left of its answer to an impulse adds up
/// to this share of the whole. `filter` is at rest; it gets a signal in pieces and filters them in place.
std::size_t MemoryOf(const std::function<void(std::span<double>)>& filter, double share = 0.01);

/// Leads a filter into a signal that begins anew after a break. A filter that simply starts with the first sample takes
/// a constant, and the sudden beginning of a tone, for a signal of very low frequency, which an integrator raises a
/// thousandfold. So it starts as if the mean of the first samples had always come in, and the rest is faded in.
class Onset {
 public:
  /// For filters that remember up to so many samples.
  explicit Onset(std::size_t memory) : stretch_((memory + kMemoryPerStretch - 1) / kMemoryPerStretch) {}

  /// The next block follows a break.
  void Restart() { *this = Onset(stretch_ * kMemoryPerStretch); }

  /// Fits the next block for the filter, in place. False while the mean is still being taken: the filter does not get
  /// that block. `begin_at` gets the mean just before the filter's first block.
  bool Prepare(std::span<double> samples, const std::function<void(double)>& begin_at);

  /// How many of the last block's `length` samples came too soon for a filter with this memory to be true.
  std::size_t Unsettled(std::size_t memory, std::size_t length) const;

 private:
  /// The mean is taken over one stretch and the signal faded in over the next. Longer ones would only postpone, and
  /// with shorter ones the filter would have more to forget than its memory says.
  static constexpr std::size_t kMemoryPerStretch = 8;

  std::size_t stretch_;
  std::size_t age_ = 0;  ///< Samples since the break.
  double sum_ = 0;
  double weights_ = 0;
};

}  // namespace qelora::dsp
