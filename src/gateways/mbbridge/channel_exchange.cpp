#include "gateways/mbbridge/channel_exchange.h"

#include <algorithm>
#include <utility>

namespace qelora::mbbridge {
namespace {

constexpr float kLongestHoldUpS = 10;
constexpr float kLeastRoom = 19'999;
constexpr float kMostRoom = 2'000'000;

}  // namespace

SampleRing::SampleRing(float rate_hz)
    : most_samples_(static_cast<std::size_t>(std::clamp(kLongestHoldUpS * rate_hz, kLeastRoom, kMostRoom))) {}

bool SampleRing::Append(std::span<const float> samples, SampleRead::Kind kind, Time time) {
  const std::lock_guard lock(mutex_);
  const bool overruns = unread_.samples.size() + samples.size() > most_samples_;
  if (overruns) {
    unread_.lost += std::ssize(unread_.samples);
    unread_.samples.clear();
    std::erase_if(unread_.reads, [](const SampleRead& read) { return !read.IsLoss(); });
  }
  unread_.samples.insert(unread_.samples.end(), samples.begin(), samples.end());
  if (kind != SampleRead::Kind::kStream || unread_.reads.empty()) unread_.reads.push_back({kind});
  unread_.reads.back().time = time;
  unread_.reads.back().samples += samples.size();
  if (unread_.mark) unread_.mark->samples_after += std::ssize(samples);
  return overruns && !std::exchange(is_overrun_, true);
}

void SampleRing::NoteLostReply(Time asked) {
  const std::lock_guard lock(mutex_);
  unread_.mark.reset();
  is_second_known_ = false;
  unread_.reads.push_back({SampleRead::Kind::kLost, asked});
}

void SampleRing::NoteTakenSamples(int count, Time asked) {
  const std::lock_guard lock(mutex_);
  unread_.reads.push_back({SampleRead::Kind::kTaken, asked, static_cast<std::size_t>(count)});
}

void SampleRing::Mark(std::uint32_t time_s, bool is_of_block) {
  const std::lock_guard lock(mutex_);
  const bool is_new = std::exchange(last_mark_, time_s) != time_s;
  const bool may_begin = std::exchange(is_second_known_, true) || !is_of_block;
  if (is_new && may_begin) unread_.mark = SampleBatch::Mark{time_s};
}

void SampleRing::Take(SampleBatch& batch) {
  batch.lost = 0;
  batch.samples.clear();
  batch.reads.clear();
  batch.mark.reset();
  const std::lock_guard lock(mutex_);
  if (is_held_) return;
  std::swap(batch, unread_);
  is_overrun_ = batch.lost != 0;
}

void SampleRing::Hold(bool is_held) {
  const std::lock_guard lock(mutex_);
  is_held_ = is_held;
}

void ChannelExchange::SetLive(std::vector<LiveChannel> channels) {
  const std::lock_guard lock(mutex_);
  if (channels != *live_) live_ = std::make_shared<std::vector<LiveChannel>>(std::move(channels));
}

ChannelExchange::LiveChannels ChannelExchange::Live() const {
  const std::lock_guard lock(mutex_);
  return live_;
}

void ChannelExchange::SetPublished(std::vector<std::optional<PublishedSensor>> published) {
  const std::lock_guard lock(mutex_);
  published_ = std::move(published);
}

std::optional<PublishedSensor> ChannelExchange::FindPublished(int position) const {
  const std::lock_guard lock(mutex_);
  return position >= 0 && position < std::ssize(published_) ? published_[position] : std::nullopt;
}

}  // namespace qelora::mbbridge
