#include "dsp/convert.h"

#include <algorithm>
#include <cassert>

#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

template <typename Raw>
void ToUnits(std::span<const Raw> raw, std::span<float> out, float gain, float offset) {
  assert(out.size() >= raw.size());
  std::ranges::transform(raw, out.begin(), [=](Raw sample) { return static_cast<float>(sample) * gain - offset; });
}

template <typename Sample>
std::size_t TakeEvery(std::span<const Sample> in, std::size_t first, std::size_t stride, std::span<Sample> out) {
  assert(stride > 0);
  const std::size_t count = first < in.size() ? (in.size() - first - 1) / stride + 1 : 0;
  assert(out.size() >= count);
#pragma GCC unroll 8
  for (std::size_t i = 0; i < count; ++i) out[i] = in[first + i * stride];
  return count;
}

}  // namespace

QELORA_VECTORISED void Convert(std::span<const std::int16_t> raw, std::span<float> out, float gain, float offset) {
  ToUnits(raw, out, gain, offset);
}

QELORA_VECTORISED void Convert(std::span<const std::int32_t> raw, std::span<float> out, float gain, float offset) {
  ToUnits(raw, out, gain, offset);
}

QELORA_VECTORISED void Convert(std::span<const float> raw, std::span<float> out, float gain, float offset) {
  ToUnits(raw, out, gain, offset);
}

QELORA_VECTORISED void Convert(std::span<const float> in, std::span<double> out) {
  assert(out.size() >= in.size());
  std::ranges::copy(in, out.begin());
}

QELORA_VECTORISED void Convert(std::span<const double> in, std::span<float> out) {
  assert(out.size() >= in.size());
  std::ranges::transform(in, out.begin(), [](double value) { return static_cast<float>(value); });
}

std::size_t Deinterleave(std::span<const std::int16_t> in, std::size_t first, std::size_t stride,
                         std::span<std::int16_t> out) {
  return TakeEvery(in, first, stride, out);
}

std::size_t Deinterleave(std::span<const std::int32_t> in, std::size_t first, std::size_t stride,
                         std::span<std::int32_t> out) {
  return TakeEvery(in, first, stride, out);
}

std::size_t Deinterleave(std::span<const float> in, std::size_t first, std::size_t stride, std::span<float> out) {
  return TakeEvery(in, first, stride, out);
}

}  // namespace qelora::dsp
