#include "dsp/decimator.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cstring>
#include <numeric>

#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

constexpr std::size_t kLanes = 8;
using Lanes [[gnu::vector_size(kLanes * sizeof(float))]] = float;

/// Outputs computed side by side: they share each load of the taps and hide each other's latency.
constexpr std::size_t kOutputsPerGroup = 8;

/// Computes `kOutputs` neighbouring outputs. There are at least kLanes taps. `last_taps` are the
/// final kLanes of them, with zeros for those that the whole vectors before have covered.
template <std::size_t kOutputs>
void FilterGroup(const float* in, std::span<const float> taps, const float* last_taps, std::size_t factor, float* out) {
  Lanes sums[kOutputs] = {};
  const auto add_products = [&](const float* weights, std::size_t position) {
    Lanes weight;
    std::memcpy(&weight, weights, sizeof weight);
    for (std::size_t k = 0; k < kOutputs; ++k) {
      Lanes samples;
      std::memcpy(&samples, in + k * factor + position, sizeof samples);
      sums[k] += weight * samples;
    }
  };
  const std::size_t last = taps.size() - kLanes;
  for (std::size_t position = 0; position < last; position += kLanes) {
    add_products(&taps[position], position);
  }
  add_products(last_taps, last);

  for (std::size_t k = 0; k < kOutputs; ++k) {
    Lanes sum = sums[k];
    sum += __builtin_shufflevector(sum, sum, 4, 5, 6, 7, 0, 1, 2, 3);
    sum += __builtin_shufflevector(sum, sum, 2, 3, 0, 1, 6, 7, 4, 5);
    out[k] = sum[0] + sum[1];
  }
}

QELORA_VECTORISED void FilterInLanes(const float* in, std::span<const float> taps, std::size_t factor,
                                     std::span<float> out) {
  std::array<float, kLanes> last_taps{};
  std::ranges::copy_backward(taps.last((taps.size() - 1) % kLanes + 1), last_taps.end());

  std::size_t k = 0;
  for (; k + kOutputsPerGroup <= out.size(); k += kOutputsPerGroup) {
    FilterGroup<kOutputsPerGroup>(in + k * factor, taps, last_taps.data(), factor, &out[k]);
  }
  for (; k < out.size(); ++k) {
    FilterGroup<1>(in + k * factor, taps, last_taps.data(), factor, &out[k]);
  }
}

}  // namespace

std::size_t Decimate(std::span<const float> in, std::span<const float> taps, std::size_t factor, std::span<float> out) {
  assert(factor > 0);
  if (in.size() < taps.size()) return 0;
  const std::size_t count = std::min(out.size(), (in.size() - taps.size()) / factor + 1);
  if (taps.size() >= kLanes) {
    FilterInLanes(in.data(), taps, factor, out.first(count));
  } else {
    for (std::size_t k = 0; k < count; ++k) {
      out[k] = std::inner_product(taps.begin(), taps.end(), in.data() + k * factor, 0.0f);
    }
  }
  return count;
}

FirDecimator::FirDecimator(std::span<const float> taps, std::size_t factor)
    : taps_(taps.begin(), taps.end()), factor_(factor) {
  assert(factor > 0 && taps.size() >= factor);
}

std::span<const float> FirDecimator::Process(std::span<const float> block) {
  pending_.insert(pending_.end(), block.begin(), block.end());
  outputs_.resize(pending_.size() / factor_);
  outputs_.resize(Decimate(pending_, taps_, factor_, outputs_));
  pending_.erase(pending_.begin(), pending_.begin() + outputs_.size() * factor_);
  return outputs_;
}

}  // namespace qelora::dsp
