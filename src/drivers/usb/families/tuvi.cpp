#include "drivers/usb/families/tuvi.h"

#include <cstdio>

#include "drivers/common/calibration.h"
#include "qxadc/device_type.h"
#include "qxadc/rates.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTuvi{
    .type = qxadc::kTypeNerva,
    .version = "Driver for Nerva USB version 4.0.11 Mar  7 2013",
    .layout = {.inputs = 1,
               .outputs = 0,
               .gain_codes = 32,
               .attenuator_codes = 0,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .switches = SwitchForm::kSeparateWords,
               .sends_transfer_words = true,
               .has_differential_mask = false,
               .has_digital_commands = false,
               .reads_clock_status = false},
    .adc = {0x100000, Size::Fixed(2), Size::Fixed(252)},
    .gaps = {.survives_long_gap = true},
    .is_plain = true,
    .keeps_alive = false,
    .stops_adc_alone = true,
};

constexpr double kNervaClockHz = 80e6;
constexpr std::uint32_t kUsualNervaDivider = 320;
constexpr std::uint8_t kFirstFastMode = 48;
constexpr std::uint16_t kHighestRecordedGain = 2;

bool KeepsRecord(const qxadc::DeviceInfoBlock& block) {
  return block.count_word >= 2;
}

/// A counted change makes the data server start all modules anew, and these come every second or by the thousand.
bool LeavesNervaMeasuringAlone(qxadc::CommandCode code) {
  using enum qxadc::CommandCode;
  return code == kGetClock || code == kListCard || code == kReadFile || code == kDeleteFile || code == kCreateFile ||
         code == kFileData || code == kCloseFile;
}

/// Puts the usual codes in the place of those that mean nothing, and derives the rate.
void FollowNervaRateCodes(bool has_mode, qxadc::DeviceInfoBlock& block) {
  qxadc::RateLaw law(qxadc::kTypeNerva);
  law.clock_hz = kNervaClockHz;
  law.rule = has_mode ? qxadc::RateRule::kSensorModes : qxadc::RateRule::kSensorDividers;
  const auto rate_hz = [&] { return qxadc::AdcRateHz(law, {block.adc_mode, block.adc_rate_code}, 1); };
  if (!rate_hz() && has_mode) block.adc_mode = 1;
  if (!rate_hz()) block.adc_rate_code = kUsualNervaDivider;
  block.adc_rate_hz = *rate_hz();
  block.adc_highest_rate_hz = has_mode && block.adc_mode < kFirstFastMode ? 50'000 : 500'000;
}

void ForgetDac(qxadc::DeviceInfoBlock& block) {
  block.dac_channel_mask = block.dac_rate_code = block.dac_option = 0;
  block.master_sync = 0;
  block.dac_clock_hz = block.dac_external_clock_hz = 0;
}

}  // namespace

Tuvi::Tuvi(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTuvi, std::move(device), clock) {}

Traits Tuvi::GetTraits() const {
  Traits traits = Driver::GetTraits();
  live_.With([&](const Info& block) {
    // The module may go over to the other codes by itself.
    traits.rate_rule = block.adc_mode == 0 ? qxadc::RateRule::kSensorDividers : qxadc::RateRule::kSensorModes;
    if (IsWritten(record_.values[0])) traits.highest_gain_code = kHighestRecordedGain;
  });
  return traits;
}

void Tuvi::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) {
  traits.calibrates_gains = true;
  block.adc_clock_hz = block.adc_external_clock_hz = kNervaClockHz;
  block.adc_resolution_v = WrittenOr(reply.adc_resolution_v, 9.694 / 32768);
  const float own = reply.adc_channel_resolution_v[0];
  const bool has_own = IsWritten(own) && std::bit_cast<std::uint32_t>(own) > 1;
  block.adc_channel_resolution_v[0] = has_own ? own : IsWritten(reply.adc_resolution_v) ? reply.adc_resolution_v : 0;
  std::snprintf(block.name, sizeof block.name, "Nerva");
}

void Tuvi::LoadCalibration() {
  if (HasRecord()) ReadModuleRecord();
}

void Tuvi::BeforeStart() {
  if (HasRecord()) memory_.MakeUp([this] { ReadModuleRecord(); });
  QueryDeviceState();
}

void Tuvi::TakeReply(const ParameterBlock& reply, Info& block) {
  const Info before = block;
  ReplyToBlock(kTuvi.layout, reply, block);
  ForgetDac(block);
  block.digital_output = before.digital_output;
  std::ranges::copy(reply.preamplifier_code, block.preamplifier_code);
  block.adc_channel_resolution_v[0] = reply.adc_channel_resolution_v[0];

  const std::span<const double> gains = qxadc::TraitsOf(qxadc::kTypeNerva).gains;
  std::uint16_t& code = block.gain_code[0];
  if (code >= gains.size()) code = KeepsRecord(block) ? kHighestRecordedGain : gains.size() - 1;
  block.gain[0] = gains[code];
  if (KeepsRecord(block) && code >= 1 && code <= kHighestRecordedGain) {
    block.gain[0] = WrittenOr(record_.values[code], gains[code]);
  }
  ApplyRecord(block);

  // A mode word above 255 means nothing, whatever its low byte.
  const bool has_mode = reply.kind != kKindLirra && (reply.adc_mode | reply.adc_mode_high) != 0;
  if (!has_mode || reply.adc_mode_high != 0) block.adc_mode = 0;
  FollowNervaRateCodes(has_mode, block);

  // The module has switches of its own, which a reader must learn of.
  const auto word = [](const Info& info) { return std::bit_cast<std::uint32_t>(info.adc_channel_resolution_v[0]); };
  if (!std::ranges::equal(block.gain_code, before.gain_code) || word(block) != word(before) ||
      block.adc_mode != before.adc_mode || block.adc_rate_code != before.adc_rate_code) {
    ++block.change_counter;
  }
}

