#include "frame/block_reader.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "frame/result_channel.h"

namespace qelora::frame {
namespace {

using dataport::ReadCode;
using dataport::SampleAtTime;
using dataport::TimeOfSample;
using server::kReadableRingShare;

/// For a channel that need not be there.
constexpr double kLongestWaitS = 1;

}  // namespace

CThreadDataport::~CThreadDataport() {
  Stop();
}

dataport::ChannelCursor CThreadDataport::CursorInList(int channel) const {
  return CursorOn(std::clamp(channel, 0, std::max(CountListed() - 1, 0)));
}

BlockShape CThreadDataport::Prepare(ReadPlan plan) {
  Pause();
  plan_ = std::move(plan);
  if (plan_.channels.empty()) plan_.channels = {0};
  const std::vector<dataport::ChannelCursor> before = std::exchange(cursors_, {});
  for (const int channel : plan_.channels) cursors_.push_back(CursorInList(channel));
  std::vector<ChannelScale> scales;
  for (const dataport::ChannelCursor& cursor : cursors_) scales.push_back(ChannelScale::Of(port(), cursor.index()));
  std::swap(scales, scales_);
  if (!std::ranges::equal(cursors_, before, {}, &dataport::ChannelCursor::ref, &dataport::ChannelCursor::ref)) {
    NoteLoss(false);
    rescaled_s_ = 0;
  } else if (scales != scales_) {
    rescaled_s_ = port().CurrentTime(Pace().index());
  }
  is_silent_.assign(cursors_.size(), false);
  absence_ = {};
  plan_.decade = std::clamp(plan_.decade, 0, server::kDecades - 1);
  decade_factor_ = server::kDecadeFactors[plan_.decade];

  const float rate_hz = RateOf(cursors_.front());
  const std::int64_t decade_step = plan_.step > 0 ? plan_.step : WholeSamples(plan_.step_s * rate_hz / decade_factor_);
  const bool joined = plan_.length <= 0;
  shape_.step = joined || plan_.step > 0 ? decade_step * decade_factor_ : WholeSamples(plan_.step_s * rate_hz);
  lead_ = {.rate_hz = rate_hz};
  TakeRate(rate_hz);
  SetBlockSize(joined ? std::min<std::int64_t>(decade_step, std::numeric_limits<int>::max()) : plan_.length);
  return shape_;
}

void CThreadDataport::Start(Handler handler) {
  const Hold hold(*this);
  handler_ = std::move(handler);
  SyncTime();
  Resume();
}

BlockShape CThreadDataport::Start(ReadPlan plan, Handler handler) {
  const BlockShape shape = Prepare(std::move(plan));
  Start(std::move(handler));
  return shape;
}

bool CThreadDataport::IsOn(std::span<const int> channels) const {
  const Hold hold(*this);
  return std::ranges::equal(cursors_, channels, [this](const dataport::ChannelCursor& cursor, int channel) {
    return cursor.ref() == CursorInList(channel).ref();
  });
}

void CThreadDataport::SyncTime() {
  const Hold hold(*this);
  if (cursors_.empty()) return;
  const double now_s = port().CurrentTime(Pace().index());
  double end_s = FirstBlockEnd(plan_.start, now_s, shape_.step_s);
  // Where the time has been set back since, all that follows is in the new scale too.
  rescaled_s_ = std::min(rescaled_s_, std::max(now_s, 0.0));
  if (rescaled_s_ > 0) {
    const double missing_s = rescaled_s_ + shape_.length / shape_.rate_hz - end_s;
    end_s += std::ceil(std::max(missing_s / shape_.step_s, 0.0)) * shape_.step_s;
  }
  SetTime(end_s);
}

void CThreadDataport::SetTime(double end_s) {
  const Hold hold(*this);
  next_end_ = SampleAtTime(end_s, full_rate_hz_);
  const std::int64_t earliest = plan_.pad_start ? 0 : std::int64_t{shape_.length} * decade_factor_;
  if (next_end_ < earliest && shape_.step > 0) {
    next_end_ += (earliest - next_end_ + shape_.step - 1) / shape_.step * shape_.step;
  }
  due_end_ = kNothingDue;
  polls_out_of_reach_ = 0;
  continues_ = false;
}

bool CThreadDataport::RepeatIfShifted() {
  const Hold hold(*this);
  bool is_shifted = false;
  for (std::size_t i = 0; i < cursors_.size(); ++i) is_shifted |= !is_silent_[i] && !cursors_[i].IsInPlace();
  if (!is_shifted) return false;
  next_end_ = block_.end;
  due_end_ = kNothingDue;
  continues_ = block_.continues;
  return true;
}

bool CThreadDataport::SetBlockSize(int length) {
  if (length < 1) return false;
  const Hold hold(*this);
  double limit =
      std::min(port().BufferSize() * plan_.ring_share, port().DecadeBufferSize(plan_.decade) * kReadableRingShare);
  if (plan_.other_rates == OtherRates::kResample) {
    for (const dataport::ChannelCursor& cursor : cursors_) {
      limit = std::min(limit, LongestAligned(RateOf(cursor), RateOf(cursors_.front()), plan_.decade));
    }
  }
  shape_.length = std::min(length, std::max(static_cast<int>(limit), 1));
  return shape_.length == length;
}

bool CThreadDataport::MarkInUseIfPaused() {
  if (cursors_.empty() || IsRunning()) return false;
  const Hold hold(*this);
  for (const dataport::ChannelCursor& cursor : cursors_) MarkInUse(cursor.index());
  MarkInUse(0);  // A record may have fewer channels than the plan knows.
  return true;
}

CThreadDataport::Next CThreadDataport::RunPass() {
  if (!handler_ || cursors_.empty()) return Next::kPause;
  if (next_end_ > due_end_) {
    if (!Poll()) return Next::kEnd;
    if (next_end_ > due_end_) {
      if (absence_.IsCertain()) PublishGaps(port(), port().WorkingTime());
      if (due_end_ == kNothingDue || absence_.IsPossible() || polls_out_of_reach_ > 0) return Next::kAfterPollInterval;
      return WaitUntil(forecast_.NoteMissing(TimeOfSample(next_end_, full_rate_hz_)));
    }
  }
  ReadBlock();
  return due_end_ == kNothingDue ? Next::kAfterPollInterval : Next::kAtOnce;
}

bool CThreadDataport::Poll() {
  due_end_ = kNothingDue;
  const bool all_listed = FollowChannels();
  for (const dataport::ChannelCursor& cursor : cursors_) {
    if (!MarkInUse(cursor.index())) return false;
  }
  if (absence_.Note(IsAnyAway())) SyncTime();
  const auto is_own = [this](const dataport::ChannelCursor& cursor) { return port().IsOwn(cursor.index()); };
  if (absence_.IsCertain() || std::ranges::any_of(cursors_, is_own)) return true;

  lead_.Follow(port(), cursors_);
  double now_s = std::numeric_limits<double>::max();
  std::vector<double> reached_s;
  for (const dataport::ChannelCursor& cursor : cursors_) {
    const bool is_resampled = plan_.other_rates == OtherRates::kResample;
    const double ahead_s = is_resampled ? ReadAheadTime(port(), cursor.index(), lead_, plan_.decade) : 0;
    const double now_by_lead_s = port().CurrentTime(cursor.index(), lead_.clock, plan_.decade);
    reached_s.push_back(cursor.IsInPlace() ? now_by_lead_s - ahead_s : -1);
    if (!IsOptional(reached_s.size() - 1)) now_s = std::min(now_s, reached_s.back());
  }
  is_silent_.assign(cursors_.size(), false);
  for (std::size_t i = 0; i < cursors_.size(); ++i) {
    is_silent_[i] = IsOptional(i) && reached_s[i] < now_s - kLongestWaitS;
    if (!is_silent_[i]) now_s = std::min(now_s, reached_s[i]);
  }
  if (!all_listed || now_s < 0) return true;

  if (lead_.rate_hz != full_rate_hz_) {
    const double next_end_s = TimeOfSample(next_end_, full_rate_hz_);
    TakeRate(lead_.rate_hz);
    SetTime(next_end_s);
  }
  FollowSetBack();
  due_end_ = SampleAtTime(now_s, full_rate_hz_);
  if (TimeOfSample(due_end_, full_rate_hz_) > now_s) --due_end_;
  return true;
}

bool CThreadDataport::IsAnyAway() const {
  for (std::size_t i = 0; i < cursors_.size(); ++i) {
    const int index = cursors_[i].index();
    if (!IsOptional(i) && (!cursors_[i].IsInPlace() || port().IsAway(index) || port().IsOwn(index))) return true;
  }
  return false;
}

bool CThreadDataport::IsAnyValueless() const {
  for (std::size_t i = 0; i < cursors_.size(); ++i) {
    if (!IsOptional(i) && port().IsValueless(cursors_[i].index())) return true;
  }
  return false;
}

const dataport::ChannelCursor& CThreadDataport::Pace() const {
  std::size_t place = 0;
  while (place + 1 < cursors_.size() && IsOptional(place)) ++place;
  return cursors_[place];
}

void CThreadDataport::FollowSetBack() {
  const double now_s = port().CurrentTime(Pace().index());
  const std::int64_t lead = shape_.step + std::int64_t{shape_.length} * decade_factor_;
  const bool is_out_of_reach = now_s > 0 && TimeOfSample(next_end_ - lead, full_rate_hz_) > now_s + kLongestLeadS;
  polls_out_of_reach_ = is_out_of_reach ? polls_out_of_reach_ + 1 : 0;
  if (polls_out_of_reach_ == kPollsUntilSetBack) SyncTime();
}

bool CThreadDataport::FollowChannels() {
  bool all_listed = true;
  for (std::size_t i = 0; i < cursors_.size(); ++i) all_listed &= cursors_[i].Follow() || IsOptional(i);
  return all_listed;
}

void CThreadDataport::TakeRate(float full_rate_hz) {
  full_rate_hz_ = full_rate_hz;
  shape_.rate_hz = double{full_rate_hz} / decade_factor_;
  shape_.step_s = TimeOfSample(shape_.step, full_rate_hz);
}

void CThreadDataport::ReadBlock() {
  block_.channels.clear();
  for (const dataport::ChannelCursor& cursor : cursors_) block_.channels.push_back(cursor.index());
  block_.samples.resize(cursors_.size());
  block_.levels.assign(cursors_.size(), {});
  block_.shape = shape_;
  block_.origin = lead_.origin;
  block_.end = next_end_;
  block_.end_s = TimeOfSample(next_end_, full_rate_hz_);
  block_.scale_start_s = rescaled_s_ <= block_.end_s ? rescaled_s_ : 0;  // A record may have been set back since.
  block_.result = 0;
  block_.continues = continues_;
  block_.is_overtaken = false;
  for (std::size_t i = 0; i < cursors_.size(); ++i) {
    const auto lag_s = [&](double at_s) {
      return port().ClockLag(cursors_[i].index(), lead_.clock, at_s, plan_.decade);
    };
    if (lag_s(block_.end_s) != lag_s(TimeOfSample(next_end_ - shape_.step, full_rate_hz_))) block_.continues = false;
    if (is_silent_[i]) {
      block_.samples[i].assign(shape_.length, std::numeric_limits<float>::quiet_NaN());
      block_.result |= ReadCode::kHasNan;
      continue;
    }
    const int result = ReadChannel(cursors_[i], block_.samples[i]);
    block_.levels[i] = {port().MaxLevel(cursors_[i].index()), port().MinLevel(cursors_[i].index())};
    // After the next poll, which can be many blocks after the last one, the block is read anew.
    // The lead says at which moments the channels are read.
    const bool is_shifted = !cursors_[i].IsInPlace() || !lead_.IsInPlace(cursors_);
    if ((result == ReadCode::kNotWrittenYet && plan_.accept != Accept::kAll) || is_shifted) {
      due_end_ = kNothingDue;
      return;
    }
    block_.is_overtaken = block_.is_overtaken || result == ReadCode::kOverwritten;
    block_.result |= result;
  }

  const std::int64_t steps_to_middle = dataport::StepsToMiddle(next_end_, due_end_, shape_.step);
  const std::int64_t lost_steps = block_.is_overtaken ? steps_to_middle : 0;
  next_end_ += (1 + lost_steps) * shape_.step;
  const bool is_read = block_.result == 0 || (plan_.accept == Accept::kRead && block_.result == ReadCode::kHasNan);
  const bool accepted = plan_.accept == Accept::kAll || is_read;
  continues_ = accepted && block_.result == 0;
  // Most handlers make nothing at all of blocks without values.
  if (block_.result == ReadCode::kHasNan && IsAnyValueless()) PublishGaps(port(), block_.end_s - shape_.step_s);
  if (accepted) handler_(block_);
  if (cursors_.size() > 1 && (steps_to_middle == 0 || !block_.is_overtaken)) NoteLoss(block_.is_overtaken);
}

int CThreadDataport::ReadChannel(const dataport::ChannelCursor& cursor, std::vector<float>& samples) {
  if (plan_.other_rates == OtherRates::kKeep) {
    const double length = shape_.length * (double{cursor.RateHz()} / full_rate_hz_);
    samples.resize(std::min(WholeSamples(length), WholeSamples(port().BufferSize())));
    const double lag_s = port().ClockLag(cursor.index(), lead_.clock, block_.end_s, plan_.decade);
    return cursor.Read(plan_.decade, SampleAtTime(block_.end_s - lag_s, cursor.RateHz()), samples);
  }
  samples.resize(shape_.length);
  return cursor.Checked(ReadAligned(port(), cursor.index(), lead_, plan_.decade, block_.end_s, samples));
}

}  // namespace qelora::frame
