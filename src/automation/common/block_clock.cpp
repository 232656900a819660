#include "automation/common/block_clock.h"

#include <algorithm>

#include "server/dataport/dataport.h"

namespace qelora::automation {

using dataport::SampleAtTime;

Step StepFor(float rate_hz) {
  return rate_hz >= 10 ? Step::kTenth : Step::kSecond;
}

BlockClock::BlockClock(Step step, double now_s) : step_(step) {
  now_s = now_s > 0 ? now_s : 0;
  start_ = step < Step::kSecond ? SampleAtTime(now_s, kTicksPerSecond) : SampleAtTime(now_s + 0.5, 1) * kTicksPerSecond;
  end_ = start_ + static_cast<int>(step);
}

std::int64_t BlockClock::Count(float rate_hz) const {
  return SampleAtTime(EndTime(), rate_hz) - SampleAtTime(StartTime(), rate_hz);
}

void BlockClock::Advance() {
  start_ = end_;
  Lengthen();
}

void BlockClock::SkipHalfwayTo(double now_s) {
  const int step = static_cast<int>(step_);
  const std::int64_t skipped = std::max<std::int64_t>(SampleAtTime(now_s, kTicksPerSecond) - end_, 0) / step / 2 * step;
  start_ += skipped;
  end_ += skipped;
}

bool BlockClock::NoteSetBack(double now_s, double rate_hz) {
  constexpr std::chrono::milliseconds kLongestMoment{500};
  const auto now = std::chrono::steady_clock::now();
  if (!IsFarAheadOf(now_s, rate_hz)) {
    far_ahead_since_.reset();
  } else if (!far_ahead_since_) {
    far_ahead_since_ = now;
  }
  return now_s > 0 && far_ahead_since_ && now - *far_ahead_since_ > kLongestMoment;
}

}  // namespace qelora::automation
