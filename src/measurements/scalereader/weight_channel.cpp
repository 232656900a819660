#include "measurements/scalereader/weight_channel.h"

#include <cmath>

#include "measurements/scalereader/settings.h"

namespace qelora::scalereader {
namespace {

constexpr int kLendingChannel = 0;
constexpr float kMostGrams = 100'000;
constexpr float kFinestGrams = 0.1f;
/// A clock that is further on than this has been set, and the seconds between are not made up.
constexpr int kMostOverdueSeconds = 10;

}  // namespace

WeightChannel::WeightChannel(dataport::CDataportCtrl& port) : port_(port), channel_(port) {
  Describe();
}

void WeightChannel::Publish(float grams) {
  if (port_.Frequency(kLendingChannel) != rate_hz_) Describe();
  const bool is_lent = IsLent();
  port_.SetSource(0, is_lent ? port_.Ref(kLendingChannel).value_or(dataport::ChannelRef()).number : 0);
  const double now_s = is_lent ? port_.CurrentTime(kLendingChannel) : port_.WorkingTime();
  const std::int64_t second = std::llround(rate_hz_);
  const std::int64_t now = dataport::SampleAtTime(now_s, rate_hz_);
  if (second < 1 || now < 0) return;

  const bool clock_was_set = now < next_end_ - second || now > next_end_ + kMostOverdueSeconds * second;
  if (next_end_ < 0 || clock_was_set) next_end_ = now;
  for (; next_end_ <= now; next_end_ += second) {
    channel_.PutConstant(dataport::TimeOfSample(next_end_, rate_hz_), second, grams);
  }
}

void WeightChannel::Describe() {
  rate_hz_ = port_.Frequency(kLendingChannel);
  next_end_ = -1;
  channel_.Describe({.name = kProgram.title,
                     .unit = kGrams,
                     .rate_hz = rate_hz_,
                     .max_level = kMostGrams,
                     .min_level = kFinestGrams,
                     .reference = port_.Reference(kLendingChannel)});
}

bool WeightChannel::IsLent() const {
  // On a server without modules the weight is itself the first channel, and would wait for its own samples. One that is
  // switched off or unplugged stands still.
  return port_.IdChanVirt(0) != kLendingChannel && !port_.IsAway(kLendingChannel);
}

}  // namespace qelora::scalereader
