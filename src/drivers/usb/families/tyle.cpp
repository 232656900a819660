#include "drivers/usb/families/tyle.h"

#include "drivers/common/calibration.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTyle{
    .type = qxadc::kTypeLirra,
    .version = "Driver USB for Kalda-2, Lirra-2 version 4.0.11 Mar  7 2013",
    .layout = {.inputs = 2,
               .outputs = 1,
               .gain_codes = 2,
               .attenuator_codes = 1,
               .paired_up_to = 1,
               .has_differential_mask = false,
               .reads_mode = false,
               .reads_clock_status = false},
    .adc = {0x400000, {100, 1, 128}, {250, 2, 252}},
    .dac = {0x400000, {100, 1, 128}, {250, 2, 256}},
    .dac_buffer_words = Size{0, 128, 0x200000},
    .gaps = {.most_old_blocks = 128},
    .operations = kRecord | kRawExchange,
    .spares_change_counter = true,
};

constexpr std::uint16_t kHighestRange = 2;
constexpr int kTransfersInDacBuffer = 4;

/// The later modules have an attenuator in their place.
bool HasOutputRanges(const qxadc::DeviceInfoBlock& block) {
  return block.count_word < 3;
}

/// The one input of the smaller module is the second of the larger.
int TableRow(const qxadc::DeviceInfoBlock& block, int input) {
  return block.adc_channels == 1 ? 1 : input;
}

std::uint16_t HoldRange(std::uint16_t& code) {
  return code = std::min(code, kHighestRange);
}

double GainOfRange(const float (&values)[3], int range, double expected) {
  return range == 0 ? 1.0 : PlausibleOr(double{values[range]}, expected);
}

}  // namespace

Tyle::Tyle(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTyle, std::move(device), clock) {}

void Tyle::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) {
  const bool is_lirra = reply.adc_mode == 0;
  traits.rate_rule = qxadc::RateRule::kDivider;
  traits.attenuator = HasOutputRanges(block) ? Attenuator::kRanges : Attenuator::kFactor;
  traits.calibrates_gains = true;

  ResetChannels(block);
  block.adc_channel_mask = 0b11;
  block.adc_channel_count = 2;
  if (!HasOutputRanges(block)) {
    block.attenuator_code[0] = kOpenAttenuator;
    block.attenuation[0] = kOpenAttenuator / kAttenuatorSteps;
  }
  block.adc_mode = reply.adc_mode;
  block.adc_rate_code = is_lirra ? 4 : 10;
  block.adc_rate_hz = is_lirra ? 250'000 : 50'000;
  block.adc_highest_rate_hz = is_lirra ? 250'000 : 500'000;
  block.adc_clock_hz = block.adc_external_clock_hz = is_lirra ? 1'000'000 : 500'000;
  block.dac_rate_code = is_lirra ? 2 : 5;
  block.dac_rate_hz = block.dac_usual_rate_hz = block.dac_clock_hz = is_lirra ? 500'000 : 200'000;
  block.dac_external_clock_hz = is_lirra ? 500'000 : 1'000'000;
  if (!is_lirra) {
    block.adc_transfer_blocks = 20;
    block.dac_transfer_blocks = 40;
    CountTransferWords(block);
  }
  block.dac_buffer_words = kTransfersInDacBuffer * block.dac_transfer_words;

  block.adc_resolution_v = WrittenOr(reply.adc_resolution_v, kUsualAdcResolutionV);
  block.dac_resolution_v = WrittenOr(reply.dac_resolution_v, kUsualDacResolutionV);
  std::fill_n(block.adc_channel_resolution_v, kTyle.layout.inputs, WrittenOr(reply.adc_resolution_v, 0));
  block.dac_output_resolution_v[0] = static_cast<float>(WrittenOr(reply.dac_resolution_v, 0));
  TakeName(reply, is_lirra ? "Lirra-2a" : "Kalda-2a", block);
}

