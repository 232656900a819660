#include "drivers/usb/families/tezo.h"

#include "drivers/common/calibration.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTezo{
    .type = qxadc::kTypeKalda,
    .version = "Driver USB for Kaldaxx version 4.0.11 Mar  7 2013",
    .layout = {.inputs = 8,
               .outputs = 1,
               .gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .paired_up_to = 4,
               .switches = SwitchForm::kFlagsAt176,
               .sends_transfer_words = true,
               .has_differential_mask = false,
               .reads_clock_status = false},
    .adc = {0x100000, {8, 1, 64}, Size::Fixed(252)},
    .dac = {0x100000, {64, 1, 64}, Size::Fixed(256)},
    .dac_buffer_words = Size{0x10000, 0x400, 0x80000},
    .gaps = {.survives_long_gap = true, .drops_number_0 = false, .numbers_from_0 = true},
    .operations = kCalibration | kRecord | kRawExchange,
    .is_plain = true,
    .keeps_alive = false,
    .spares_change_counter = true,
    .holds_back_dac = true,
};

constexpr std::uint32_t kLastEarlyRevision = 3;
constexpr std::uint16_t kFirstCountWordWithUpdates = 3;
constexpr std::uint16_t kFullModelBit = 1 << 1;

const char* UsualTezoName(bool is_lirra, const qxadc::DeviceInfoBlock& block) {
  const bool is_small = block.adc_channels <= kTezo.layout.paired_up_to;
  if (is_lirra) return is_small ? "Lirra-4" : "Lirra-8";
  if (block.device_code & kFullModelBit) return is_small ? "Kalda-4" : "Kalda-8";
  return is_small ? "Kalda-4m" : "Kalda-8m";
}

}  // namespace

Tezo::Tezo(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTezo, std::move(device), clock) {}

void Tezo::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) {
  const bool is_lirra = reply.kind == kKindLirra;
  const bool has_attenuator = (block.device_code & kHasAttenuator) != 0;
  traits.rate_rule = is_lirra ? qxadc::RateRule::kDivider : qxadc::RateRule::kOfType;
  if (is_lirra) traits.adc_clock_hz = 80e6;
  traits.attenuator = has_attenuator ? Attenuator::kFactor : Attenuator::kNone;
  started_ = stopped_ = false;
  is_late_revision_ = reply.serial > kLastEarlyRevision;

  ResetChannels(block);
  block.attenuator_code[0] = kOpenAttenuator;
  if (has_attenuator) block.attenuation[0] = kOpenAttenuator / kAttenuatorSteps;
  block.adc_external_start = block.adc_external_clock = 0;
  block.adc_mode = is_lirra ? 0 : 2;
  block.adc_rate_code = is_lirra ? 320 : 160;
  block.adc_rate_hz = is_lirra ? 250'000 : 25'000;
  block.adc_highest_rate_hz = is_lirra ? 500'000 : 50'000;
  block.adc_clock_hz = block.adc_external_clock_hz = 500'000;
  block.dac_rate_code = is_lirra ? 160 : 400;
  block.dac_rate_hz = block.dac_usual_rate_hz = is_lirra ? 500'000 : 200'000;
  block.dac_clock_hz = block.dac_external_clock_hz = block.dac_rate_hz;
  if (reply.kind == 1 || is_lirra) block.dac_buffer_words = block.dac_buffer_words_most = is_lirra ? 0x40000 : 0x4000;
  block.digital_input = block.digital_output = block.digital_output_enable = 0;
  block.device_kind = static_cast<std::uint16_t>(reply.kind);
  TakeResolutions(reply, kUsualAdcResolutionV, kUsualDacResolutionV, block);
  TakeName(reply, UsualTezoName(is_lirra, block), block);
}

void Tezo::TakeReply(const ParameterBlock& reply, Info& block) {
  Driver::TakeReply(reply, block);
  if (reply.kind == kKindLirra) block.adc_mode = 0;
}

void Tezo::AdjustSettings(const Info& before, Info&, Info& block) {
  KeepModeGroup(before, block);
  if (!IsLateKind(block.device_kind)) block.dac_buffer_words = before.dac_buffer_words;
}

void Tezo::AdjustData(const Info& block, Info& caller) {
  caller.icp_mask = 0;
  caller.adc_transfer_words = block.adc_transfer_words;
  caller.dac_transfer_words = block.dac_transfer_words;
  KeepModeGroup(block, caller);
}

std::int32_t Tezo::LeastRingWords(qxadc::Side side, const Info& block) const {
  return 2 * (side == qxadc::Side::kAdc ? kMostAdcBlockWords * block.adc_transfer_blocks
                                        : kMostDacBlockWords * block.dac_transfer_blocks);
}

bool Tezo::SendsSettings() const {
  return !started_ || live_.Copy().count_word >= kFirstCountWordWithUpdates;
}

StatusWord Tezo::SendNewSettings() {
  if (!SendsSettings()) return status::kOk;
  if (!started_) stopped_ = false;
  return SendSettings(started_ ? Action::kUpdate : Action::kNone, Action::kNone);
}

void Tezo::BeforeStart() {
  if (stopped_ && is_late_revision_) SendSettings(Action::kNone, Action::kNone);
  started_ = true;
  stopped_ = false;
}

void Tezo::BeforeStop(qxadc::Side side) {
  stopped_ = true;
  if (side == qxadc::Side::kAdc) started_ = false;
}

StatusWord Tezo::StartDac() {
  const StatusWord code = SendSettings(Action::kNone, Action::kStart);
  return code != 0 ? ConfirmStart(dac_, code) : StartDacStream();
}

StatusWord Tezo::StopAdc() {
  adc_.Halt();
  dac_.Halt();
  StatusWord code = is_late_revision_ ? SendSettings(Action::kStop, Action::kStop) : status::kOk;
  adc_.Stop();
  dac_.Stop();
  if (!is_late_revision_) code = SendSettings(Action::kStop, Action::kStop);
  live_.With([](Info& block) { block.dac_position = 0; });
  return WithdrawStop(code);
}

std::uint32_t Tezo::RecordCount() const {
  return IsLateKind(GetData().device_kind) ? 42 : 38;
}

void Tezo::AdjustRecord(std::span<std::uint16_t, 2> words) const {
  constexpr std::uint16_t kNotInRecord = 2;
  const bool is_in_record = IsLateKind(GetData().device_kind);
  for (std::uint16_t& word : words) word = is_in_record ? word != 0 : kNotInRecord;
}

}  // namespace qelora::drivers::usb
