#include "dsp/fir.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <numeric>

#include "dsp/decimator.h"

namespace qelora::dsp {

std::vector<float> FirLowPass(double cutoff, std::size_t length, WindowKind window) {
  if (!(cutoff > 0 && cutoff <= 0.5)) return {};
  std::vector<double> response(length);
  for (std::size_t i = 0; i < length; ++i) {
    const double angle = 2 * std::numbers::pi * cutoff * (static_cast<double>(i) - (length - 1) / 2.0);
    response[i] = (angle == 0 ? 1 : std::sin(angle) / angle) * WindowWeight(window, i, length);
  }
  const double gain = std::reduce(response.begin(), response.end());
  std::vector<float> taps(length);
  std::ranges::transform(response, taps.begin(), [=](double tap) { return static_cast<float>(tap / gain); });
  return taps;
}

BlockFir::BlockFir(std::span<const float> taps) : reversed_taps_(taps.rbegin(), taps.rend()) {
  if (taps.empty()) reversed_taps_ = {1};
}

void BlockFir::Filter(std::span<const float> in, std::span<float> out) {
  assert(out.size() >= in.size());
  padded_.resize(reversed_taps_.size() - 1);
  padded_.insert(padded_.end(), in.begin(), in.end());
  Decimate(padded_, reversed_taps_, 1, out);
}

}  // namespace qelora::dsp