void Tuvi::AdjustSettings(const Info& before, Info& caller, Info& block) {
  ForgetDac(block);
  block.digital_output_enable = caller.digital_output_enable;
  KeepModeGroup(before, block);
  ApplyRecord(block);
}

void Tuvi::AdjustData(const Info& block, Info& caller) {
  ForgetDac(caller);
  KeepModeGroup(block, caller);
}

StatusWord Tuvi::SendCommand(const qxadc::CardCommand& command) {
  if (!LeavesNervaMeasuringAlone(command.code)) CountChange();
  return Driver::SendCommand(command);
}

bool Tuvi::HasRecord() const {
  return live_.With(KeepsRecord);
}

StatusWord Tuvi::ReadModuleRecord() {
  Record record = record_;
  const StatusWord code = memory_.Read(record);
  live_.With([&](Info& block) {
    record_ = record;
    ApplyRecord(block);
  });
  return code;
}

void Tuvi::ApplyRecord(Info& block) const {
  if (!KeepsRecord(block) || !IsWritten(record_.values[0])) return;
  const std::uint16_t code = block.gain_code[0] = std::min(block.gain_code[0], kHighestRecordedGain);
  block.gain[0] = code == 0 ? 1.0 : PlausibleOr(double{record_.values[code]}, block.gain[0]);
  block.adc_offsets[0] = record_.offsets[code];
}

StatusWord Tuvi::GetCalibration(Info& caller) {
  const std::uint32_t channel = caller.adc_channel_mask;
  return live_.With([&](const Info& block) {
    if (!KeepsRecord(block)) {
      if (channel >= qxadc::kMaxAdcChannels) return status::kOutOfRange;
      caller.adc_channel_resolution_v[0] = block.adc_channel_resolution_v[channel];
      caller.adc_offsets[0] = 0;
    } else if (caller.selector == 0 && channel == 0) {
      const std::uint16_t code = caller.gain_code[0] = std::min(caller.gain_code[0], kHighestRecordedGain);
      caller.adc_channel_resolution_v[0] = record_.values[code];
      caller.adc_offsets[0] = record_.offsets[code];
    }
    return status::kOk;
  });
}

StatusWord Tuvi::SetCalibration(Info& caller) {
  const std::uint32_t channel = caller.adc_channel_mask;
  const float value = caller.adc_channel_resolution_v[0];
  return InTurn([&] {
    if (!HasRecord()) {
      if (channel >= qxadc::kMaxAdcChannels) return status::kOutOfRange;
      live_.With([&](Info& block) { block.adc_channel_resolution_v[channel] = value; });
      CountChange();
      return status::kOk;
    }
    if (const StatusWord code = memory_.Know([&] { return ReadModuleRecord(); }); code != 0) return code;
    live_.With([&](Info& block) {
      if (caller.selector == 0 && channel == 0) {
        const std::uint16_t code = caller.gain_code[0] = std::min(caller.gain_code[0], kHighestRecordedGain);
        if (code == 0 && value == 0) block.adc_channel_resolution_v[0] = 0;
        record_.values[code] = value;
        record_.offsets[code] = caller.adc_offsets[0];
      }
      ApplyRecord(block);
      ++block.change_counter;
    });
    return memory_.Write(record_, CalibrationStore::kWorking);
  });
}

StatusWord Tuvi::ReadCalibration(Info& caller) {
  const StatusWord outcome = InTurn([&] {
    if (HasRecord()) {
      if (const StatusWord code = ReadModuleRecord(); code != 0) return code;
      CountChange();
      return QueryDeviceState();
    }
    // The word itself came with the last reply.
    qxadc::CardCommand command = MakeCommand(Command::kReadCalibration);
    const StatusWord code = channel_.Exchange(command);
    if (const float word = command_buffer_.adc_channel_resolution_v[0]; code == 0 && IsWritten(word)) {
      live_.With([&](Info& block) { block.adc_channel_resolution_v[0] = word; });
      CountChange();
    }
    return code;
  });
  caller = GetData();
  return caller.status = outcome;
}

StatusWord Tuvi::WriteCalibration() {
  return InTurn([&] {
    if (!HasRecord()) {
      command_buffer_.adc_channel_resolution_v[0] = live_.Copy().adc_channel_resolution_v[0];
      return QueryDeviceState();
    }
    const StatusWord code = memory_.Know([&] { return ReadModuleRecord(); });
    return code != 0 ? code : memory_.Write(record_, CalibrationStore::kLasting);
  });
}

}  // namespace qelora::drivers::usb
