#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "simulator/output_line.h"
#include "simulator/plant.h"
#include "simulator/port_levels.h"
#include "simulator/rig.h"
#include "simulator/trace_writer.h"

namespace qelora::simulator {

/// Volts per count of a converter's samples.
double ResolutionVolts(const ConverterSpec& converter);

/// The attenuators' factors, by output.
using Attenuation = std::array<double, qxadc::kMaxDacOutputs>;
Attenuation AttenuationOf(const qxadc::DeviceInfoBlock& block);

/// The analogue side of a module: its signals, amplifiers and quantiser, its DAC outputs with their attenuators, the
/// plants between the two, and the trace of it all. It counts frames, and knows no ring or transport. Moments are those
/// of the monotonic clock, which it is told and never reads.
class FrontEnd {
 public:
  /// How far the DAC frames may be queued ahead of the ADC frames that are sampled.
  static constexpr double kMostLeadS = 0.1;

  /// An input in its place in a frame of the ADC.
  struct Channel {
    int input = 0;
    double gain = 1;
  };

  /// Begins the hardware's trace, if it has one.
  FrontEnd(const Hardware& hardware, std::vector<Input> inputs);

  /// As many as the module has. A loop that keeps its place, source and filter keeps its state.
  void SetInputs(std::vector<Input> inputs);
  /// Acts from the next sample; first `Sample` or `Rest` up to `now`.
  void SetPort(const PortLevels& port, std::chrono::nanoseconds now);

  /// Frame 0 of both converters is the next and falls on `start`, and the outputs are silent. The rates are those by
  /// the module's own clock.
  void Restart(double adc_rate_hz, double dac_rate_hz, std::uint32_t output_mask, std::chrono::nanoseconds start);
  /// The converters have stood, or have waited for their start, until `now`: a heater went on heating meanwhile.
  void Rest(std::chrono::nanoseconds now);

  /// Queues the next sample of an output, as the DAC ring holds it.
  void Queue(int output, std::int32_t sample);
  /// How many DAC frames must have been played before the ADC frames up to `adc_end` are sampled.
  std::int64_t DacFramesMet(std::int64_t adc_end) const;
  /// Plays the DAC frames before `end`; an output that has none queued is at 0 V. Due also while the DAC is stopped.
  void Play(std::int64_t end, const Attenuation& attenuation);

  /// Converts the next `frames` frames of these channels into `samples`. They clip at full scale; those of 32 bits have
  /// a zero low byte, and those of digital mode are 0 or 1.
  void Sample(std::span<const Channel> channels, int frames, std::int32_t* samples);

 private:
  /// By the place of their terms.
  using Plants = std::vector<std::optional<Plant>>;

  SignalContext Context(double step_v = 0) const;
  void Quantise(double steps_per_volt, std::int32_t* samples, std::size_t stride) const;
  void ForEachPlant(const auto& act);

  const Hardware hardware_;
  const double dac_resolution_v_;
  std::vector<Input> inputs_;
  std::vector<Plants> plants_;
  std::vector<OutputLine> outputs_;
  PortLevels port_;
  double adc_rate_hz_;
  double dac_rate_hz_;
  int latency_frames_ = 0;

  std::chrono::nanoseconds start_{};
  std::int64_t adc_frames_ = 0;
  std::int64_t dac_frames_ = 0;
  std::optional<std::chrono::nanoseconds> plants_reached_;

  std::optional<TraceWriter> trace_;
  std::vector<double> volts_;
  std::vector<float> traced_;
};

}  // namespace qelora::simulator
