#include "automation/chanmath/worker.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/statistics.h"
#include "frame/aligned_read.h"

namespace qelora::chanmath {

using automation::Reading;
using automation::Source;

namespace {

/// So many samples of A may have to wait for B.
constexpr double kLongestWait = 10'000'000;

/// Whether B can be read at the moments of A's samples.
bool CanPair(float rate_a_hz, float rate_b_hz) {
  if (!(rate_a_hz > 0) || !(rate_b_hz > 0)) return true;  // It has yet to be described.
  return frame::ReadAheadTime(rate_b_hz, rate_a_hz, 0) * rate_a_hz <= kLongestWait &&
         frame::LongestAligned(rate_b_hz, rate_a_hz, 0) >= 1;
}

}  // namespace

Worker::Worker(dataport::CDataportCtrl& port, std::function<void(float)> take_mean)
    : CCustomThreadDataport(port), take_mean_(std::move(take_mean)), output_(port) {}

bool Worker::Configure(const frame::ChannelList& channels, int channel_a, int channel_b, const Formula& formula,
                       const frame::ChannelDescription& result) {
  const Hold hold(*this);
  const Source before = std::exchange(a_, Source::Of(channels, channel_a));
  b_ = Source::Of(channels, channel_b);
  const bool was_working = std::exchange(is_working_, CanPair(a_.rate_hz, b_.rate_hz)) && IsRunning();
  Resume();
  if (!is_working_) return false;

  formula_ = formula;
  output_.Describe(result);
  const bool has_new_signal = a_.ref != before.ref || a_.rate_hz != before.rate_hz;
  if (!was_working || has_new_signal || clock_.IsFarAheadOf(Now(), a_.rate_hz)) {
    BeginAt(automation::BlockClock(automation::StepFor(a_.rate_hz), Now()));
  }
  return true;
}

void Worker::KeepLiveDescription() {
  const Hold hold(*this);
  output_.KeepLiveDescription();
}

void Worker::Restart() {
  const Hold hold(*this);
  if (!clock_.IsInStepWith(Now())) SetTime(Now());
}

void Worker::SetTime(double time_s) {
  const Hold hold(*this);
  BeginAt(automation::BlockClock(clock_.step(), time_s));
}

void Worker::BeginAt(const automation::BlockClock& clock) {
  clock_ = clock;
  backlog_a_.StartAt(dataport::SampleAtTime(clock_.StartTime(), a_.rate_hz));
  results_.Clear();
}

double Worker::Now() const {
  return std::max(port().CurrentTime(a_.channel), port().CurrentTime(b_.channel));
}

bool Worker::HasSignal(Source& source) const {
  return source.Follow(port()) && !port().IsAway(source.channel) && !port().IsOwn(source.channel);
}

bool Worker::IsDue() const {
  const double end_s = clock_.EndTime();
  const double ahead_s = frame::ReadAheadTime(port(), b_.channel, a_.channel, 0);
  return backlog_a_.End() >= dataport::SampleAtTime(end_s, a_.rate_hz) &&
         b_.HasReached(port(), end_s + ahead_s - port().ClockLag(b_.channel, a_.channel, end_s));
}

Worker::Next Worker::RunPass() {
  const bool have_signals = HasSignal(a_) && HasSignal(b_);
  if (!MarkInUse(a_.channel) || !MarkInUse(b_.channel)) return Next::kEnd;
  if (!is_working_) return Next::kAfterPollInterval;

  // They may have come back within the last step.
  if (absence_.Note(!have_signals)) SetTime(Now() - (clock_.EndTime() - clock_.StartTime()));
  const std::size_t fresh = have_signals ? backlog_a_.Collect(port(), a_) : 0;
  results_.Continue(output_, a_.rate_hz, fresh);
  if (absence_.IsCertain() && results_.IsEmpty()) frame::PublishGaps(port(), port().WorkingTime());
  if (backlog_a_.Size() > 2 * kLongestWait) SetTime(Now());  // B has stopped.
  if (!have_signals) return Next::kAfterPollInterval;
  if (clock_.NoteSetBack(Now(), a_.rate_hz)) SetTime(Now());
  if (!IsDue()) {
    const Clock::time_point earliest = forecast_.NoteMissing(clock_.EndTime());
    return results_.IsEmpty() ? WaitUntil(earliest) : Next::kAfterPollInterval;
  }
  if (clock_.Count(a_.rate_hz) == 0) {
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
  take_mean_(static_cast<float>(dsp::Mean(block_a_)));
  results_.Add(dataport::SampleAtTime(end_s, a_.rate_hz), std::move(block_a_));
  return Next::kAtOnce;
}

Reading Worker::Compute() {
  const double end_s = clock_.EndTime();
  const std::int64_t count = clock_.Count(a_.rate_hz);
  const Reading b = ReadB(end_s, count);
  if (b == Reading::kNotYet) return Reading::kNotYet;
  backlog_a_.Release(dataport::SampleAtTime(end_s, a_.rate_hz), count, block_a_);
  if (b == Reading::kRefused) {
    std::ranges::fill(block_a_, std::numeric_limits<float>::quiet_NaN());
  } else {
    formula_.Apply(block_a_, block_b_);
    // As the clocks drift apart B leaps now and then, and no reader must join the two.
    const auto lag_s = [&](double at_s) { return port().ClockLag(b_.channel, a_.channel, at_s); };
    if (lag_s(clock_.StartTime()) != lag_s(end_s)) block_a_.front() = std::numeric_limits<float>::quiet_NaN();
  }
  return b;
}

Reading Worker::ReadB(double end_s, std::size_t count) {
  block_b_.resize(count);
  int result = frame::ReadAligned(port(), b_.channel, a_.channel, 0, end_s, block_b_);
  for (const Source* source : {&a_, &b_}) {
    result = dataport::ChannelCursor(port(), source->channel, source->ref).Checked(result);
  }
  if (result == dataport::ReadCode::kNotWrittenYet) return Reading::kNotYet;
  return result < 0 ? Reading::kRefused : Reading::kRead;
}

}  // namespace qelora::chanmath
