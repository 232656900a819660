#include "simulator/front_end.h"

#include <algorithm>
#include <cmath>

#include "qxadc/device_type.h"
#include "simulator/signals.h"

namespace qelora::simulator {
namespace {

using std::chrono::nanoseconds;

/// The converter behind 32-bit samples has 24 bits.
constexpr int kMostConverterBits = 24;
constexpr std::int32_t kSignBit16 = 0x8000;
/// Only a host that was itself held up has more than a moment to make up for, and it must not stall on that.
constexpr std::chrono::seconds kLongestRest{10};

int ConverterBits(const ConverterSpec& converter) {
  return std::min(converter.bits, kMostConverterBits);
}

double FullScaleSteps(const ConverterSpec& converter) {
  return 1 << (ConverterBits(converter) - 1);
}

}  // namespace

double ResolutionVolts(const ConverterSpec& converter) {
  return std::ldexp(converter.range_v, 1 - converter.bits);
}

Attenuation AttenuationOf(const qxadc::DeviceInfoBlock& block) {
  Attenuation factors;
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) factors[output] = block.attenuation[output];
  return factors;
}

void FrontEnd::ForEachPlant(const auto& act) {
  for (Plants& plants : plants_) {
    for (std::optional<Plant>& plant : plants) {
      if (plant) act(*plant);
    }
  }
}

FrontEnd::FrontEnd(const Hardware& hardware, std::vector<Input> inputs)
    : hardware_(hardware),
      dac_resolution_v_(ResolutionVolts(hardware.dac)),
      outputs_(hardware.dac.channels),
      adc_rate_hz_(hardware.adc.rate_hz),
      dac_rate_hz_(hardware.dac.rate_hz) {
  SetInputs(std::move(inputs));
  if (!hardware.trace_path.isEmpty()) trace_.emplace(hardware.trace_path);
}

void FrontEnd::SetInputs(std::vector<Input> inputs) {
  inputs_ = std::move(inputs);
  plants_.resize(inputs_.size());
  for (std::size_t input = 0; input < inputs_.size(); ++input) {
    plants_[input].resize(inputs_[input].size());
    for (std::size_t place = 0; place < inputs_[input].size(); ++place) {
      std::optional<Plant>& plant = plants_[input][place];
      const Loop* loop = std::get_if<Loop>(&inputs_[input][place].shape);
      if (!loop || !NeedsPlant(*loop)) {
        plant.reset();
      } else if (!plant || !plant->Follow(*loop)) {
        plant.emplace(*loop, Context(), adc_frames_);
      }
    }
  }
}

void FrontEnd::SetPort(const PortLevels& port, nanoseconds now) {
  if (port == port_) return;
  port_ = port;
  if (trace_) trace_->AddPortChange(port, now);
}

void FrontEnd::Restart(double adc_rate_hz, double dac_rate_hz, std::uint32_t output_mask, nanoseconds start) {
  adc_rate_hz_ = adc_rate_hz * hardware_.speed;
  dac_rate_hz_ = dac_rate_hz * hardware_.speed;
  latency_frames_ = qxadc::DacLatencyFrames(hardware_.type, adc_rate_hz, dac_rate_hz);
  start_ = start;
  adc_frames_ = dac_frames_ = 0;
  const auto memory_frames = std::llround((kLongestDelayS + kMostLeadS) * dac_rate_hz_) + latency_frames_;
  for (int output = 0; output < hardware_.dac.channels; ++output) {
    outputs_[output] = OutputLine(output_mask >> output & 1 ? memory_frames : 0);
  }
  ForEachPlant([context = Context()](Plant& plant) { plant.Restart(context); });
  if (trace_) trace_->BeginRun(adc_rate_hz_, outputs_.empty() ? 0 : dac_rate_hz_, start);
}

void FrontEnd::Rest(nanoseconds now) {
  const nanoseconds since = plants_reached_.value_or(now);
  plants_reached_ = std::max(since, now);
  const std::chrono::duration<double> rest = std::min<nanoseconds>(*plants_reached_ - since, kLongestRest);
  ForEachPlant([&, context = Context()](Plant& plant) { plant.Rest(context, rest.count()); });
}

