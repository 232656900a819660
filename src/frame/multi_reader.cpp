#include "frame/multi_reader.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "frame/aligned_read.h"
#include "frame/result_channel.h"

namespace qelora::frame {

using dataport::ReadCode;
using dataport::SampleAtTime;

CThreadDataportmulti::~CThreadDataportmulti() {
  Stop();
}

bool CThreadDataportmulti::Create(int count, Handler handler, std::function<void()> after_step) {
  if (count < 1 || count > kMostRecords) return false;
  Pause();
  handler_ = std::move(handler);
  after_step_ = std::move(after_step);
  records_.assign(count, {});
  current_ = 0;
  return true;
}

int CThreadDataportmulti::AddChannel(int channel) {
  const Hold hold(*this);
  if (RecordCount() >= kMostRecords) return kListFull;
  current_ = RecordCount();
  records_.emplace_back();
  return SetChannel(channel) ? 0 : kNoSuchChannel;
}

bool CThreadDataportmulti::SetChannel(int channel) {
  const Hold hold(*this);
  if (records_.empty()) return false;
  ChannelRecord& record = records_[current_];
  record.cursor = CursorOn(channel);
  record.channel = record.cursor.IsInPlace() ? record.cursor.index() : -1;
  record.used = record.enabled = record.cursor.ref().has_value();
  Describe(record);
  return record.used;
}

void CThreadDataportmulti::AwaitChannel(const dataport::ChannelRef& channel) {
  SetChannel(-1);
  const Hold hold(*this);
  records_[current_].cursor = {port(), channel};
  records_[current_].used = records_[current_].enabled = true;
}

bool CThreadDataportmulti::SelectRecord(int index) {
  if (index < 0 || index >= RecordCount()) return false;
  current_ = index;
  return true;
}

void CThreadDataportmulti::ResolveChannels() {
  const Hold hold(*this);
  for (ChannelRecord& record : records_) {
    if (!record.used) continue;
    record.channel = record.cursor.Follow() ? record.cursor.index() : -1;
    Describe(record);
  }
}

ChannelRecord CThreadDataportmulti::Record(int index) const {
  const Hold hold(*this);
  return index >= 0 && index < RecordCount() ? records_[index] : ChannelRecord{};
}

void CThreadDataportmulti::SetStep(double step_s) {
  ChangeStep(fast_, std::round(step_s * 10) / 10);
}

void CThreadDataportmulti::EnableSlow(double step_s) {
  const Hold hold(*this);
  slow_enabled_ = true;
  ChangeStep(slow_, step_s);
}

void CThreadDataportmulti::SyncTime(int channel, StartRule rule) {
  const Hold hold(*this);
  start_rule_ = rule;
  // A record without a channel must not send the others back to time zero.
  const double now_s = port().CurrentTime(port().ChannelId(channel) ? channel : 0, 0);
  for (TimeBase* base : {&fast_, &slow_}) base->Restart(FirstBlockEnd(rule, now_s, base->step_s));
}

void CThreadDataportmulti::SetTime(double end_s) {
  const Hold hold(*this);
  for (TimeBase* base : {&fast_, &slow_}) base->Restart(end_s);
}

void CThreadDataportmulti::BeginAnew() {
  SyncTime(0, start_rule_);
  fast_.is_set_back = slow_.is_set_back = true;
}

CThreadDataportmulti::Next CThreadDataportmulti::RunPass() {
  bool any_active = false;
  for (ChannelRecord& record : records_) {
    if (record.IsActive() && record.slow && !slow_enabled_) record.enabled = false;
    if (!record.IsActive()) continue;
    // The list shifts before its event comes. A channel that has left it stays the business of `ResolveChannels`.
    if (record.cursor.Follow()) record.channel = record.cursor.index();
    if (!MarkInUse(record.channel)) return Next::kEnd;
    any_active = true;
  }
  if (!any_active) {
    if (!MarkInUse(0)) return Next::kEnd;
    PublishGaps(port(), port().WorkingTime());
  }

  const bool fast_due = IsDue(false);
  const bool slow_due = slow_enabled_ && IsDue(true);
  const bool fast_served = fast_due && ServeStep(false);
  const bool slow_served = slow_due && ServeStep(true);
  if (fast_served || slow_served) return Next::kAtOnce;
  if (!any_active) return Next::kAfterPollInterval;
  const Clock::time_point fast = fast_.forecast.NoteMissing(fast_.NextEnd());
  return WaitUntil(slow_enabled_ ? std::min(fast, slow_.forecast.NoteMissing(slow_.NextEnd())) : fast);
}

bool CThreadDataportmulti::IsDue(bool slow) {
  TimeBase& base = slow ? slow_ : fast_;
  const double end_s = base.NextEnd();
  // A slow clock must not hold the others back until their rings have no more of that time.
  const auto has_reached = [&](const dataport::ChannelCursor& cursor) {
    const double lag_s = port().ClockLag(cursor.index(), 0, end_s);
    const bool has = cursor.HasReached(SampleAtTime(end_s - lag_s, cursor.RateHz()));
    if (!has) FollowSetBack(base, cursor);
    return has;
  };
  bool any = false;
  for (const ChannelRecord& record : records_) {
    if (!record.IsActive() || record.slow != slow || !record.cursor.IsInPlace()) continue;
    if (!has_reached(record.cursor)) return false;
    any = true;
  }
  // A time base without records keeps pace with channel 0.
  return any || has_reached({port(), 0});
}

void CThreadDataportmulti::FollowSetBack(TimeBase& base, const dataport::ChannelCursor& missing) {
  const double now_s = port().CurrentTime(missing.index(), 0);
  // A step ends up to half a sample ahead of its channel.
  const double lead_s = kLongestLeadS + 0.5 / missing.RateHz();
  const bool is_out_of_reach = now_s > 0 && base.LastEnd() > now_s + lead_s;
  base.polls_out_of_reach = is_out_of_reach ? base.polls_out_of_reach + 1 : 0;
  if (base.polls_out_of_reach < kPollsUntilSetBack) return;
  base.Restart(FirstBlockEnd(start_rule_, now_s, base.step_s));
  base.is_set_back = true;
}

bool CThreadDataportmulti::ServeStep(bool slow) {
  TimeBase& base = slow ? slow_ : fast_;
  const double end_s = base.NextEnd();
  std::optional<std::int64_t> lost_steps;
  for (ChannelRecord& record : records_) {
    if (!record.IsActive() || record.slow != slow || !record.cursor.IsInPlace()) continue;
    const float rate_hz = record.cursor.RateHz();
    const double lag_s = port().ClockLag(record.cursor.index(), 0, end_s);
    const std::int64_t end = SampleAtTime(end_s - lag_s, rate_hz);
    if (!slow && record.decade == 0) {
      // Where a step is no whole number of samples, or the lag has changed, the length varies, so that the blocks still
      // join.
      const double last_end_s = base.LastEnd() - lag_s;
      const bool joins = std::abs(record.block_time_s - last_end_s) < base.step_s / 2;
      Resize(record, static_cast<double>(end - SampleAtTime(joins ? record.block_time_s : last_end_s, rate_hz)));
    }
    if (slow && !record.slow_read) continue;
    record.result = record.cursor.Read(record.decade, end, record.buffer);
    // The channel's time, or the list, has changed since `IsDue`: no block is lost.
    if (record.result == ReadCode::kNotWrittenYet) return false;
    // It does not join what came before.
    if (base.is_set_back && record.result == 0) record.result = ReadCode::kHasNan;
    record.block_time_s = end_s - lag_s;
    const bool is_overtaken = record.result == ReadCode::kOverwritten;
    const std::int64_t newest = is_overtaken ? port().CurrentSample(record.channel) : end;
    const std::int64_t lost = dataport::StepsToMiddle(end, newest, WholeSamples(base.step_s * rate_hz));
    lost_steps = std::min(lost_steps.value_or(lost), lost);
  }

  base.is_set_back = false;
  base.steps += 1 + lost_steps.value_or(0);
  for (int index = 0; index < RecordCount(); ++index) {
    ChannelRecord& record = records_[index];
    if (handler_ && record.IsActive() && record.slow == slow && record.cursor.IsInPlace()) handler_(record, index);
  }
  if (after_step_) after_step_();
  return true;
}

bool CThreadDataportmulti::SetEnabled(int index, bool enabled) {
  const Hold hold(*this);
  if (index < 0 || index >= RecordCount()) return false;
  records_[index].enabled = enabled;
  return true;
}

void CThreadDataportmulti::Describe(ChannelRecord& record) const {
  record.valid = record.used && port().IsInService(record.channel);
  if (!record.valid) return;
  const float rate_hz = port().Frequency(record.channel);
  record.slow = rate_hz < kSlowBelowHz;
  Resize(record, record.slow ? std::ceil(rate_hz * static_cast<float>(slow_.step_s))
                             : static_cast<float>(rate_hz * fast_.step_s));
}

void CThreadDataportmulti::Resize(ChannelRecord& record, double samples) const {
  const int limit = std::max(port().BufferSize() / 2, 1);
  record.buffer.resize(samples < limit ? static_cast<int>(samples) : limit);
}

void CThreadDataportmulti::ChangeStep(TimeBase& base, double step_s) {
  if (!(step_s > 0) || step_s == base.step_s) return;
  const Hold hold(*this);
  base = {step_s, base.NextEnd()};
  for (ChannelRecord& record : records_) Describe(record);
}

}  // namespace qelora::frame
