#include "gateways/mbbridge/batch_timer.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "formats/time_code.h"

namespace qelora::mbbridge {
namespace {

using dataport::TimeOfSample;

/// Beyond the first a channel jumps to the server's time; beyond the second it creeps there.
constexpr double kFarOffS = 5;
constexpr double kSlightlyOffS = 1;
constexpr double kMostRepeatedSamples = 1999;

/// Whole seconds of samples, at least the 100 in which a telegram can be recognised.
std::size_t TelegramWindow(double rate_hz) {
  constexpr double kLeastSamples = 100;
  const double samples = std::round(std::ceil(kLeastSamples / rate_hz) * rate_hz);
  return static_cast<std::size_t>(std::clamp<double>(samples, kLeastSamples, SampleRing::kMostSamples));
}

void RepeatLast(std::vector<float>& samples, std::size_t times) {
  samples.resize(std::min(samples.size() + times, SampleRing::kMostSamples), float{samples.back()});
}

}  // namespace

BatchTimer::BatchTimer(float rate_hz, bool follows_server_clock)
    : rate_hz_(rate_hz), follows_server_clock_(follows_server_clock), telegram_window_(TelegramWindow(rate_hz)) {}

std::optional<double> BatchTimer::Place(SampleBatch& batch, ServerTime server) {
  std::optional<double> told_end_s = EndByTelegram(batch, server);
  if (const std::optional<double> by_mark = EndByMark(batch, server)) told_end_s = by_mark;

  samples_since_anchor_ += batch.lost;
  if (anchor_s_ && follows_server_clock_ && !batch.samples.empty()) FollowServerClock(batch.samples, server.now_s);
  samples_since_anchor_ += std::ssize(batch.samples);
  if (told_end_s) RestartAt(*told_end_s);
  if (batch.samples.empty()) return std::nullopt;
  if (!anchor_s_) {
    // The server waits for a start on time: these samples are older than its zero.
    if (server.now_s < 0) return std::nullopt;
    RestartAt(OnSampleGrid(server.now_s));
  }
  return End();
}

std::optional<double> BatchTimer::EndByTelegram(const SampleBatch& batch, ServerTime server) {
  if (batch.samples.empty()) return std::nullopt;
  if (batch.lost != 0) unscanned_.clear();
  for (const float sample : batch.samples) unscanned_.push_back(std::bit_cast<std::int32_t>(sample));
  unscanned_.erase(unscanned_.begin(), unscanned_.end() - std::min(unscanned_.size(), telegram_window_));

  const formats::TimeTelegram telegram = formats::DecodeTimeTelegram(unscanned_);
  if (telegram.result != formats::TelegramResult::kFound || telegram.time_s < server.zero_s) return std::nullopt;
  const double end_s =
      telegram.time_s - server.zero_s + TimeOfSample(std::ssize(unscanned_) - telegram.index, rate_hz_);
  unscanned_.erase(unscanned_.begin(), unscanned_.begin() + telegram.index + formats::kTimeCodeStringWords);
  return end_s;
}

std::optional<double> BatchTimer::EndByMark(const SampleBatch& batch, ServerTime server) const {
  if (!batch.mark) return std::nullopt;
  const double end_s = batch.mark->time_s - server.zero_s + TimeOfSample(batch.mark->samples_after + 1, rate_hz_);
  return end_s >= 0 ? std::optional(end_s) : std::nullopt;
}

void BatchTimer::FollowServerClock(std::vector<float>& samples, double now_s) {
  // It is the end that lies at the server's time. The batch of a slow or delayed sensor begins seconds before.
  const double lead_s = End() + TimeOfSample(std::ssize(samples), rate_hz_) - now_s;
  if (std::abs(lead_s) > kFarOffS) {
    RestartAt(OnSampleGrid(now_s));
    if (lead_s < 0) RepeatLast(samples, static_cast<std::size_t>(std::min(kFarOffS * rate_hz_, kMostRepeatedSamples)));
  } else if (lead_s > kSlightlyOffS) {
    samples.pop_back();
  } else if (lead_s < -kSlightlyOffS) {
    RepeatLast(samples, 1);
  }
}

void BatchTimer::RestartAt(double time_s) {
  anchor_s_ = time_s;
  samples_since_anchor_ = 0;
}

double BatchTimer::OnSampleGrid(double time_s) const {
  return TimeOfSample(std::max<std::int64_t>(1, dataport::SampleAtTime(time_s, rate_hz_)), rate_hz_);
}

}  // namespace qelora::mbbridge
