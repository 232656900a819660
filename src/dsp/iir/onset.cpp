#include "dsp/iir/onset.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

namespace qelora::dsp {

std::size_t MemoryOf(const std::function<void(std::span<double>)>& filter, double share) {
  /// Over two samples the impulse holds nothing of half the rate, near which some low-passes ring for ever.
  constexpr std::size_t kImpulseLength = 2;
  constexpr std::size_t kPiece = 1024;
  /// The answer of a high-pass near 0 Hz shows itself only after a while.
  constexpr std::size_t kShortest = 1 << 16;
  constexpr std::size_t kLongest = 1 << 24;
  constexpr std::size_t kMarksInOctave = 64;
  struct Mark {
    std::size_t samples;
    double sum;  ///< of the answer's moduli up to there
  };
  std::vector<Mark> marks{{0, 0}};
  double sum = 0;
  double sum_at_half = 0;
  std::size_t length = 0;
  while (length < kLongest) {
    std::array<double, kPiece> answer{};
    if (length == 0) std::fill_n(answer.begin(), kImpulseLength, 1.0 / kImpulseLength);
    filter(answer);
    for (std::size_t i = 0; i < kPiece; ++i) {
      sum += std::abs(answer[i]);
      const std::size_t last = marks.back().samples;
      if (++length > last + last / kMarksInOctave) marks.push_back({length, sum});
    }
    // Whatever is still to come is less than what the second half has brought.
    if (length < kShortest || !std::has_single_bit(length)) continue;
    if (sum - std::exchange(sum_at_half, sum) < share / 10 * sum) break;
  }
  marks.push_back({length, sum});
  const auto end = std::ranges::find_if(marks, [&](Mark mark) { return !(sum - mark.sum > share * sum); });
  return end->samples - std::min(end->samples, kImpulseLength);
}

bool Onset::Prepare(std::span<double> samples, const std::function<void(double)>& begin_at) {
  const std::size_t begin = age_;
  age_ += samples.size();
  if (begin >= 2 * stretch_) return true;

  const auto rise = [this](std::size_t age) {  // From 0 to 1 within a stretch, without corners.
    const double sine = std::sin(std::numbers::pi / 2 * (static_cast<double>(age % stretch_) + 0.5) / stretch_);
    return sine * sine;
  };
  std::size_t i = 0;
  if (begin < stretch_) {
    for (; i < samples.size() && begin + i < stretch_; ++i) {
      const double weight = rise(begin + i) * (1 - rise(begin + i));
      sum_ += weight * samples[i];
      weights_ += weight;
    }
    if (age_ < stretch_) return false;
    begin_at(sum_ / weights_);
    std::ranges::fill(samples.first(i), sum_ / weights_);
  }
  const double mean = sum_ / weights_;
  for (; i < samples.size() && begin + i < 2 * stretch_; ++i) {
    samples[i] = mean + rise(begin + i) * (samples[i] - mean);
  }
  return true;
}

std::size_t Onset::Unsettled(std::size_t memory, std::size_t length) const {
  const std::size_t settled = memory > 0 ? 2 * stretch_ + memory : 0;
  const std::size_t begin = age_ - length;
  return settled > begin ? std::min(settled - begin, length) : 0;
}

}  // namespace qelora::dsp
