#include "frame/multi_reader.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace qelora::frame {
namespace {

using dataport::ChannelKind;
using dataport::SampleAtTime;

bool IsReadable(std::optional<ChannelKind> kind) {
  return kind && kind != ChannelKind::kSwitchedOff && kind != ChannelKind::kGone &&
         kind != ChannelKind::kOtherPublished;
}

/// How many steps to pass over when the ring has overwritten the record's block.
std::int64_t LostSteps(dataport::CDataportCtrl& port, const ChannelRecord& record, double step_s) {
  if (record.result != dataport::ReadCode::kOverwritten) return 0;
  // Halfway to the newest block: right at the ring's oldest end the next read would be refused too.
  const double behind_s = port.CurrentTime(record.channel) - record.block_time_s;
  return std::max<std::int64_t>(static_cast<std::int64_t>(behind_s / step_s / 2), 0);
}

}  // namespace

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
  const std::optional<int> id = port().ChannelId(channel);
  record.channel = channel;
  record.channel_id = id.value_or(kUnknownChannelId);
  record.used = record.enabled = id.has_value();
  Describe(record);
  return record.used;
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
    record.channel = port().FindChannelById(record.channel_id).value_or(-1);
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
  // A record without a channel must not send the others back to time zero.
  const double now_s = port().CurrentTime(port().ChannelId(channel) ? channel : 0);
  for (TimeBase* base : {&fast_, &slow_}) base->Restart(FirstBlockEnd(rule, now_s, base->step_s));
}

void CThreadDataportmulti::SetTime(double end_s) {
  const Hold hold(*this);
  for (TimeBase* base : {&fast_, &slow_}) base->Restart(end_s);
}

CThreadDataportmulti::Next CThreadDataportmulti::RunPass() {
  bool any_active = false;
  for (ChannelRecord& record : records_) {
    if (record.IsActive() && record.slow && !slow_enabled_) record.enabled = false;
    if (!record.IsActive()) continue;
    // The list shifts before its event comes. A channel that has left it stays the business of `ResolveChannels`.
    if (HasMoved(record)) record.channel = port().FindChannelById(record.channel_id).value_or(record.channel);
    if (!MarkInUse(record.channel)) return Next::kEnd;
    any_active = true;
  }
  if (!any_active && !MarkInUse(0)) return Next::kEnd;

  const bool fast_due = IsDue(false);
  const bool slow_due = slow_enabled_ && IsDue(true);
  if (fast_due) ReadRecords(false);
  if (slow_due) ReadRecords(true);
  return fast_due || slow_due ? Next::kAtOnce : Next::kAfterPollInterval;
}

bool CThreadDataportmulti::HasMoved(const ChannelRecord& record) const {
  return port().ChannelId(record.channel) != record.channel_id;
}

bool CThreadDataportmulti::IsDue(bool slow) {
  const double end_s = (slow ? slow_ : fast_).NextEnd();
  const auto has_reached = [&](int channel) {
    const std::int64_t now = port().CurrentSample(channel);
    return now >= 0 && now >= SampleAtTime(end_s, port().Frequency(channel));
  };
  bool any = false;
  for (const ChannelRecord& record : records_) {
    if (!record.IsActive() || record.slow != slow) continue;
    if (!has_reached(record.channel)) return false;
    any = true;
  }
  // A time base without records keeps pace with channel 0.
  return any || has_reached(0);
}

void CThreadDataportmulti::ReadRecords(bool slow) {
  TimeBase& base = slow ? slow_ : fast_;
  const double end_s = base.NextEnd();
  const double start_s = base.LastEnd();
  ++base.steps;
  std::optional<std::int64_t> lost_steps;
  for (int index = 0; index < RecordCount(); ++index) {
    ChannelRecord& record = records_[index];
    if (!record.IsActive() || record.slow != slow) continue;
    if (!slow && record.decade == 0) {
      // Where a step is no whole number of samples the length varies by one, so that the blocks still join.
      const float rate_hz = port().Frequency(record.channel);
      Resize(record, static_cast<double>(SampleAtTime(end_s, rate_hz) - SampleAtTime(start_s, rate_hz)));
    }
    if (!slow || record.slow_read) {
      record.result = port().GetData(record.channel, record.decade, end_s, record.buffer);
      record.block_time_s = end_s;
      const std::int64_t lost = LostSteps(port(), record, base.step_s);
      lost_steps = std::min(lost_steps.value_or(lost), lost);
    }
    if (handler_ && !HasMoved(record)) handler_(record, index);
  }
  base.steps += lost_steps.value_or(0);
  if (after_step_) after_step_();
}

bool CThreadDataportmulti::SetEnabled(int index, bool enabled) {
  const Hold hold(*this);
  if (index < 0 || index >= RecordCount()) return false;
  records_[index].enabled = enabled;
  return true;
}

void CThreadDataportmulti::Describe(ChannelRecord& record) const {
  record.valid = record.used && IsReadable(port().Kind(record.channel));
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
