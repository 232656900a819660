#include "simulator/wire/model.h"

#include "qxadc/device_type.h"

namespace qelora::simulator {
namespace {

using drivers::SwitchForm;
using qxadc::RateRule;

qxadc::RateLaw LawOf(int type, RateRule rule, double clock_hz) {
  qxadc::RateLaw law(type);
  law.rule = rule;
  law.clock_hz = clock_hz;
  return law;
}

Model ToskModel(bool is_lirra, int outputs) {
  const double clock_hz = is_lirra ? 80e6 : 8e6;
  return {.rate_law = LawOf(qxadc::kTypeKalda2, RateRule::kDivider, clock_hz),
          .dac_clock_hz = clock_hz,
          .usual_dac_rate_hz = is_lirra ? 500e3 : 200e3,
          .most_inputs = 2,
          .most_outputs = 2,
          .adc_bits = is_lirra ? 16 : 20,
          .adc_range_v = is_lirra ? 11.2 : 8.4,
          .dac_range_v = outputs == 1 ? 11.2 : 4,
          .has_output_enable = false,
          .switches = SwitchForm::kSeparateWords,
          .has_full_blocks = true,
          .dac_buffer_words = 0x8000,
          .attenuator = Model::Attenuator::kFactor};
}

Model TomuModel(std::uint32_t kind) {
  const bool tells_ranges = (kind >= 4 && kind <= 8) || kind == 10;
  return {.rate_law = LawOf(qxadc::kTypeOltra, RateRule::kOfType, 96e6),
          .dac_clock_hz = 96e6,
          .usual_dac_rate_hz = 100e3,
          .most_inputs = 16,
          .most_outputs = 2,
          .adc_range_v = tells_ranges ? std::nullopt : std::optional(kind == 2 || kind == 3 ? 1.25 : 9.5),
          .dac_range_v = tells_ranges ? std::nullopt : std::optional(2.5),
          .digital_lines = 14,
          .switches = SwitchForm::kSeparateWords,
          .dac_buffer_words = 0x2000};
}

Model TuviModel(bool is_fast, int count_word) {
  return {.rate_law = LawOf(qxadc::kTypeNerva, is_fast ? RateRule::kSensorDividers : RateRule::kSensorModes, 80e6),
          .most_inputs = 1,
          .digital_lines = 0,
          .switches = SwitchForm::kSeparateWords,
          .has_full_blocks = true,
          .first_adc_mode = static_cast<std::uint8_t>(is_fast ? 0 : 2),
          .calibration = count_word >= 2 ? Model::Calibration::kRecord : Model::Calibration::kWordInQuery};
}

Model TezoModel(bool is_lirra) {
  return {.rate_law = LawOf(qxadc::kTypeKalda, is_lirra ? RateRule::kDivider : RateRule::kOfType, 80e6),
          .dac_clock_hz = 80e6,
          .usual_dac_rate_hz = is_lirra ? 500e3 : 200e3,
          .most_inputs = 8,
          .most_outputs = 1,
          .switches = SwitchForm::kFlagsAt176,
          .paired_up_to = 4,
          .has_full_blocks = true,
          .first_block_number = 0,
          .attenuator = Model::Attenuator::kFactor};
}

Model TyleModel(bool is_lirra, int count_word) {
  return {.rate_law = LawOf(qxadc::kTypeLirra, RateRule::kDivider, is_lirra ? 1e6 : 500e3),
          .dac_clock_hz = 1e6,
          .usual_dac_rate_hz = is_lirra ? 500e3 : 200e3,
          .most_inputs = 2,
          .most_outputs = 1,
          .paired_up_to = 1,
          .first_adc_mode = !is_lirra,
          .attenuator = count_word >= 3 ? Model::Attenuator::kFactor : Model::Attenuator::kRanges,
          .calibration = Model::Calibration::kTable};
}

/// The three families of 32 bits.
Model WideModel(int type, int inputs, int outputs, double dac_clock_hz, double dac_rate_hz) {
  return {.rate_law = type,
          .dac_clock_hz = dac_clock_hz,
          .usual_dac_rate_hz = dac_rate_hz,
          .most_inputs = inputs,
          .most_outputs = outputs,
          .adc_bits = 32,
          .dac_bits = type == qxadc::kTypeQuenta ? 32 : 16,
          .frames_streams = type >= qxadc::kTypeRinna,
          .has_serial_port = true};
}

std::optional<Model> EthernetModel(int type, std::uint32_t kind) {
  if (type == qxadc::kTypeMossa) {
    Model tika = WideModel(type, 32, 1, 10e3, 10e3);
    tika.adc_port_offset = 1;
    tika.dac_port_offset = 2;
    return tika;
  }
  if (type != qxadc::kTypeKalda) return std::nullopt;
  Model tezo = TezoModel(kind == drivers::kKindLirra);
  tezo.usual_dac_rate_hz = kind == drivers::kKindLirra ? 250e3 : 25e3;
  tezo.adc_port_offset = 512;
  tezo.dac_port_offset = 1536;
  tezo.acknowledges_dac_frames = kind >= 3;
  tezo.tells_switches_apart = true;
  return tezo;
}

std::optional<Model> BluetoothModel(int type) {
  const bool is_tomu = type == qxadc::kTypeOltra;
  if (!is_tomu && type != qxadc::kTypeSorva) return std::nullopt;
  const double clock_hz = is_tomu ? 96e6 : 8e6;
  return Model{.rate_law = LawOf(type, is_tomu ? RateRule::kOfType : RateRule::kDivider, clock_hz),
               .dac_clock_hz = clock_hz,
               .usual_dac_rate_hz = is_tomu ? 10e3 : 80e3,
               .most_inputs = is_tomu ? 16 : 2,
               .most_outputs = is_tomu ? 2 : 1,
               .digital_lines = is_tomu ? 14 : 8,
               .switches = SwitchForm::kSeparateWords,
               .paired_up_to = is_tomu ? 8 : 0,
               .dac_buffer_words = 0x2000};
}

}  // namespace

std::optional<Model> ModelOf(int type, const Wire& wire, int outputs) {
  if (wire.bus == Bus::kEthernet) return EthernetModel(type, wire.kind);
  if (wire.bus == Bus::kBluetooth) return BluetoothModel(type);
  const bool is_lirra = wire.kind == drivers::kKindLirra;
  switch (type) {
    case qxadc::kTypeKalda2:
      return ToskModel(is_lirra, outputs);
    case qxadc::kTypeOltra:
      return TomuModel(wire.kind);
    case qxadc::kTypeNerva:
      return TuviModel(is_lirra, wire.count_word);
    case qxadc::kTypeKalda:
      return TezoModel(is_lirra);
    case qxadc::kTypeLirra:
      return TyleModel(is_lirra, wire.count_word);
    case qxadc::kTypePavla:
      return WideModel(type, 16, 2, 200e3, 200e3);
    case qxadc::kTypeQuenta:
      return WideModel(type, 4, 4, 100e3, 50e3);
    case qxadc::kTypeRinna:
    case qxadc::kTypeMossa:
      return WideModel(type, 32, 1, 10e3, 10e3);
    default:
      return std::nullopt;
  }
}

}  // namespace qelora::simulator
