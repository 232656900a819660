#include "graphs/stripchart/row_reader.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::stripchart {
namespace {

constexpr std::chrono::milliseconds kPollInterval{40};
/// By the clock of the first module all rows are compared.
constexpr int kLead = 0;

RecordingPlan PlanRecording(const Settings& settings, const frame::ChannelList& channels) {
  RecordingPlan plan{.rows = {}, .interval_s = settings.IntervalSeconds(), .reference_hz = settings.reference_hz};
  for (int row = 0; row < settings.rows.count; ++row) {
    const frame::ChannelInfo& channel = channels[settings.rows.channels[row]];
    plan.rows.push_back({settings.rows.kinds[row], channel.Ref(), channel.rate_hz, channel.max_level, channel.min_level,
                         channel.reference, -channel.middle});
  }
  return plan;
}

}  // namespace

RowReader::RowReader(dataport::CDataportCtrl& port, Handler handler)
    : CCustomThreadDataport(port), handler_(std::move(handler)) {
  SetPollInterval(kPollInterval);
}

void RowReader::Start(const Settings& settings, const frame::ChannelList& channels) {
  const Hold hold(*this);
  RecordingPlan plan = PlanRecording(settings, channels);
  const double time_zero_s = port().GetStartTime();
  const bool is_for_record = port().IsFileGPS() != 0;
  // What has changed since the last pass may be as the new plan says, unlike the samples before it.
  if (is_for_record == is_for_record_) LookAtScales();
  if (plan != plan_ || time_zero_s != time_zero_s_ || is_for_record != is_for_record_) recorder_.reset();
  plan_ = std::move(plan);
  time_zero_s_ = time_zero_s;
  // Live signals that have begun anew meanwhile are recorded from their start. A record can begin anywhere.
  if (is_for_record != std::exchange(is_for_record_, is_for_record)) recorded_s_ = LiveStart();
  channels_.clear();
  for (int row = 0; row < settings.rows.count; ++row) {
    const int channel = settings.rows.channels[row];
    channels_.emplace_back(port(), channel, channels[channel].Ref());
  }
  FollowServerTime();
  if (recorded_s_) recorded_s_ = std::max(*recorded_s_, rescaled_s_);
  is_rescaled_ = false;
  met_ = plan_.rows;
  if (!recorder_) recorder_.emplace(plan_, static_cast<RowSignals&>(*this), recorded_s_);
  forecasts_.assign(channels_.size(), {});
  Resume();
}

void RowReader::ForgetIntervals() {
  const Hold hold(*this);
  if (!is_for_record_) HandOverRest();
  recorder_.reset();
  awaits_playback_ = true;
}

void RowReader::HandOverRest() {
  if (!recorder_ || (awaits_playback_ && is_for_record_)) return;
  while (std::optional<IntervalPoints> points = recorder_->TakeRest()) HandOver(std::move(*points));
}

void RowReader::HandOverLost(const Settings& settings, const frame::ChannelList& channels) {
  const Hold hold(*this);
  if (!recorder_ || is_for_record_ || PlanRecording(settings, channels) == plan_) return;
  // Another recorder begins no earlier than the rows' present scales.
  const auto take = [&] {
    return recorder_->RecordedTime() < rescaled_s_ ? recorder_->TakeRest() : recorder_->TakeLost();
  };
  while (std::optional<IntervalPoints> points = take()) {
    NoteRecorded(recorder_->RecordedTime());
    HandOver(std::move(*points));
  }
}

void RowReader::SetTime(double time_s) {
  const Hold hold(*this);
  FollowServerTime();
  // Only playback moves the time. When this comes late, it may be over, or have gone on.
  if (recorder_ && port().IsFileGPS()) GoOnFrom(std::max(time_s, recorded_s_.value_or(0)));
}

RowReader::Next RowReader::RunPass() {
  if (!recorder_) return Next::kPause;
  FollowServerTime();
  for (dataport::ChannelCursor& channel : channels_) {
    channel.Follow();
    if (!MarkInUse(channel.index())) return Next::kEnd;
  }
  // The server tells of a record up to a second after its time has become the record's, which may still stand where an
  // earlier one was left. Counted in it, the rows would get gaps for seconds that they have points for.
  if ((port().IsFileGPS() != 0) != is_for_record_) return Next::kAfterPollInterval;
  LookAtScales();
  if (AwaitsNewPlan()) return Next::kAfterPollInterval;
  const bool is_behind = recorder_->Advance();
  advanced_at_ = Clock::now();
  while (std::optional<IntervalPoints> points = recorder_->TakePoints()) {
    NoteRecorded(recorder_->RecordedTime());
    // The rows count from a whole second, and playback may begin within it.
    awaits_playback_ = awaits_playback_ && is_for_record_ &&
                       std::ranges::all_of(points->values, [](float value) { return std::isnan(value); });
    if (!awaits_playback_) HandOver(std::move(*points));
  }
  if (is_behind) return Next::kAtOnce;
  Clock::time_point earliest = Clock::time_point::max();
  for (int row = 0; row < std::ssize(forecasts_); ++row) {
    earliest = std::min(earliest, forecasts_[row].NoteMissing(recorder_->NextEnd(row)));
  }
  return WaitUntil(earliest);
}

