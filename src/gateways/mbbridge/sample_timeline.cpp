#include "gateways/mbbridge/sample_timeline.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "formats/time_code.h"

namespace qelora::mbbridge {
namespace {

using dataport::SampleAtTime;
using dataport::TimeOfSample;

/// Beyond the first a channel jumps to the server's time; beyond the second it creeps there.
constexpr double kFarOffS = 5;
constexpr double kSlightlyOffS = 1;
/// A line with many sensors takes a while to come round, and a slow sensor may be asked a little late. So long a
/// present value stands for the time since the last.
constexpr double kLongestStandS = 5;
constexpr double kLongestStandSamples = 2;
/// After a longer pause of the reads the sensor's memory may have run over.
constexpr double kLongestPauseS = 2;
/// One read tells the time of its samples to within one of them. In so many samples the reads come at all moments
/// between two, and tell it ten times as well.
constexpr double kSweepSamples = 10;
/// A busy computer may ask late, and nobody wants to wait long for a slow sensor.
constexpr double kLeastJudgementS = 0.1;
constexpr double kMostJudgementS = 2;
/// So far apart are the lags of punctual reads, in samples. A late request takes more from some.
constexpr double kLagRange = 0.9;
constexpr double kUsualLagWindowS = 5;
/// Of a usual sensor's clock. What changes faster is none.
constexpr double kMostDrift = 0.0002;
/// The server takes so much at once, and some more.
constexpr std::size_t kLongestPiece = 100'000;
/// A backlog is handed over at twice the speed at which it was made, since a table of pulses holds few seconds, and
/// what nobody has read yet must not be written over. So many samples are always little.
constexpr double kHandOverSpeed = 2;
constexpr double kLongestHandOverS = 0.3;
constexpr std::size_t kLeastHandOver = 20'000;
/// Only a sensor that sends faster than it says has more waiting.
constexpr std::size_t kMostWaiting = 4'000'000;
/// A longer gap separates two pieces.
constexpr std::int64_t kLongestGapInPiece = 100;

constexpr float kMissing = std::numeric_limits<float>::quiet_NaN();

/// Whole seconds of samples, at least the 100 in which a telegram can be recognised.
std::size_t TelegramWindow(double rate_hz) {
  constexpr double kLeastSamples = 100;
  constexpr double kMostSamples = 20'000;
  const double samples = std::round(std::ceil(kLeastSamples / rate_hz) * rate_hz);
  return static_cast<std::size_t>(std::clamp<double>(samples, kLeastSamples, kMostSamples));
}

}  // namespace

void SampleTimeline::Lags::Note(double lag_s) {
  least_s = std::min(least_s, lag_s);
  most_s = std::max(most_s, lag_s);
}

void SampleTimeline::Lags::Shift(double by_s) {
  least_s += by_s;
  most_s += by_s;
}

double SampleTimeline::Lags::Middle(float rate_hz) const {
  return most_s - std::min(most_s - least_s, kLagRange / rate_hz) / 2;
}

void SampleTimeline::UsualLag::Note(double time_s, double lag_s, float rate_hz) {
  if (const double window_s = time_s - since_s_; window_s > std::max(kUsualLagWindowS, 2 * kSweepSamples / rate_hz)) {
    const double middle_s = recent_.Middle(rate_hz);
    const double drift_s = kMostDrift * window_s;
    steady_s_ = std::clamp(middle_s, steady_s_ - drift_s, steady_s_ + drift_s);
    earlier_ = std::exchange(recent_, {lag_s, lag_s});
    since_s_ = time_s;
  }
  recent_.Note(lag_s);
}

void SampleTimeline::UsualLag::Shift(double by_s) {
  earlier_.Shift(by_s);
  recent_.Shift(by_s);
  steady_s_ += by_s;
}

SampleTimeline::Lags SampleTimeline::UsualLag::OfLate() const {
  return {std::min(earlier_.least_s, recent_.least_s), std::max(earlier_.most_s, recent_.most_s)};
}

SampleTimeline::SampleTimeline(float rate_hz, bool follows_server_clock)
    : rate_hz_(rate_hz), follows_server_clock_(follows_server_clock), telegram_window_(TelegramWindow(rate_hz)) {}

std::span<const PlacedSamples> SampleTimeline::Place(const SampleBatch& batch, ServerTime server) {
  lag_s_.reset();
  if (waiting_ && (batch.lost > 0 || waiting_->samples.size() > kMostWaiting)) waiting_.emplace();
  if (anchor_s_) LeaveGap(batch.lost);
  std::span<const float> unread = batch.samples;
  for (const SampleRead& read : batch.reads) {
    const std::span<const float> samples = unread.first(read.IsLoss() ? 0 : read.samples);
    TakeRead(read, samples, server);
    unread = unread.subspan(samples.size());
  }
  if (batch.mark) TakeMark(*batch.mark, server);
  const double judgement_s =
      anchor_s_ ? std::clamp(kSweepSamples / rate_hz_, kLeastJudgementS, kMostJudgementS) : kLeastJudgementS;
  if (waiting_ && (waiting_->is_told || server.now_s - waiting_->shown_s > judgement_s)) EndWaiting();
  if (!placed_.empty()) TakeTelegram(server);
  FollowServerClock();
  EndPiece();
  HandOver(server.now_s);
  return pieces_;
}

void SampleTimeline::HandOver(double now_s) {
  pieces_.clear();
  std::size_t waiting = 0;
  for (const PlacedSamples& piece : found_) waiting += piece.samples.size();
  for (; waiting > kMostWaiting; found_.pop_front()) waiting -= found_.front().samples.size();

  const double since_last_s = std::clamp(now_s - std::exchange(handed_over_s_, now_s), 0.0, kLongestHandOverS);
  std::size_t room = std::max(kLeastHandOver, static_cast<std::size_t>(kHandOverSpeed * since_last_s * rate_hz_));
  while (!found_.empty() && room > 0) {
    PlacedSamples& next = found_.front();
    const auto size = std::min({next.samples.size(), room, kLongestPiece});
    const auto end = next.samples.begin() + static_cast<std::ptrdiff_t>(size);
    pieces_.push_back({next.end_s - TimeOfSample(next.samples.end() - end, rate_hz_), {next.samples.begin(), end}});
    next.samples.erase(next.samples.begin(), end);
    if (next.samples.empty()) found_.pop_front();
    room -= size;
  }
}

void SampleTimeline::TakeRead(const SampleRead& read, std::span<const float> samples, ServerTime server) {
  const double time_s = server.Of(read.time);
  switch (read.kind) {
    using enum SampleRead::Kind;
    case kValue:
      return TakeValue(time_s, samples.front());
    case kPart:
    case kRest:
    case kStream:
      return TakeBlock(time_s, read.kind, samples);
    case kLost:
      has_lost_value_ = true;
      EndWaiting();
      if (!waiting_) waiting_.emplace();
      waiting_->losses.push_back({waiting_->samples.size(), time_s});
      return;
    case kTaken:
      return TakeKnownLoss(time_s, read.samples);
  }
}

/// The values lie where they were measured. One stands for the time since the last, but not for a break.
void SampleTimeline::TakeValue(double asked_s, float value) {
  waiting_.reset();
  const std::int64_t sample = SampleAtTime(asked_s, rate_hz_);
  if (!anchor_s_) MoveEndTo(TimeOfSample(sample - 1, rate_hz_));
  const std::int64_t since_last = sample - SampleAtTime(End(), rate_hz_);
  if (since_last <= 0) return;
  const bool is_break = std::exchange(has_lost_value_, false) ||
                        static_cast<double>(since_last - 1) > std::max(kLongestStandS * rate_hz_, kLongestStandSamples);
  if (is_break) {
    LeaveGap(since_last - 1);
    Append({&value, 1});
  } else {
    Append(std::vector<float>(since_last, value));
  }
}

void SampleTimeline::TakeBlock(double asked_s, SampleRead::Kind kind, std::span<const float> samples) {
  const bool is_stream = kind == SampleRead::Kind::kStream;
  const bool is_rest = is_stream ? IsStreamUpToDate(asked_s, samples.size()) : kind == SampleRead::Kind::kRest;
  const double pause_s = asked_s - std::exchange(last_read_s_, asked_s);
  if (is_rest && std::exchange(runs_over_, false)) {  // Only now is it certain again.
    EndPiece();
    anchor_s_.reset();
    if (waiting_) waiting_->starts.reset();
  }
  const bool is_after_pause = !anchor_s_ || pause_s > kLongestPauseS + 4 / rate_hz_ ||
                              (kind == SampleRead::Kind::kRest && IsCutShort(asked_s, samples.size()));
  if (!waiting_ && is_after_pause) waiting_.emplace();
  if (waiting_) waiting_->is_after_pause |= is_after_pause;
  WatchBacklog(pause_s, is_rest, samples.size());

  const bool ends_now = is_rest || runs_over_;
  if (waiting_) {
    waiting_->samples.insert(waiting_->samples.end(), samples.begin(), samples.end());
    waiting_->block = std::max(waiting_->block, samples.size());
    const double start_s = asked_s - TimeOfSample(std::ssize(waiting_->samples), rate_hz_);
    waiting_->earliest_start_s = std::min(waiting_->earliest_start_s, start_s);
    if (!ends_now || waiting_->is_told) return;
    if (!waiting_->starts) waiting_->shown_s = asked_s;
    if (is_stream) {  // A network only delays samples.
      waiting_->starts = {waiting_->earliest_start_s, waiting_->earliest_start_s};
    } else if (waiting_->starts) {
      waiting_->starts->Note(start_s);
    } else {
      waiting_->starts = {start_s, start_s};
    }
    return;
  }
  const double lag_s = asked_s - End() - TimeOfSample(std::ssize(samples), rate_hz_);
  if (runs_over_) LeaveGap(std::max<std::int64_t>(0, std::llround(lag_s * rate_hz_)));
  Append(samples);
  if (!is_rest) return;
  lag_s_ = lag_s;
  usual_lag_.Note(asked_s, lag_s, rate_hz_);
}

/// Whether the last read was so long before this one that it must have brought more: the sensor has been without power.
bool SampleTimeline::IsCutShort(double asked_s, std::size_t samples) const {
  constexpr double kJitterS = 0.01;
  constexpr double kJitterSamples = 0.1;
  const double lag_s = asked_s - End() - TimeOfSample(static_cast<std::int64_t>(samples), rate_hz_);
  const Lags usual = usual_lag_.OfLate();
  const double longest_s = std::max(usual.most_s, usual.least_s + TimeOfSample(1, rate_hz_));
  return lag_s > longest_s + kJitterS + kJitterSamples / rate_hz_;
}

/// A busy computer may read too slowly for a while, which costs no samples. But a new channel that gets not even half
/// of them, though no reply gets lost, need not wait.
void SampleTimeline::WatchBacklog(double pause_s, bool is_rest, std::size_t samples) {
  constexpr double kWindowS = 30;
  constexpr double kFirstWindowS = 5;
  if (has_marks_) return;  // Its blocks do not tell whether more waits, and the next mark counts what got lost.
  if (!is_rest) {
    if (std::isfinite(pause_s)) backlog_s_ += std::min(pause_s, kLongestPauseS);  // The first read ends none.
    backlog_read_ += static_cast<std::int64_t>(samples);
    const double read_s = TimeOfSample(backlog_read_, rate_hz_);
    const bool may_decide_early = !anchor_s_ && waiting_->losses.empty();
    if (may_decide_early && backlog_s_ > kFirstWindowS && read_s < backlog_s_ / 2) runs_over_ = true;
    if (backlog_s_ < kWindowS) return;
    runs_over_ = runs_over_ || read_s < backlog_s_;  // What is shown stays late until a rest.
  }
  backlog_s_ = 0;
  backlog_read_ = 0;
}

/// Once all losses are known, nothing needs to wait.
void SampleTimeline::TakeKnownLoss(double asked_s, std::size_t samples) {
  if (!waiting_ || waiting_->losses.empty()) return;
  std::vector<Loss>& losses = waiting_->losses;
  const auto known =
      std::ranges::min_element(losses, {}, [&](const Loss& loss) { return std::abs(loss.asked_s - asked_s); });
  waiting_->samples.insert(waiting_->samples.begin() + known->index, samples, kMissing);
  for (auto later = losses.erase(known); later != losses.end(); ++later) later->index += samples;
  if (!losses.empty() || waiting_->is_after_pause || !anchor_s_) return;
  const Waiting waiting = std::move(*waiting_);
  waiting_.reset();
  Append(waiting.samples);
}

/// After a jam the samples of a stream come faster than they are made, until none waits.
bool SampleTimeline::IsStreamUpToDate(double received_s, std::size_t samples) {
  constexpr double kLongestUsualPauseS = 0.5;
  constexpr double kMostGainS = 0.1;  // The network's jitter.
  constexpr double kSteadyS = 1;
  if (!std::isfinite(last_read_s_)) return true;
  const double pause_s = received_s - last_read_s_;
  stream_lag_s_ += pause_s - TimeOfSample(static_cast<std::int64_t>(samples), rate_hz_);
  if (pause_s > kLongestUsualPauseS + 4 / rate_hz_ || stream_lag_s_ < -kMostGainS) {
    stream_lag_s_ = 0;
    catching_up_s_ = received_s;
  }
  return received_s - catching_up_s_ > kSteadyS;
}

void SampleTimeline::TakeMark(const SampleBatch::Mark& mark, ServerTime server) {
  const double end_s = mark.time_s - server.zero_s + TimeOfSample(mark.samples_after + 1, rate_hz_);
  if (end_s < 0) return;
  is_told_time_ = true;
  has_marks_ = true;
  runs_over_ = false;
  if (!waiting_) return MoveEndTo(end_s);
  const double start_s = end_s - TimeOfSample(std::ssize(waiting_->samples), rate_hz_);
  waiting_->starts = {start_s, start_s};
  waiting_->is_told = true;
}

void SampleTimeline::TakeTelegram(ServerTime server) {
  // A fast sensor brings more at once than the window holds.
  for (std::span<const float> rest = placed_; !rest.empty();) {
    const auto part = rest.first(std::min(rest.size(), (telegram_window_ + 1) / 2));
    rest = rest.subspan(part.size());
    for (const float sample : part) {
      unscanned_.push_back(std::bit_cast<std::int32_t>(sample));
      // Else a gap passes for the zeros beside a telegram, and any samples for its bits.
      if (unscanned_.back() == std::bit_cast<std::int32_t>(kMissing)) unscanned_.clear();
    }
    unscanned_.erase(unscanned_.begin(), unscanned_.end() - std::min(unscanned_.size(), telegram_window_));
    const formats::TimeTelegram telegram = formats::DecodeTimeTelegram(unscanned_);
    if (telegram.result != formats::TelegramResult::kFound || telegram.time_s < server.zero_s) continue;
    is_told_time_ = true;
    const std::int64_t since_telegram = std::ssize(unscanned_) - telegram.index + std::ssize(rest);
    MoveEndTo(telegram.time_s - server.zero_s + TimeOfSample(since_telegram, rate_hz_));
    unscanned_.erase(unscanned_.begin(), unscanned_.begin() + telegram.index + formats::kTimeCodeStringWords);
  }
}

void SampleTimeline::FollowServerClock() {
  if (!follows_server_clock_ || is_told_time_ || !lag_s_ || placed_.empty()) return;
  if (std::abs(*lag_s_) > kFarOffS) {
    MoveEndTo(End() + *lag_s_);
  } else if (*lag_s_ > kSlightlyOffS) {
    Append(std::vector{placed_.back()});
    usual_lag_.Shift(-TimeOfSample(1, rate_hz_));
  } else if (*lag_s_ < -kSlightlyOffS) {
    placed_.pop_back();
    --samples_since_anchor_;
    usual_lag_.Shift(TimeOfSample(1, rate_hz_));
  }
}

void SampleTimeline::EndWaiting() {
  if (!waiting_ || !waiting_->starts) return;
  Waiting waiting = std::move(*waiting_);
  waiting_.reset();
  if (anchor_s_ && !waiting.is_told) {
    LeaveGap(SpreadLosses(waiting, CountMissing(waiting)));
  } else {
    // Nobody knows how much is missing before the last loss.
    const std::size_t unsure = waiting.losses.empty() ? 0 : waiting.losses.back().index;
    waiting.samples.erase(waiting.samples.begin(), waiting.samples.begin() + unsure);
    EndPiece();  // What lies before the gap keeps its place.
    MoveEndTo(waiting.starts->most_s + TimeOfSample(unsure, rate_hz_));
  }
  Append(waiting.samples);
}

/// A sensor that has been without power measures at other moments than before. So its samples are placed by how late
/// the reads were before all such breaks: then these do not add up.
std::int64_t SampleTimeline::CountMissing(const Waiting& waiting) {
  Lags lags = *waiting.starts;
  lags.Shift(-End());
  const bool has_begun_anew = waiting.is_after_pause && waiting.losses.empty();
  const double usual_s = has_begun_anew ? usual_lag_.Steady() : usual_lag_.OfLate().Middle(rate_hz_);
  const auto missing = std::max<std::int64_t>(0, std::llround((lags.Middle(rate_hz_) - usual_s) * rate_hz_));
  lags.Shift(-TimeOfSample(missing, rate_hz_));
  if (has_begun_anew) usual_lag_.BeginAnew(lags);
  return missing;
}

std::int64_t SampleTimeline::SpreadLosses(Waiting& waiting, std::int64_t missing) const {
  constexpr std::int64_t kJitter = 1;
  std::vector<Loss>& losses = waiting.losses;
  std::vector<float>& samples = waiting.samples;
  // When a sensor hears a request late, even the reply to an early one has a whole block.
  const std::size_t most_in_front =
      waiting.block * std::erase_if(losses, [](const Loss& loss) { return loss.index == 0; });
  if (losses.empty()) return missing;
  // Each of these replies had a whole block, or has never left.
  std::vector<std::size_t> possible;
  for (std::size_t replies = 0; replies <= losses.size(); ++replies) {
    const auto in_front = missing - static_cast<std::int64_t>(replies * waiting.block);
    const bool fits = in_front >= -kJitter && in_front <= static_cast<std::int64_t>(most_in_front) + kJitter;
    if (fits) possible.push_back(replies);
  }
  const auto may_be_short = [&](const Loss& loss) { return MayHaveBeenShort(waiting, loss); };
  if (possible.size() != 1 || std::ranges::any_of(losses, may_be_short)) {
    const std::size_t unsure = losses.back().index;
    samples.erase(samples.begin(), samples.begin() + unsure);
    return missing + unsure;
  }
  const std::size_t replies = possible.front();
  if (replies != 0 && replies != losses.size()) {  // Nobody knows which.
    std::fill(samples.begin() + losses.front().index, samples.begin() + losses.back().index, kMissing);
  }
  for (std::size_t loss = replies; loss-- > 0;) {
    samples.insert(samples.begin() + losses[loss].index, waiting.block, kMissing);
  }
  return std::max<std::int64_t>(0, missing - replies * waiting.block);
}

bool SampleTimeline::MayHaveBeenShort(const Waiting& waiting, const Loss& loss) const {
  const double end_s = waiting.starts->most_s + TimeOfSample(std::ssize(waiting.samples), rate_hz_);
  const auto samples_behind = static_cast<double>(waiting.samples.size() - loss.index);
  return samples_behind <= (end_s - loss.asked_s) * rate_hz_ + 1;
}

void SampleTimeline::Append(std::span<const float> samples) {
  placed_.insert(placed_.end(), samples.begin(), samples.end());
  samples_since_anchor_ += std::ssize(samples);
}

/// In front of all other samples a gap needs none: the server notes what is skipped.
void SampleTimeline::LeaveGap(std::int64_t samples) {
  if (samples == 0) return;
  if (!placed_.empty() && samples <= kLongestGapInPiece) return Append(std::vector<float>(samples, kMissing));
  EndPiece();
  samples_since_anchor_ += samples;
  unscanned_.clear();
}

void SampleTimeline::EndPiece() {
  // The server may wait for a start on time, and what is older than its zero has no place.
  if (!placed_.empty() && End() > 0) found_.push_back({End(), std::move(placed_)});
  placed_.clear();
}

void SampleTimeline::MoveEndTo(double time_s) {
  anchor_s_ ? usual_lag_.Shift(End() - time_s) : void(usual_lag_ = {});
  anchor_s_ = time_s;
  samples_since_anchor_ = 0;
}

}  // namespace qelora::mbbridge
