#include "simulator/wire/converters.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simulator/pacing.h"

namespace qelora::simulator {
namespace {

using std::chrono::nanoseconds;

/// The converters take turns in steps that are short enough for the processor's cache.
constexpr std::chrono::milliseconds kLongestTurn{4};
/// A call that comes this much after the last is late.
constexpr std::chrono::milliseconds kLongestPause{20};
/// An input that falls between two frames of the DAC meets the later one too.
constexpr int kDacFramesAhead = 2;

nanoseconds DurationOf(double seconds) {
  return std::chrono::floor<nanoseconds>(std::chrono::duration<double>(seconds));
}

}  // namespace

Converters::Converters(FrontEnd& front_end, const Plan& plan, std::optional<TimeCodeSource> time_codes)
    : front_end_(front_end),
      plan_(plan),
      time_codes_(time_codes),
      outputs_(SetBits(plan.output_mask)),
      called_at_(plan.start) {
  for (const int input : SetBits(plan.input_mask)) inputs_.push_back({input});
  front_end_.Restart(plan.adc_rate_hz, plan.dac_rate_hz, plan.output_mask, plan.start);
}

void Converters::Advance(nanoseconds now, const Levels& levels, const WireFaults& faults, AdcBuffer* adc,
                         DacBuffer* dac) {
  if (now < plan_.start || !adc) front_end_.Rest(now);
  if (!dac) DropOutputs();
  const nanoseconds end = EndAt(now, HasOutputs() ? dac : nullptr);
  for (auto& [input, gain] : inputs_) gain = levels.gains[input];

  while (done_ < end) {
    done_ = std::min(end, done_ + kLongestTurn);
    const std::int64_t dac_end = FramesIn(done_, plan_.dac_rate_hz);
    const std::int64_t adc_end = adc ? FramesIn(done_, plan_.adc_rate_hz) : 0;
    if (HasOutputs()) QueueOutputs(dac_end + kDacFramesAhead, *dac);
    front_end_.Play(std::max(dac_end, front_end_.DacFramesMet(adc_end)), levels.attenuation);
    if (adc) SampleInputs(adc_end, faults, *adc);
  }
}

nanoseconds Converters::EndAt(nanoseconds now, const DacBuffer* dac) {
  const nanoseconds pause = now - std::exchange(called_at_, std::max(now, called_at_));
  if (pause > kLongestPause) patience_ = std::min(patience_ + pause, DurationOf(kHoldS));
  const nanoseconds end = TimeAtSpeed(plan_.speed, now - plan_.start);
  if (!dac || Supplied(*dac) >= end) {
    patience_ = {};
    return end;
  }
  return std::max(Supplied(*dac), end - patience_);
}

nanoseconds Converters::Supplied(const DacBuffer& dac) const {
  const auto waiting = static_cast<std::int64_t>(dac.Size() / (outputs_.size() * plan_.dac_sample_words));
  return DurationOf(static_cast<double>(dac_frames_ + waiting - kDacFramesAhead) / plan_.dac_rate_hz);
}

void Converters::QueueOutputs(std::int64_t end, DacBuffer& dac) {
  for (; dac_frames_ < end; ++dac_frames_) {
    for (const int output : outputs_) {
      std::int32_t sample = dac.Take();
      if (plan_.dac_sample_words == 2) sample = dac.Take() << 16 | static_cast<std::uint16_t>(sample);
      front_end_.Queue(output, sample);
    }
  }
}

void Converters::SampleInputs(std::int64_t end, const WireFaults& faults, AdcBuffer& adc) {
  const int frames = static_cast<int>(end - adc_frames_);
  if (frames == 0) return;
  adc_frames_ = end;
  samples_.resize(frames * inputs_.size());
  front_end_.Sample(inputs_, frames, samples_.data());
  if (time_codes_) time_codes_->Mark(samples_);
  words_.resize(samples_.size() * plan_.adc_sample_words);
  if (plan_.adc_sample_words == 2) {
    std::memcpy(words_.data(), samples_.data(), std::span(samples_).size_bytes());
  } else {
    std::ranges::copy(samples_, words_.begin());
  }
  adc.Append(words_, faults);
}

}  // namespace qelora::simulator
