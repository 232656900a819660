#include "frame/block_reader.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "frame/aligned_read.h"

namespace qelora::frame {
namespace {

using dataport::ReadCode;
using dataport::SampleAtTime;
using dataport::TimeOfSample;
using server::kReadableRingShare;

/// A reader starts at most one block, one step and the start rule's rounding ahead of its channel.
constexpr double kLongestLeadS = 10;
/// A publisher that writes its last samples anew takes its channel's time back for a moment only.
constexpr int kPollsUntilSetBack = 50;

/// Whether the modules have not paused since the block began, and all channels had begun then or are padded.
bool IsWhole(const dataport::CDataportCtrl& port, const ReadPlan& plan, const Block& block) {
  const BlockShape& shape = block.shape;
  // A decade's block begins so much earlier than its time says, and may be read between its samples.
  const int early = plan.decade > 0 ? 2 * server::kDecadeLagSamples : 0;
  const double needed_s = (plan.pad_start ? shape.step_s : shape.length / shape.rate_hz) + early / shape.rate_hz;
  const double begin_s = block.end_s - needed_s;
  if (begin_s < block.comparable_since_s) return false;
  // What lies before a channel's first sample reads as silence. It begins anew when another module is plugged in.
  return plan.pad_start ||
         std::ranges::none_of(plan.channels, [&](int channel) { return begin_s < port.OriginTime(channel); });
}

}  // namespace

CThreadDataport::~CThreadDataport() {
  Stop();
}

BlockShape CThreadDataport::Prepare(ReadPlan plan) {
  Pause();
  plan_ = std::move(plan);
  if (plan_.channels.empty()) plan_.channels = {0};
  const std::vector<std::int32_t> ids_before = std::exchange(ids_, {});
  for (int& channel : plan_.channels) {
    channel = std::clamp(channel, 0, std::max(port().QuanChan() - 1, 0));
    ids_.push_back(port().ChannelId(channel).value_or(kUnknownChannelId));
  }
  if (ids_ != ids_before) NoteLoss(false);
  plan_.decade = std::clamp(plan_.decade, 0, server::kDecades - 1);
  decade_factor_ = server::kDecadeFactors[plan_.decade];

  const float rate_hz = port().Frequency(plan_.channels.front());
  const std::int64_t decade_step = plan_.step > 0 ? plan_.step : WholeSamples(plan_.step_s * rate_hz / decade_factor_);
  const bool joined = plan_.length <= 0;
  shape_.step = joined || plan_.step > 0 ? decade_step * decade_factor_ : WholeSamples(plan_.step_s * rate_hz);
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

void CThreadDataport::SyncTime() {
  const Hold hold(*this);
  SetTime(FirstBlockEnd(plan_.start, port().CurrentTime(plan_.channels.front()), shape_.step_s));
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

bool CThreadDataport::SetBlockSize(int length) {
  if (length < 1) return false;
  const Hold hold(*this);
  double limit =
      std::min(port().BufferSize() * plan_.ring_share, port().DecadeBufferSize(plan_.decade) * kReadableRingShare);
  if (plan_.other_rates == OtherRates::kResample) {
    const float lead_rate_hz = port().Frequency(plan_.channels.front());
    for (const int channel : plan_.channels) {
      limit = std::min(limit, LongestAligned(port().Frequency(channel), lead_rate_hz, plan_.decade));
    }
  }
  shape_.length = std::min(length, std::max(static_cast<int>(limit), 1));
  return shape_.length == length;
}

bool CThreadDataport::MarkInUseIfPaused() {
  if (ids_.empty() || IsRunning()) return false;
  const Hold hold(*this);
  for (const int channel : plan_.channels) MarkInUse(channel);
  MarkInUse(0);  // A record may have fewer channels than the plan knows.
  return true;
}

CThreadDataport::Next CThreadDataport::RunPass() {
  if (!handler_ || ids_.empty()) return Next::kPause;
  if (next_end_ > due_end_) {
    if (!Poll()) return Next::kEnd;
    if (next_end_ > due_end_) return Next::kAfterPollInterval;
  }
  ReadBlock();
  return due_end_ == kNothingDue ? Next::kAfterPollInterval : Next::kAtOnce;
}

bool CThreadDataport::Poll() {
  due_end_ = kNothingDue;
  const bool all_listed = FollowChannels();
  for (const int channel : plan_.channels) {
    if (!MarkInUse(channel)) return false;
  }
  double now_s = std::numeric_limits<double>::max();
  const float rate_hz = port().Frequency(plan_.channels.front());
  for (const int channel : plan_.channels) {
    const bool is_resampled = plan_.other_rates == OtherRates::kResample;
    const double ahead_s = is_resampled ? ReadAheadTime(port(), channel, plan_.channels.front(), plan_.decade) : 0;
    now_s = std::min(now_s, port().CurrentTime(channel) - ahead_s);
  }
  if (!all_listed || now_s < 0) return true;

  if (rate_hz != full_rate_hz_) {
    const double next_end_s = TimeOfSample(next_end_, full_rate_hz_);
    TakeRate(rate_hz);
    SetTime(next_end_s);
  }
  FollowSetBack();
  due_end_ = SampleAtTime(now_s, full_rate_hz_);
  if (TimeOfSample(due_end_, full_rate_hz_) > now_s) --due_end_;
  return true;
}

void CThreadDataport::FollowSetBack() {
  const double now_s = port().CurrentTime(plan_.channels.front());
  const std::int64_t lead = shape_.step + std::int64_t{shape_.length} * decade_factor_;
  const bool is_out_of_reach = now_s > 0 && TimeOfSample(next_end_ - lead, full_rate_hz_) > now_s + kLongestLeadS;
  polls_out_of_reach_ = is_out_of_reach ? polls_out_of_reach_ + 1 : 0;
  if (polls_out_of_reach_ == kPollsUntilSetBack) SyncTime();
}

bool CThreadDataport::HasMoved(std::size_t place) const {
  return plan_.follow != Follow::kKeepIndex && ids_[place] != kUnknownChannelId &&
         port().ChannelId(plan_.channels[place]) != ids_[place];
}

bool CThreadDataport::FollowChannels() {
  for (std::size_t i = 0; i < ids_.size(); ++i) {
    if (!HasMoved(i)) continue;
    const std::optional<int> moved = ChannelList::Read(port()).Find(ids_[i], plan_.follow);
    if (!moved) return false;
    plan_.channels[i] = *moved;
  }
  return true;
}

void CThreadDataport::TakeRate(float full_rate_hz) {
  full_rate_hz_ = full_rate_hz;
  shape_.rate_hz = double{full_rate_hz} / decade_factor_;
  shape_.step_s = TimeOfSample(shape_.step, full_rate_hz);
}

void CThreadDataport::ReadBlock() {
  block_.channels = plan_.channels;
  block_.samples.resize(plan_.channels.size());
  block_.shape = shape_;
  block_.end = next_end_;
  block_.end_s = TimeOfSample(next_end_, full_rate_hz_);
  block_.result = 0;
  block_.continues = continues_;
  block_.is_overtaken = false;
  for (std::size_t i = 0; i < plan_.channels.size(); ++i) {
    const int result = ReadChannel(plan_.channels[i], block_.samples[i]);
    // A publisher that writes over its last samples takes its channel's time back for a moment, and the list may have
    // changed since the poll, which can be many blocks ago. After the next poll the block is read anew.
    if ((result == ReadCode::kNotWrittenYet && plan_.accept != Accept::kAll) || HasMoved(i)) {
      due_end_ = kNothingDue;
      return;
    }
    block_.is_overtaken = block_.is_overtaken || result == ReadCode::kOverwritten;
    block_.result |= result;
  }

  // Halfway to the newest block: right at the ring's oldest end the next read would be overtaken too.
  const std::int64_t steps_to_middle = (due_end_ - next_end_) / shape_.step / 2;
  const std::int64_t lost_steps = block_.is_overtaken ? steps_to_middle : 0;
  next_end_ += (1 + lost_steps) * shape_.step;
  block_.comparable_since_s = alignment_.Since(port(), plan_.channels);
  const bool is_read = block_.result == 0 || (plan_.accept == Accept::kRead && block_.result == ReadCode::kHasNan);
  const bool accepted = plan_.accept == Accept::kAll || (is_read && IsWhole(port(), plan_, block_));
  continues_ = accepted && lost_steps == 0;
  if (accepted) handler_(block_);
  if (plan_.channels.size() > 1 && (steps_to_middle == 0 || !block_.is_overtaken)) NoteLoss(block_.is_overtaken);
}

int CThreadDataport::ReadChannel(int channel, std::vector<float>& samples) {
  if (plan_.other_rates == OtherRates::kKeep) {
    const double length = shape_.length * (double{port().Frequency(channel)} / full_rate_hz_);
    samples.resize(std::min(WholeSamples(length), WholeSamples(port().BufferSize())));
    return port().GetData(channel, plan_.decade, block_.end_s, samples);
  }
  samples.resize(shape_.length);
  return ReadAligned(port(), channel, plan_.channels.front(), plan_.decade, block_.end_s, samples);
}

}  // namespace qelora::frame
