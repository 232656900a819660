#include "gateways/mbbridge/read_progress.h"

#include <algorithm>
#include <cmath>

namespace qelora::mbbridge {
namespace {

/// A line with many sensors takes a while to come round.
constexpr double kLongestStandS = 5;

}  // namespace

ReadProgress::Value ReadProgress::TakeValue(Time poll, double rate_hz) {
  if (!read_until_) {
    read_until_ = poll;
    return {};
  }
  const std::int64_t count = SamplesUntil(poll, rate_hz);
  const std::chrono::duration<double> time(static_cast<double>(count) / rate_hz);
  *read_until_ += std::chrono::duration_cast<Time::duration>(time);
  if (static_cast<double>(count - 1) > kLongestStandS * rate_hz) return {.missing = count - 1};
  return {.copies = count};
}

std::int64_t ReadProgress::TakeBlock(Time poll, std::int64_t samples, double rate_hz) {
  std::int64_t missing = 0;
  if (lost_until_ && read_until_) {
    missing = std::min(SamplesUntil(poll, rate_hz) - samples, SamplesUntil(*lost_until_, rate_hz));
  }
  lost_until_.reset();
  read_until_ = poll;
  return std::max<std::int64_t>(missing, 0);
}

std::int64_t ReadProgress::SamplesUntil(Time time, double rate_hz) const {
  const std::chrono::duration<double> elapsed = time - *read_until_;
  return std::max(std::llround(elapsed.count() * rate_hz), 0ll);
}

}  // namespace qelora::mbbridge
