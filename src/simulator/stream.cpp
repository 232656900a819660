#include "simulator/stream.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/pacing.h"

namespace qelora::simulator {
namespace {

using qxadc::kRingWords;
using std::chrono::nanoseconds;

/// The converters take turns in steps of this length, which keeps the DAC within the front end's lead.
constexpr std::chrono::milliseconds kStep{10};
static_assert(std::chrono::duration<double>(kStep + Stream::kDacLead).count() < FrontEnd::kMostLeadS);

/// Few enough to stay in the processor's cache.
constexpr std::int64_t kChunkFrames = 512;
constexpr double kMostWordsPerAdvance = kRingWords / 4;
/// Times real time.
constexpr int kCatchUpSpeed = 2;

nanoseconds LongestAdvance(const qxadc::DeviceInfoBlock& block) {
  const double words_per_s = std::max({block.adc_rate_hz * block.adc_channel_count * block.adc_sample_words,
                                       block.dac_rate_hz * block.dac_channel_count * block.dac_sample_words, 1.0});
  return std::chrono::round<nanoseconds>(std::chrono::duration<double>(kMostWordsPerAdvance / words_per_s));
}

}  // namespace

Stream::Stream(qxadc::DeviceInfoBlock& block, FrontEnd& front_end, std::int16_t* adc_ring, const std::int16_t* dac_ring,
               nanoseconds start, std::optional<TimeCodeSource> time_codes)
    : block_(block),
      front_end_(front_end),
      adc_ring_(adc_ring),
      dac_ring_(dac_ring),
      time_codes_(time_codes),
      outputs_(SetBits(block.dac_running ? block.dac_channel_mask : 0)),
      longest_advance_(LongestAdvance(block)) {
  for (const int input : SetBits(block.adc_running ? block.adc_channel_mask : 0)) inputs_.push_back({input});
  front_end_.Restart(block.adc_rate_hz, block.dac_rate_hz, block.dac_running ? block.dac_channel_mask : 0, start);
  block_.adc_position = block_.dac_position = 0;
  block_.flag = 0;
}

void Stream::Advance(nanoseconds elapsed) {
  const nanoseconds since_last_call = elapsed - std::exchange(last_call_, elapsed);
  const nanoseconds end = std::min(elapsed, done_ + std::min(kCatchUpSpeed * since_last_call, longest_advance_));
  while (done_ < end) {
    done_ = std::min(end, done_ + kStep);
    if (block_.dac_running) TakeDacFrames(FramesIn(done_ + kDacLead, block_.dac_rate_hz));
    const std::int64_t adc_end = inputs_.empty() ? 0 : FramesIn(done_, block_.adc_rate_hz);
    front_end_.Play(std::max(FramesIn(done_, block_.dac_rate_hz), front_end_.DacFramesMet(adc_end)),
                    AttenuationOf(block_));
    MakeAdcFrames(adc_end);
  }
}

void Stream::TakeDacFrames(std::int64_t end) {
  const int sample_words = block_.dac_sample_words;
  int position = block_.dac_position;
  for (; dac_frames_ < end; ++dac_frames_) {
    for (const int output : outputs_) {
      std::int32_t sample = dac_ring_[position];
      if (sample_words == 2) std::memcpy(&sample, dac_ring_ + position, sizeof sample);
      front_end_.Queue(output, sample);
      position = (position + sample_words) % kRingWords;
    }
  }
  block_.dac_position = position;
}

void Stream::MakeAdcFrames(std::int64_t end) {
  for (auto& [input, gain] : inputs_) gain = block_.gain[input] * block_.preamplifier_gain[input];
  while (adc_frames_ < end) {
    const int frames = static_cast<int>(std::min(end - adc_frames_, kChunkFrames));
    samples_.resize(frames * inputs_.size());
    front_end_.Sample(inputs_, frames, samples_.data());
    if (time_codes_) time_codes_->Mark(samples_);
    WriteAdcSamples();
    adc_frames_ += frames;
  }
  block_.flag = adc_frames_;
}

void Stream::WriteAdcSamples() {
  const int sample_words = block_.adc_sample_words;
  for (std::span<const std::int32_t> rest = samples_; !rest.empty();) {
    const std::size_t room = (kRingWords - block_.adc_position) / sample_words;
    const auto part = rest.first(std::min(room, rest.size()));
    std::int16_t* const place = adc_ring_ + block_.adc_position;
    if (sample_words == 2) {
      std::memcpy(place, part.data(), part.size_bytes());
    } else {
      std::ranges::copy(part, place);
    }
    block_.adc_position = (block_.adc_position + static_cast<int>(part.size()) * sample_words) % kRingWords;
    rest = rest.subspan(part.size());
  }
}

}  // namespace qelora::simulator
