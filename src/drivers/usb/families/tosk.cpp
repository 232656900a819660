#include "drivers/usb/families/tosk.h"

#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTosk{
    .type = qxadc::kTypeKalda2,
    .version = "Driver for Tosk USB version 4.0.11 Mar  7 2013",
    .layout = {.inputs = 2,
               .gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .switches = SwitchForm::kSeparateWords,
               .sends_counts = false,
               .sends_transfer_words = true,
               .has_differential_mask = false,
               .has_digital_commands = false,
               .reads_mode = false,
               .reads_clock_status = false},
    .adc = {0x100000, Size::Fixed(64), Size::Fixed(252)},
    .dac = {0x100000, Size::Fixed(64), Size::Fixed(256)},
    .gaps = {.survives_long_gap = true, .drops_number_0 = false},
    .is_plain = true,
    .keeps_alive = false,
    .holds_back_dac = true,
};

}  // namespace

Tosk::Tosk(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTosk, std::move(device), clock) {}

void Tosk::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) {
  const bool is_lirra = reply.kind == kKindLirra;
  const bool has_attenuator = (block.device_code & kHasAttenuator) != 0;
  traits.rate_rule = qxadc::RateRule::kDivider;
  traits.adc_clock_hz = is_lirra ? 80e6 : 8e6;
  traits.attenuator = has_attenuator ? Attenuator::kFactor : Attenuator::kNone;

  ResetChannels(block);
  block.adc_channel_mask = 0b11;
  block.adc_channel_count = 2;
  for (int output = 0; output < kTosk.layout.outputs; ++output) {
    block.attenuator_code[output] = kOpenAttenuator;
    block.attenuation[output] = has_attenuator ? kOpenAttenuator / kAttenuatorSteps : 1;
  }
  block.adc_external_start = block.adc_external_clock = 0;
  block.adc_mode = is_lirra;
  block.adc_rate_code = 320;
  block.adc_rate_hz = is_lirra ? 250'000 : 25'000;
  block.adc_highest_rate_hz = is_lirra ? 500'000 : 50'000;
  block.dac_rate_code = is_lirra ? 160 : 40;
  block.dac_rate_hz = is_lirra ? 500'000 : 200'000;
  block.dac_external_clock_hz = is_lirra ? 1'000'000 : 200'000;
  block.adc_clock_hz = block.adc_external_clock_hz = block.dac_clock_hz = 8e6;
  block.adc_bits = is_lirra ? 16 : 20;
  block.adc_sample_words = is_lirra ? 1 : 2;
  block.adc_resolution_v = (is_lirra ? 11.2 : 0.525) / 32768;
  block.dac_resolution_v = (block.dac_outputs == 1 && reply.attenuator_code[0] != 0 ? 11.2 : 4.0) / 32768;
  TakeName(reply, is_lirra ? "Lirra-2a" : "Kalda-2a", block);
}

void Tosk::AdjustSettings(const Info& before, Info&, Info& block) {
  block.adc_mode = before.adc_mode;
}

void Tosk::AdjustData(const Info& block, Info& caller) {
  caller.adc_mode = block.adc_mode;
}

StatusWord Tosk::SendAdcStart() {
  if (!dac_.IsRunning()) return SendSettings(Action::kStart, Action::kNone);
  // The module must not take the waiting transfer as well as the one that replaces it.
  dac_.Stop();
  const StatusWord code = SendSettings(Action::kStart, Action::kStart);
  return code != 0 ? code : dac_.Start();
}

StatusWord Tosk::StopAdc() {
  adc_.Stop();
  dac_.Stop();  // The command stops both.
  return WithdrawStop(SendSettings(Action::kStop, Action::kStop));
}

StatusWord Tosk::StopDac() {
  dac_.Stop();
  const StatusWord stopped = SendSettings(Action::kStop, Action::kStop);
  const StatusWord restarted = adc_.IsRunning() ? SendSettings(Action::kStart, Action::kNone) : status::kOk;
  live_.With([](Info& block) { block.dac_position = 0; });
  return stopped != 0 ? stopped : restarted;
}

}  // namespace qelora::drivers::usb
