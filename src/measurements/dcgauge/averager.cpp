#include "measurements/dcgauge/averager.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"

namespace qelora::dcgauge {
namespace {

constexpr int kTenthsInSecond = 10;

}  // namespace

Averager::Averager(measurements::Averaging averaging, bool slow) {
  const int tenths = measurements::TenthsIn(averaging);
  blocks_until_reading_ = slow ? std::max(tenths / kTenthsInSecond, 1) : tenths;
  blocks_between_readings_ = slow ? blocks_until_reading_ : std::min(tenths, kTenthsInSecond);
  window_.resize(slow ? 1 : tenths);
}

std::optional<Averager::Reading> Averager::Take(std::span<const float> samples, int read_result) {
  Block& block = window_[next_];
  next_ = (next_ + 1) % window_.size();
  block = {.read_result = read_result};
  if (read_result == 0 && !samples.empty()) {
    block.count = samples.size();
    block.mean = dsp::Mean(samples);
    block.squares = std::pow(dsp::StandardDeviation(samples), 2) * (block.count - 1);
  }
  if (--blocks_until_reading_ > 0) return std::nullopt;
  blocks_until_reading_ = blocks_between_readings_;
  return Combine();
}

Averager::Reading Averager::Combine() const {
  double count = 0;
  double sum = 0;
  int read_result = 0;
  for (const Block& block : window_) {
    count += block.count;
    sum += block.mean * block.count;
    read_result |= block.read_result;
  }
  constexpr double kUnknown = std::numeric_limits<double>::infinity();
  if (count == 0) return {kUnknown, kUnknown, read_result};

  const double mean = sum / count;
  double squares = 0;
  for (const Block& block : window_) squares += block.squares + block.count * std::pow(block.mean - mean, 2);
  return {mean, count > 1 ? std::sqrt(squares / (count - 1)) : 0, read_result};
}

}  // namespace qelora::dcgauge
