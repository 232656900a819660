#include "simulator/front_end.h"

#include <algorithm>
#include <cmath>

#include "qxadc/device_type.h"
#include "simulator/signals.h"

namespace qelora::simulator {
namespace {

/// The converter behind 32-bit samples has 24 bits.
constexpr int kMostConverterBits = 24;
constexpr std::int32_t kSignBit16 = 0x8000;

}  // namespace

double ResolutionVolts(const ConverterSpec& converter) {
  return std::ldexp(converter.range_v, 1 - converter.bits);
}

FrontEnd::FrontEnd(const Hardware& hardware, std::vector<Input> inputs)
    : hardware_(hardware),
      dac_resolution_v_(ResolutionVolts(hardware.dac)),
      inputs_(std::move(inputs)),
      outputs_(hardware.dac.channels) {}

void FrontEnd::Restart(double adc_rate_hz, double dac_rate_hz, std::uint32_t output_mask) {
  adc_rate_hz_ = adc_rate_hz;
  dac_rate_hz_ = dac_rate_hz;
  latency_frames_ = qxadc::DacLatencyFrames(hardware_.type, adc_rate_hz, dac_rate_hz);
  const auto memory_frames = std::llround((kLongestDelayS + kMostLeadS) * dac_rate_hz) + latency_frames_;
  for (int output = 0; output < hardware_.dac.channels; ++output) {
    outputs_[output] = OutputLine(output_mask >> output & 1 ? memory_frames : 0);
  }
}

void FrontEnd::Queue(int output, std::int32_t sample) {
  const bool offset_binary = hardware_.type == qxadc::kTypeOffsetBinary && hardware_.dac.bits == 16;
  if (offset_binary) sample = static_cast<std::int16_t>(sample ^ kSignBit16);
  outputs_[output].Queue(sample * dac_resolution_v_);
}

void FrontEnd::Play(int output, std::int64_t adc_end, double attenuation) {
  const double last_met = static_cast<double>(adc_end - 1) * dac_rate_hz_ / adc_rate_hz_ - latency_frames_;
  outputs_[output].Play(static_cast<std::int64_t>(std::ceil(last_met)) + 1, attenuation);
}

void FrontEnd::Sample(int input, double gain, std::int64_t first, int frames, std::int32_t* samples, int stride) {
  const int converter_bits = std::min(hardware_.adc.bits, kMostConverterBits);
  const int counts_per_step = 1 << (hardware_.adc.bits - converter_bits);
  const double full_scale = 1 << (converter_bits - 1);
  const double steps_per_volt = full_scale * gain / hardware_.adc.range_v;

  volts_.resize(frames);
  RenderInput(inputs_[input], {adc_rate_hz_, 1 / steps_per_volt, outputs_, dac_rate_hz_, latency_frames_}, first,
              volts_);
  if (hardware_.digital_mode) {
    for (int frame = 0; frame < frames; ++frame) samples[frame * stride] = volts_[frame] > 0;
    return;
  }
  for (int frame = 0; frame < frames; ++frame) {
    const double steps = std::clamp(volts_[frame] * steps_per_volt, -full_scale, full_scale - 1);
    samples[frame * stride] = static_cast<std::int32_t>(steps + std::copysign(0.5, steps)) * counts_per_step;
  }
}

}  // namespace qelora::simulator
