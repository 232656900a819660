#include "drivers/usb/families/tomu.h"

#include <cstdio>

#include "drivers/common/calibration.h"
#include "drivers/common/service_commands.h"
#include "qxadc/card_records.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTomu{
    .type = qxadc::kTypeOltra,
    .version = "Driver for ADC Tomu USB version 4.0.11 Mar  7 2013",
    .layout = {.gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .switches = SwitchForm::kSeparateWords,
               .least_block_words = 1,
               .reads_mode = false,
               .reads_clock_status = false},
    .adc = {0x100000, {16, 1, 64}, {252, 1, 252}},
    .dac = {0x100000, {16, 1, 64}, {256, 1, 256}},
    .gaps = {.drops_number_0 = false},
    .operations = kRawExchange,
    .is_plain = true,
    .evens_block_words = false,
    .stops_adc_alone = true,
};

/// The modes from here on are a visit: the module comes back to the channels and rates that it had before.
constexpr std::uint8_t kFirstHighMode = 64;
constexpr std::uint32_t kFirstCalibratedSubtype = 4;
constexpr std::uint32_t kFirstSubtypeWithShortBlocks = 5;

}  // namespace

Tomu::Tomu(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTomu, std::move(device), clock) {}

void Tomu::SetStartValues(const ParameterBlock& reply, Info& block, Traits&) {
  ResetChannels(block);
  if ((reply.kind >= 2 && reply.kind <= 8) || reply.kind == 10) subtype_ = reply.kind;
  if (reply.kind == kKindOltraRecorder) block.device_code |= qxadc::kHasRecorder;
  if (reply.kind == 10) block.device_code |= 0x20;
  block.digital_lines = 14;
  block.adc_external_start = block.adc_external_clock = 0;
  block.adc_rate_code = 240;
  block.adc_rate_hz = 25'000;
  block.adc_highest_rate_hz = 125'000;
  block.dac_rate_code = 960;
  block.dac_rate_hz = 100'000;
  block.adc_clock_hz = block.adc_external_clock_hz = block.dac_clock_hz = 96e6;
  block.dac_external_clock_hz = 1e6;
  block.adc_resolution_v = (subtype_ == 2 || subtype_ == 3 ? 1.25 : 9.5) / 32768;
  block.dac_resolution_v = 2.5 / 32768;
  if (subtype_ >= kFirstCalibratedSubtype) {
    block.adc_resolution_v = WrittenOr(reply.adc_resolution_v, block.adc_resolution_v);
    block.dac_resolution_v = WrittenOr(reply.dac_resolution_v, block.dac_resolution_v);
  }
  std::snprintf(block.name, sizeof block.name, "Oltra");
}

void Tomu::AdjustSettings(const Info& before, Info& caller, Info& block) {
  block.icp_mask = 0;
  if (before.adc_mode < kFirstHighMode && block.adc_mode >= kFirstHighMode) before_high_mode_ = before;
  if (before.adc_mode >= kFirstHighMode && block.adc_mode < kFirstHighMode) {
    block.adc_rate_code = before_high_mode_.adc_rate_code;
    block.dac_rate_code = before_high_mode_.dac_rate_code;
    block.adc_rate_hz = caller.adc_rate_hz = before_high_mode_.adc_rate_hz;
    block.dac_rate_hz = caller.dac_rate_hz = before_high_mode_.dac_rate_hz;
    block.adc_channel_mask = before_high_mode_.adc_channel_mask;
    block.differential_mask = before_high_mode_.differential_mask;
  }
  if (subtype_ < kFirstSubtypeWithShortBlocks) {
    block.adc_block_words = kMostAdcBlockWords;
    block.dac_block_words = kMostDacBlockWords;
  }
}

void Tomu::AdjustData(const Info&, Info& caller) {
  caller.icp_mask = 0;
}

StatusWord Tomu::Clear() {
  live_.With([](Info& block) { block.adc_mode = 0; });
  return Driver::Clear();
}

StatusWord Tomu::StartDac() {
  const StatusWord code = StartDacStream();
  return code != 0 ? code : ConfirmStart(dac_, SendSettings(Action::kNone, Action::kStart));
}

StatusWord Tomu::ExchangeWords(const Info& caller) {
  ParameterBlock request = AsParameters(MakeCommand(Command::kExchangeWords));
  std::ranges::copy(caller.exchanged_words, request.exchanged_words);
  qxadc::CardCommand command = AsCommand(request);
  const StatusWord code = channel_.Exchange(command);
  if (code != 0) return code;
  const ParameterBlock reply = AsParameters(command);
  live_.With([&](Info& block) { std::ranges::copy(reply.exchanged_words, block.exchanged_words); });
  return status::kOk;
}

StatusWord Tomu::SendBytes(std::span<const std::uint8_t> bytes, std::uint32_t& taken) {
  qxadc::CardCommand command = CommandWithBytes(Command::kSendBytes, bytes);
  if (const StatusWord code = channel_.Exchange(command); code != 0) return code;
  taken = command.length;
  return command.status != 0 ? command.status + status::kFailed : status::kOk;
}

}  // namespace qelora::drivers::usb
