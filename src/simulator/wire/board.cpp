#include "simulator/wire/board.h"

#include <algorithm>
#include <cstring>

#include "drivers/common/calibration.h"
#include "qxadc/card_records.h"
#include "qxadc/device_type.h"
#include "qxadc/settings.h"

namespace qelora::simulator {
namespace {

using drivers::ParameterBlock;
using drivers::SwitchForm;
using qxadc::LowBits;

/// The amplifiers of a module that calibrates them are not exact, so that a calibration which is ignored shows.
constexpr float kCalibratedGains[] = {1, 9.98f, 99.5f};
constexpr float kOutputRanges[] = {1, 0.1f, 0.01f};
constexpr std::uint16_t kFullModel = 1 << 1;
constexpr std::uint16_t kFirstDivider = 320;

template <typename Value>
Value EntryOrLast(std::span<const Value> values, std::size_t index) {
  return values[std::min(index, values.size() - 1)];
}

std::vector<float> FirstCalibration(Model::Calibration form, float adc_v, float dac_v) {
  const auto [one, ten, hundred] = kCalibratedGains;
  if (form == Model::Calibration::kRecord) return {0, 0, 0, 0, 0, adc_v, ten, hundred, 0, 0, 0};
  if (form != Model::Calibration::kTable) return {};
  return {adc_v, ten, hundred, adc_v, ten, hundred, 0, 0, 0, 0, 0, 0, dac_v, kOutputRanges[1], kOutputRanges[2],
          0,     0,   0};
}

}  // namespace

Board::Board(const Hardware& hardware, const Model& model)
    : hardware_(hardware),
      model_(model),
      resolution_word_(static_cast<float>(ResolutionVolts(hardware.adc))),
      calibration_(
          FirstCalibration(model.calibration, resolution_word_, static_cast<float>(ResolutionVolts(hardware.dac)))) {
  settings_.adc_mode = model.first_adc_mode;
  settings_.adc_rate_code = kFirstDivider;
  if (model.attenuator == Model::Attenuator::kFactor)
    std::ranges::fill(settings_.attenuator_code, drivers::kOpenAttenuator);
}

void Board::TakeSettings(const ParameterBlock& settings) {
  settings_ = settings;
  const std::uint32_t inputs = LowBits(hardware_.adc.channels);
  settings_.adc_channel_mask &= IsPaired() ? drivers::SpreadMask(inputs) : inputs;
  settings_.dac_channel_mask &= LowBits(hardware_.dac.channels);
  SetOutput(settings.digital_output);
  SetOutputEnable(settings.digital_output_enable);
}

void Board::TakeQuery(const ParameterBlock& query) {
  const float word = query.adc_channel_resolution_v[0];
  if (model_.calibration == Model::Calibration::kWordInQuery && drivers::IsWritten(word)) resolution_word_ = word;
}

void Board::SetOutput(std::uint32_t word) {
  settings_.digital_output = word & LowBits(model_.digital_lines);
}

void Board::SetOutputEnable(std::uint32_t word) {
  settings_.digital_output_enable = word & LowBits(model_.digital_lines);
}

ParameterBlock Board::Describe(std::uint32_t outer_lines, const qxadc::DeviceInfoBlock& timing) const {
  ParameterBlock reply = settings_;
  reply.adc_action = reply.dac_action = drivers::Action::kNone;
  reply.adc_present = 1;
  reply.dac_present = hardware_.dac.channels > 0;
  reply.adc_channels = hardware_.adc.channels;
  reply.dac_outputs = hardware_.dac.channels;
  reply.device_code = kFullModel | timing.device_code | (hardware_.card ? qxadc::kHasRecorder : 0);
  if (reply.dac_present && model_.attenuator == Model::Attenuator::kFactor)
    reply.device_code |= drivers::kHasAttenuator;
  reply.serial = hardware_.serial;
  reply.kind = hardware_.wire->kind;
  reply.count_word = hardware_.wire->count_word;
  if (hardware_.type == qxadc::kTypeMossa) std::strcpy(reply.name, "Mossa");

  reply.adc_resolution_v = static_cast<float>(ResolutionVolts(hardware_.adc));
  reply.dac_resolution_v = static_cast<float>(ResolutionVolts(hardware_.dac));
  std::ranges::fill(reply.adc_channel_resolution_v, resolution_word_);
  std::ranges::fill(reply.dac_output_resolution_v, reply.dac_resolution_v);
  // A line that is an output reads back what it drives.
  reply.digital_input =
      (Port().lines | (outer_lines & ~settings_.digital_output_enable)) & LowBits(model_.digital_lines);
  DescribeClock(timing, reply);
  if (model_.tells_switches_apart) {
    reply.switches[3] = 1;
    reply.switches[4] = (settings_.switches[0] & drivers::kNotMaster) == 0;
  }

  if (hardware_.type == qxadc::kTypeNerva) {
    qxadc::DeviceInfoBlock summary{};
    qxadc::WriteSensorSummary({.unit = sensor_.unit, .reference = sensor_.reference}, summary);
    std::copy(std::next(summary.gain_code), std::end(summary.gain_code), std::next(reply.gain_code));
  }
  return reply;
}

void Board::DescribeClock(const qxadc::DeviceInfoBlock& timing, ParameterBlock& reply) const {
  const auto role = static_cast<std::uint8_t>(timing.ptp_role);
  if (model_.switches == SwitchForm::kFlagsAt184) {
    drivers::WriteClockRecord({static_cast<std::uint64_t>(timing.device_clock_s), timing.clock_offset_ns, 0, 0,
                               timing.clock_synchronised, timing.satellites, role},
                              reply);
    reply.clock_status = timing.clock_status;
  } else if (model_.switches == SwitchForm::kFlagsAt176) {
    reply.clock_time = static_cast<std::uint32_t>(timing.device_clock_s);
    reply.clock_offset_100ns = static_cast<std::int32_t>(timing.clock_offset_ns / 100);
    reply.clock_synchronised = timing.clock_synchronised;
    reply.satellites = timing.satellites;
    reply.ptp_role = role;
  }
}

std::optional<qxadc::CardCommand> Board::AnswerCalibration(const qxadc::CardCommand& command) {
  const std::size_t bytes = std::span(calibration_).size_bytes();
  if (bytes == 0) return std::nullopt;
  if (drivers::CodeOf(command) == drivers::Command::kWriteCalibration)
    std::memcpy(calibration_.data(), command.payload, bytes);
  qxadc::CardCommand reply = drivers::MakeCommand(drivers::CodeOf(command), bytes);
  std::memcpy(reply.payload, calibration_.data(), bytes);
  return reply;
}

std::optional<Converters::Plan> Board::Plan() const {
  const std::uint32_t inputs =
      IsPaired() ? drivers::CompactMask(settings_.adc_channel_mask) : settings_.adc_channel_mask;
  qxadc::RateLaw law = model_.rate_law;
  law.mode = settings_.adc_mode;
  const auto adc_rate_hz = qxadc::AdcRateHz(law, {settings_.adc_mode, settings_.adc_rate_code}, std::popcount(inputs));
  const auto dac_rate_hz = hardware_.dac.channels > 0 ? qxadc::DacRateHz(settings_.dac_rate_code, model_.dac_clock_hz)
                                                      : hardware_.dac.rate_hz;
  if (!adc_rate_hz || !dac_rate_hz) return std::nullopt;
  return Converters::Plan{.input_mask = inputs,
                          .output_mask = settings_.dac_channel_mask,
                          .adc_rate_hz = *adc_rate_hz,
                          .dac_rate_hz = *dac_rate_hz,
                          .adc_sample_words = model_.adc_bits > 16 ? 2 : 1,
                          .dac_sample_words = model_.dac_bits > 16 ? 2 : 1};
}

Converters::Levels Board::Levels() const {
  // Beyond 16 entries some families carry other things than codes.
  const int coded_entries =
      model_.switches == SwitchForm::kFlagsAt184 ? drivers::kClockRecordEntry : qxadc::kMaxAdcChannels;
  Converters::Levels levels;
  for (int input = 0; input < hardware_.adc.channels; ++input) {
    const int entry = IsPaired() ? 2 * input + 1 : input;
    levels.gains[input] = entry >= coded_entries
                              ? 1
                              : AmplifierGain(settings_.gain_code[entry]) *
                                    EntryOrLast<double>(qxadc::kPreamplifierGains, settings_.preamplifier_code[entry]);
  }
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) {
    const std::uint16_t code = settings_.attenuator_code[output];
    levels.attenuation[output] = model_.attenuator == Model::Attenuator::kFactor ? code / drivers::kAttenuatorSteps
                                 : model_.attenuator == Model::Attenuator::kRanges
                                     ? EntryOrLast<float>(kOutputRanges, code)
                                     : 1;
  }
  return levels;
}

double Board::AmplifierGain(std::uint16_t code) const {
  return calibration_.empty() ? EntryOrLast(qxadc::TraitsOf(hardware_.type).gains, code)
                              : EntryOrLast<float>(kCalibratedGains, code);
}

std::uint64_t Board::StartTime(std::uint64_t now_ticks) const {
  if (model_.switches == SwitchForm::kFlagsAt184) return drivers::ReadClockRecord(settings_).time;
  const bool has_low_half =
      model_.switches == SwitchForm::kFlagsAt176 && (settings_.switches[0] & drivers::kHasStartTime);
  return has_low_half ? now_ticks + static_cast<std::int32_t>(settings_.clock_time - now_ticks) : 0;
}

std::size_t Board::AdcBlockWords(std::size_t most) const {
  return model_.has_full_blocks ? most : std::clamp<std::size_t>(settings_.adc_words, 1, most);
}

std::size_t Board::DacBlockWords(std::size_t most) const {
  return model_.has_full_blocks ? most : std::clamp<std::size_t>(settings_.dac_words, 1, most);
}

std::size_t Board::DacBufferWords() const {
  return model_.dac_buffer_words != 0 ? model_.dac_buffer_words : settings_.dac_buffer_words;
}

}  // namespace qelora::simulator
