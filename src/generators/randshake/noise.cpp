#include "generators/randshake/noise.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "generators/common/control/drive_signals.h"

namespace qelora::randshake {
namespace {

/// Whether the signal rises through 0 after that sample.
bool IsCrossing(std::span<const float> signal, std::size_t i) {
  return signal[i] <= 0 && signal[i + 1] > 0;
}

/// The rising zero crossing whose slope is nearest to the given one; 0 when there is none.
std::size_t SplicePoint(std::span<const float> segment, float slope) {
  std::size_t best = 0;
  float least_kink = std::numeric_limits<float>::infinity();
  for (std::size_t i = 1; i + 2 < segment.size(); ++i) {
    if (!IsCrossing(segment, i)) continue;
    const float kink = std::abs(segment[i + 1] - segment[i] - slope);
    if (kink < least_kink) {
      least_kink = kink;
      best = i;
    }
  }
  return best;
}

}  // namespace

ShapedNoise::ShapedNoise(double rate_hz, double spacing_hz)
    : fft_(2 * std::bit_floor(static_cast<std::size_t>(rate_hz))),
      bins_per_line_(std::max(1L, std::lround(spacing_hz * static_cast<double>(fft_.Length()) / rate_hz))) {}

void ShapedNoise::Take(std::span<const float> shape, std::span<float> samples) {
  if (pending_.size() < samples.size()) AppendSegment(shape);
  const auto end = pending_.begin() + std::ssize(samples);
  std::copy(pending_.begin(), end, samples.begin());
  pending_.erase(pending_.begin(), end);
}

void ShapedNoise::DropRest() {
  std::size_t kept = std::min<std::size_t>(pending_.size(), 2);
  while (kept + 1 < pending_.size() && !IsCrossing(pending_, kept)) ++kept;
  if (kept + 1 < pending_.size()) pending_.resize(kept);
}

void ShapedNoise::AppendSegment(std::span<const float> shape) {
  const std::span<const float> segment = shaker::RandomPhaseNoise(fft_, shape, bins_per_line_, 1, phases_);
  const float slope = pending_.size() < 2 ? 0 : pending_.back() - pending_[pending_.size() - 2];
  const auto splice = segment.begin() + static_cast<std::ptrdiff_t>(SplicePoint(segment, slope));
  pending_.insert(pending_.end(), splice, segment.end());
  pending_.insert(pending_.end(), segment.begin(), splice);
}

}  // namespace qelora::randshake
