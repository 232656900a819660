#include "automation/chanmath/worker.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"

namespace qelora::chanmath {

using automation::Reading;
using automation::Source;

Worker::Worker(dataport::CDataportCtrl& port, std::function<void(float)> take_mean)
    : CCustomThreadDataport(port), take_mean_(std::move(take_mean)), output_(port) {}

void Worker::Configure(const frame::ChannelList& channels, int channel_a, int channel_b, const Formula& formula,
                       const frame::ChannelDescription& result) {
  const Hold hold(*this);
  a_ = Source::Of(channels, channel_a);
  b_ = Source::Of(channels, channel_b, channels[channel_b].rate_hz >= 10 * a_.rate_hz ? 1 : 0);
  formula_ = formula;
  output_.Describe(result);

  const automation::Step step = automation::StepFor(std::min(a_.rate_hz, b_.rate_hz));
  if (!IsRunning() || step != clock_.step() || clock_.IsFarAheadOf(Now())) {
    clock_ = automation::BlockClock(step, Now());
    resampler_.Reset();
  }
  Resume();
}

void Worker::Restart() {
  const Hold hold(*this);
  if (!clock_.IsInStepWith(Now())) SetTime(Now());
}

void Worker::SetTime(double time_s) {
  const Hold hold(*this);
  clock_ = automation::BlockClock(clock_.step(), time_s);
  resampler_.Reset();
}

double Worker::Now() const {
  return std::max(port().CurrentTime(a_.channel), port().CurrentTime(b_.channel));
}

bool Worker::IsDue() const {
  return a_.HasReached(port(), clock_.EndTime()) && b_.HasReached(port(), clock_.EndTime());
}

Worker::Next Worker::RunPass() {
  const bool are_listed = a_.Follow(port()) && b_.Follow(port());
  if (!MarkInUse(a_.channel) || !MarkInUse(b_.channel)) return Next::kEnd;
  if (!are_listed || !IsDue()) return Next::kAfterPollInterval;
  if (a_.Count(clock_) == 0 || b_.Count(clock_) == 0) {
    clock_.Lengthen();
    return Next::kAtOnce;
  }

  const Reading reading = Compute();
  if (reading == Reading::kNotYet) return Next::kAfterPollInterval;
  const double end_s = clock_.EndTime();
  clock_.Advance();
  if (reading == Reading::kRefused) {
    clock_.SkipHalfwayTo(std::min(port().CurrentTime(a_.channel), port().CurrentTime(b_.channel)));
  }
  // What is skipped reads as NaN too, and a long gap is crossed without waiting for the server at each block.
  if (std::ranges::all_of(block_a_, [](float x) { return std::isnan(x); }) && IsDue()) return Next::kAtOnce;
  output_.Put(end_s, block_a_);
  take_mean_(static_cast<float>(dsp::Mean(block_a_)));
  return Next::kAtOnce;
}

Reading Worker::Compute() {
  const Reading a = a_.Read(port(), clock_.EndTime(), a_.Count(clock_), block_a_);
  const Reading b = b_.Read(port(), clock_.EndTime(), b_.Count(clock_), block_b_);
  if (a == Reading::kNotYet || b == Reading::kNotYet) return Reading::kNotYet;
  if (a == Reading::kRefused || b == Reading::kRefused) {
    std::ranges::fill(block_a_, std::numeric_limits<float>::quiet_NaN());
    resampler_.Reset();
    return Reading::kRefused;
  }
  formula_.Apply(block_a_, resampler_.Resample(block_b_, block_a_.size()));
  return Reading::kRead;
}

}  // namespace qelora::chanmath
