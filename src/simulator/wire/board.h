#pragma once

#include <vector>

#include "drivers/common/parameter_block.h"
#include "simulator/rig.h"
#include "simulator/wire/converters.h"
#include "simulator/wire/model.h"

namespace qelora::simulator {

/// The registers and the calibration memory of an emulated module: what its settings mean, and what it tells of itself.
class Board {
 public:
  Board(const Hardware& hardware, const Model& model);

  /// Masks lose the channels that it does not have.
  void TakeSettings(const drivers::ParameterBlock& settings);
  void TakeQuery(const drivers::ParameterBlock& query);
  void SetOutput(std::uint32_t word);
  void SetOutputEnable(std::uint32_t word);

  /// The reply to a state query. `timing` has the clock fields and the further capability bits.
  drivers::ParameterBlock Describe(std::uint32_t outer_lines, const qxadc::DeviceInfoBlock& timing) const;
  /// Empty for a module that has no such memory.
  std::optional<qxadc::CardCommand> AnswerCalibration(const qxadc::CardCommand& command);

  /// Empty when a rate code means nothing. The start is left to the caller.
  std::optional<Converters::Plan> Plan() const;
  Converters::Levels Levels() const;
  PortLevels Port() const {
    return {.lines = settings_.digital_output & (model_.has_output_enable ? settings_.digital_output_enable : ~0u)};
  }
  /// In ticks since 1601; 0 for none. Some families send only its low half, which is taken as near `now_ticks`.
  std::uint64_t StartTime(std::uint64_t now_ticks) const;

  std::size_t AdcBlockWords(std::size_t most) const;
  std::size_t DacBlockWords(std::size_t most) const;
  std::size_t DacBufferWords() const;
  /// Of type 12, whose state tells the unit of its sensor.
  void SetSensor(const qxadc::SensorChannel& sensor) { sensor_ = sensor; }

 private:
  bool IsPaired() const { return hardware_.adc.channels <= model_.paired_up_to; }
  double AmplifierGain(std::uint16_t code) const;
  void DescribeClock(const qxadc::DeviceInfoBlock& timing, drivers::ParameterBlock& reply) const;

  const Hardware hardware_;
  const Model model_;
  drivers::ParameterBlock settings_{};
  float resolution_word_;
  std::vector<float> calibration_;
  qxadc::SensorChannel sensor_ = hardware_.sensor;
};

}  // namespace qelora::simulator
