#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "simulator/output_line.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// Volts per count of a converter's samples.
double ResolutionVolts(const ConverterSpec& converter);

/// The analogue side of a module: its signals, amplifiers and quantiser, and its DAC outputs with their attenuators and
/// loops. It knows frame numbers, but no clock, ring or transport.
class FrontEnd {
 public:
  /// How far the DAC frames may be queued ahead of the ADC frames that are sampled.
  static constexpr double kMostLeadS = 0.1;

  FrontEnd(const Hardware& hardware, std::vector<Input> inputs);

  /// As many as the module has.
  void SetInputs(std::vector<Input> inputs) { inputs_ = std::move(inputs); }

  /// Frame 0 of both converters is the next, and the outputs are silent.
  void Restart(double adc_rate_hz, double dac_rate_hz, std::uint32_t output_mask);

  /// Queues the next sample of an output, as the DAC ring holds it.
  void Queue(int output, std::int32_t sample);
  /// Lets an output play all that the ADC will meet before its frame `adc_end`.
  void Play(int output, std::int64_t adc_end, double attenuation);

  /// Converts `frames` samples of an input, from number `first` on, into every `stride`-th element of `samples`. They
  /// clip at full scale; those of 32 bits have a zero low byte, and those of digital mode are 0 or 1.
  void Sample(int input, double gain, std::int64_t first, int frames, std::int32_t* samples, int stride);

 private:
  const Hardware hardware_;
  const double dac_resolution_v_;
  std::vector<Input> inputs_;
  std::vector<OutputLine> outputs_;
  double adc_rate_hz_ = 0;
  double dac_rate_hz_ = 0;
  int latency_frames_ = 0;
  std::vector<double> volts_;
};

}  // namespace qelora::simulator
