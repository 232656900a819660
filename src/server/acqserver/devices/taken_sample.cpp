#include "server/acqserver/devices/taken_sample.h"

#include <algorithm>
#include <cmath>

#include "qxadc/start_moment.h"

namespace qelora::acqserver {
namespace {

using qxadc::DeviceInfoBlock;

std::int64_t WordsIn(double seconds, const DeviceInfoBlock& block) {
  return std::llround(seconds * block.adc_rate_hz) * block.adc_channel_count * block.adc_sample_words;
}

}  // namespace

TakenSample::TakenSample(const DeviceInfoBlock& block, int word, double uptime_s, double read_s, double loss)
    : word_(word), uptime_s_(uptime_s), loss_(loss), sampled_(qxadc::WordsSinceStart(block)), count_(sampled_) {
  // The ADC may also have yet to reach it.
  const int half_ring = block.adc_ring_words / 2;
  int unread = block.adc_position - word;
  if (unread > half_ring) unread -= block.adc_ring_words;
  if (unread < -half_ring) unread += block.adc_ring_words;
  count_ -= unread;
  // By then the newest had just come. A module that runs for a day may be seconds off, and not for want of samples.
  constexpr double kNoticeableS = 0.1;
  const std::int64_t missing = WordsIn(read_s - uptime_s, block) - unread;
  const std::int64_t transfer = std::max<std::int64_t>(block.adc_transfer_words, block.adc_block_words);
  has_strayed_ = std::abs(missing) > WordsIn(kNoticeableS, block) + 2 * transfer;
}

std::optional<RingPlace> TakenSample::PlaceAt(double uptime_s, const DeviceInfoBlock& block, double now_s) const {
  const std::int64_t ring = block.adc_ring_words;
  const std::int64_t words_per_s = WordsIn(1, block);
  const std::int64_t sampled = qxadc::WordsSinceStart(block);
  if (ring == 0 || words_per_s == 0 || sampled < sampled_ || has_strayed_) return std::nullopt;
  const std::int64_t since = WordsIn((uptime_s - uptime_s_) * (1 - loss_), block);
  const std::int64_t ahead = count_ + since - sampled;
  // What has been sampled may come late, as from a host that was held up. Where the server was, the ADC has gone on.
  const std::int64_t most_ahead = words_per_s + 2 * std::int64_t{block.adc_transfer_words};
  const std::int64_t slack = std::min(words_per_s, ring / 4);
  const std::int64_t most_behind = std::min(slack + WordsIn(std::max(now_s - uptime_s, 0.0), block), ring / 2);
  if (ahead > most_ahead || ahead < -most_behind) return std::nullopt;
  return RingPlace{static_cast<int>(((word_ + since) % ring + ring) % ring), count_ + since};
}

double TakenSample::UptimeOf(const RingPlace& place, const DeviceInfoBlock& block) const {
  const double frames = static_cast<double>(place.count - count_) / (block.adc_channel_count * block.adc_sample_words);
  return uptime_s_ + frames / block.adc_rate_hz / (1 - loss_);
}

}  // namespace qelora::acqserver