void Tyle::TakeReply(const ParameterBlock& reply, Info& block) {
  Driver::TakeReply(reply, block);
  ApplyTable(block);
}

void Tyle::AdjustSettings(const Info& before, Info&, Info& block) {
  block.adc_mode = before.adc_mode;
  ApplyTable(block);
}

void Tyle::LoadCalibration() {
  ReadTable();
  live_.With([&](Info& block) { ApplyTable(block); });
}

StatusWord Tyle::ReadTable() {
  static constexpr Table kBuiltIn{
      {{0.0003189086855854839f, 10, 100}, {0.0003189086855854839f, 10, 100}}, {}, {0.00030517578125f, 0.1f, 0.01f}, {}};
  Table table{};
  const StatusWord code = memory_.Read(table);
  live_.With([&](Info& block) {
    if (code == 0 || !IsWritten(table_.inputs[0][0])) table_ = IsWritten(table.inputs[0][0]) ? table : kBuiltIn;
    if (code == 0) ApplyTable(block);
  });
  return code;
}

void Tyle::ApplyTable(Info& block) const {
  if (!IsWritten(table_.inputs[0][0])) return;
  for (int input = 0; input < block.adc_channels; ++input) {
    const int row = TableRow(block, input);
    const int range = HoldRange(block.gain_code[input]);
    block.adc_channel_resolution_v[input] = PlausibleOr(table_.inputs[row][0], block.adc_channel_resolution_v[input]);
    block.gain[input] = GainOfRange(table_.inputs[row], range, block.gain[input]);
    block.adc_offsets[input] = table_.input_offsets[row][range];
  }
  block.preamplifier_gain[0] = block.preamplifier_gain[1] = 1;

  const int range = HasOutputRanges(block) ? HoldRange(block.attenuator_code[0]) : 0;
  block.dac_output_resolution_v[0] = PlausibleOr(table_.output[0], block.dac_output_resolution_v[0]);
  if (HasOutputRanges(block)) block.attenuation[0] = GainOfRange(table_.output, range, block.attenuation[0]);
  block.dac_offsets[0] = table_.output_offsets[range];
}

void Tyle::EditTable(Info& caller, const Info& block) {
  if (caller.selector != 0) {
    if (caller.dac_channel_mask != 0) return;
    const int range = HasOutputRanges(block) ? HoldRange(caller.attenuator_code[0]) : 0;
    table_.output[range] = caller.dac_output_resolution_v[0];
    table_.output_offsets[range] = caller.dac_offsets[0];
    return;
  }
  const std::uint32_t input = caller.adc_channel_mask;
  if (input >= std::size(table_.inputs)) return;
  const int range = HoldRange(caller.gain_code[input]);
  if (input >= block.adc_channels) return;
  table_.inputs[TableRow(block, input)][range] = caller.adc_channel_resolution_v[0];
  table_.input_offsets[TableRow(block, input)][range] = caller.adc_offsets[0];
}

StatusWord Tyle::SetCalibration(Info& caller) {
  return InTurn([&] {
    if (const StatusWord code = memory_.Know([&] { return ReadTable(); }); code != 0) return code;
    live_.With([&](Info& block) {
      EditTable(caller, block);
      ApplyTable(block);
      ++block.change_counter;
    });
    return memory_.Write(table_, CalibrationStore::kWorking);
  });
}

StatusWord Tyle::ReadCalibration(Info& caller) {
  const StatusWord outcome = InTurn([&] {
    const StatusWord code = ReadTable();
    if (code == 0) CountChange();
    return code;
  });
  caller = GetData();
  return caller.status = outcome;
}

StatusWord Tyle::WriteCalibration() {
  return InTurn([&] {
    const StatusWord code = memory_.Know([&] { return ReadTable(); });
    return code != 0 ? code : memory_.Write(table_, CalibrationStore::kLasting);
  });
}

}  // namespace qelora::drivers::usb
