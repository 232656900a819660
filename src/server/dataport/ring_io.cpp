#include "server/dataport/ring_io.h"

#include <algorithm>
#include <array>
#include <limits>

#include "dsp/statistics.h"
#include "server/shared/ring_layout.h"

namespace qelora::dataport {
namespace {

/// The stretch up to the ring's end, and the rest from its start.
template <typename Sample>
std::array<std::span<Sample>, 2> Pieces(std::span<Sample> ring, std::int64_t first, std::size_t count) {
  const std::span<Sample> tail = ring.subspan(server::RingPosition(first, static_cast<std::int32_t>(ring.size())));
  const std::size_t in_tail = std::min(count, tail.size());
  return {tail.first(in_tail), ring.first(count - in_tail)};
}

}  // namespace

bool ReadRing(std::span<const float> ring, std::int64_t first, std::int64_t time_zero, std::span<float> data) {
  const std::int64_t before_first = std::clamp<std::int64_t>(-first, 0, std::ssize(data));
  const std::int64_t before_zero = std::clamp<std::int64_t>(time_zero - first, 0, before_first);
  std::ranges::fill(data.first(before_zero), 0.0f);
  std::ranges::fill(data.subspan(before_zero, before_first - before_zero), std::numeric_limits<float>::quiet_NaN());
  data = data.subspan(before_first);
  bool has_nan = before_first > before_zero;
  for (const std::span<const float> piece : Pieces(ring, first + before_first, data.size())) {
    has_nan |= dsp::CopyAndFindNan(piece, data);
    data = data.subspan(piece.size());
  }
  return has_nan;
}

void WriteRing(std::span<float> ring, std::int64_t first, std::span<const float> data) {
  for (const std::span<float> piece : Pieces(ring, first, data.size())) {
    std::copy_n(data.begin(), piece.size(), piece.begin());
    data = data.subspan(piece.size());
  }
}

void FillRing(std::span<float> ring, std::int64_t first, std::int64_t count, float value) {
  for (const std::span<float> piece : Pieces(ring, first, std::clamp<std::int64_t>(count, 0, std::ssize(ring)))) {
    std::ranges::fill(piece, value);
  }
}

}  // namespace qelora::dataport