void FrontEnd::Queue(int output, std::int32_t sample) {
  const bool offset_binary = hardware_.type == qxadc::kTypeOffsetBinary && hardware_.dac.bits == 16;
  if (offset_binary) sample = static_cast<std::int16_t>(sample ^ kSignBit16);
  outputs_[output].Queue(sample * dac_resolution_v_);
}

std::int64_t FrontEnd::DacFramesMet(std::int64_t adc_end) const {
  const double last_met = static_cast<double>(adc_end - 1) * Context().DacFramesPerSample();
  return adc_end > 0 ? static_cast<std::int64_t>(std::ceil(last_met)) + 1 : 0;
}

void FrontEnd::Play(std::int64_t end, const Attenuation& attenuation) {
  if (outputs_.empty() || end <= dac_frames_) return;
  for (std::size_t output = 0; output < outputs_.size(); ++output) {
    outputs_[output].Play(end - latency_frames_, attenuation[output]);
  }
  if (trace_) {
    traced_.clear();
    for (std::int64_t frame = dac_frames_ - latency_frames_; frame < end - latency_frames_; ++frame) {
      for (const OutputLine& output : outputs_) traced_.push_back(static_cast<float>(output.Played(frame)));
    }
    trace_->AddOutputs(traced_, end - dac_frames_);
  }
  dac_frames_ = end;
}

void FrontEnd::Sample(std::span<const Channel> channels, int frames, std::int32_t* samples) {
  if (frames == 0) return;
  if (adc_frames_ == 0) Rest(start_);
  volts_.resize(frames);
  if (trace_) traced_.resize(frames * inputs_.size());
  for (int input = 0; input < std::ssize(inputs_); ++input) {
    const auto channel = std::ranges::find(channels, input, &Channel::input);
    const bool is_sampled = channel != channels.end();
    // An input that is switched off has a voltage all the same, and its plants move.
    if (!is_sampled && !trace_ && std::ranges::none_of(plants_[input], &std::optional<Plant>::has_value)) continue;
    const double steps_per_volt =
        FullScaleSteps(hardware_.adc) * (is_sampled ? channel->gain : 1) / hardware_.adc.range_v;
    RenderInput(inputs_[input], Context(1 / steps_per_volt), adc_frames_, volts_, plants_[input]);
    if (is_sampled) Quantise(steps_per_volt, samples + (channel - channels.begin()), channels.size());
    if (!trace_) continue;
    for (int frame = 0; frame < frames; ++frame) {
      traced_[frame * inputs_.size() + input] = static_cast<float>(volts_[frame]);
    }
  }
  if (trace_) trace_->AddInputs(traced_, frames);
  adc_frames_ += frames;
  const std::chrono::duration<double> sampled(static_cast<double>(adc_frames_) / adc_rate_hz_);
  plants_reached_ = start_ + std::chrono::round<nanoseconds>(sampled);
}

SignalContext FrontEnd::Context(double step_v) const {
  return {adc_rate_hz_, step_v, outputs_, dac_rate_hz_, latency_frames_, port_};
}

void FrontEnd::Quantise(double steps_per_volt, std::int32_t* samples, std::size_t stride) const {
  if (hardware_.digital_mode) {
    for (std::size_t frame = 0; frame < volts_.size(); ++frame) samples[frame * stride] = volts_[frame] > 0;
    return;
  }
  const int counts_per_step = 1 << (hardware_.adc.bits - ConverterBits(hardware_.adc));
  const double full_scale = FullScaleSteps(hardware_.adc);
  for (std::size_t frame = 0; frame < volts_.size(); ++frame) {
    const double steps = std::clamp(volts_[frame] * steps_per_volt, -full_scale, full_scale - 1);
    samples[frame * stride] = static_cast<std::int32_t>(steps + std::copysign(0.5, steps)) * counts_per_step;
  }
}

}  // namespace qelora::simulator