void RowReader::FollowServerTime() {
  // Playback waits for its readers, so only a seek moves it on by as much between two passes.
  constexpr double kShortestLeapS = 1;
  constexpr double kLargestCorrectionS = 0.05;
  const double before_s = std::exchange(server_time_s_, ServerTime());
  if (server_time_s_ < before_s - kLargestCorrectionS) {
    if (!is_for_record_) HandOverRest();
    recorded_s_ = LiveStart();
    rescaled_s_ = 0;
    is_rescaled_ = false;
    scaled_s_.clear();
    met_ = plan_.rows;
  }
  if (recorder_ && is_for_record_ && server_time_s_ > before_s + kShortestLeapS) {
    GoOnFrom(std::floor(server_time_s_));  // The event will tell whole seconds too.
  }
}

void RowReader::LookAtScales() {
  for (dataport::ChannelCursor& channel : channels_) channel.Follow();
  for (int row = 0; row < std::ssize(channels_); ++row) NewestTime(row);
}

bool RowReader::AwaitsNewPlan() {
  constexpr double kLongestWaitS = 5;
  return is_rescaled_ && ServerTime() < rescaled_s_ + kLongestWaitS;
}

void RowReader::GoOnFrom(double time_s) {
  recorder_->StartAt(time_s);
  recorded_s_ = time_s;
  awaits_playback_ = true;
}

void RowReader::NoteRecorded(double time_s) {
  // After a seek the rows go on where playback was, until its event arrives.
  constexpr double kPlayedAheadS = 0.2;
  if (!is_for_record_ || time_s < ServerTime() + kPlayedAheadS) recorded_s_ = time_s;
}

void RowReader::HandOver(IntervalPoints points) {
  // That can be long ago: without a server there are no passes.
  points.age_s += std::chrono::duration<double>(Clock::now() - advanced_at_).count();
  handler_(std::move(points));
}

std::optional<double> RowReader::NewestTime(int row) {
  const dataport::ChannelCursor& channel = channels_[row];
  // Asked first: a new scale is told before its first sample.
  const double time_s = port().CurrentTime(channel.index());
  const double lead_s = port().CurrentTime(channel.index(), kLead);
  RowPlan present = plan_.rows[row];
  present.channel = port().Ref(channel.index()).value_or(dataport::ChannelRef());
  present.rate_hz = channel.RateHz();
  present.max_level = port().MaxLevel(channel.index());
  present.shift = port().ShifLevel(channel.index());
  if (!channel.IsInPlace()) return std::nullopt;
  FollowClock(channel, lead_s);
  // A new rate or sensitivity makes a new plan. Until then blocks would end at the wrong samples, and the points stand
  // under the old unit. The plan is for the last one of several.
  if (std::exchange(met_[row], present) != present) {
    if (!std::exchange(is_rescaled_, true)) {
      rescaled_s_ = port().CurrentTime(channel.index(), kLead) - ClockAhead(row);
    }
    if (channel.ref()) scaled_s_[channel.ref()->number] = port().CurrentTime(channel.index());
  } else if (const auto scaled = ScaledTime(row); scaled != scaled_s_.end() && time_s >= 0) {
    // While modules come and go, samples may be counted at another one's rate for a moment: minutes ahead.
    scaled->second = std::min(scaled->second, time_s);
  }
  if (present != plan_.rows[row] || !port().IsInService(channel.index()) || time_s < 0) return std::nullopt;
  return lead_s - ClockAhead(row);
}

void RowReader::FollowClock(const dataport::ChannelCursor& channel, double newest_s) {
  // One without samples stands at zero.
  if (!is_for_record_ && channel.ref() && newest_s > 0) {
    clocks_.Follow(channel.ref()->number, newest_s, ServerTime());
  }
}

double RowReader::ClockAhead(int row) const {
  const std::optional<dataport::ChannelRef>& channel = channels_[row].ref();
  return channel && !is_for_record_ ? clocks_.AheadOf(channel->number) : 0;
}

std::map<std::int32_t, double>::iterator RowReader::ScaledTime(int row) {
  const dataport::ChannelCursor& channel = channels_[row];
  return channel.ref() ? scaled_s_.find(channel.ref()->number) : scaled_s_.end();
}

double RowReader::OriginTime(int row) {
  const double origin_s = port().OriginTime(channels_[row].index());
  const auto scaled = ScaledTime(row);
  const double own_s = scaled != scaled_s_.end() ? std::max(origin_s, scaled->second) : origin_s;
  return own_s + port().ClockLag(channels_[row].index(), kLead, own_s) - ClockAhead(row);
}

double RowReader::ClockLoss(int row) {
  const std::optional<dataport::ChannelRef>& channel = channels_[row].ref();
  return channel && !is_for_record_ ? clocks_.LossOf(channel->number) : 0;
}

RowSignals::Read RowReader::ReadBlock(int row, int decade, std::int64_t& end, std::span<float> block) {
  const dataport::ChannelCursor& channel = channels_[row];
  const double ahead_s = ClockAhead(row);
  const double lead_s = dataport::TimeOfSample(end, channel.RateHz()) + ahead_s;
  end += dataport::SampleAtTime(ahead_s - port().ClockLag(channel.index(), kLead, lead_s), channel.RateHz());
  switch (channel.Read(decade, end, block)) {
    case dataport::Code::kOk:
      return Read::kDone;
    case dataport::ReadCode::kHasNan:
      return Read::kHasGap;
    case dataport::ReadCode::kNotWrittenYet:
      return Read::kNotYet;
    default:
      return Read::kLost;
  }
}

}  // namespace qelora::stripchart
