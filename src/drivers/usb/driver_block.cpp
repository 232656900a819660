// The operations that exchange a driver's block with its caller and with the module.

#include <cstring>

#include "drivers/usb/driver.h"
#include "qxadc/settings.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::DeviceInfoBlock;

constexpr int kClearedTextBytes = 4;

void CopyConstants(const DeviceInfoBlock& from, DeviceInfoBlock& to) {
  to.adc_present = from.adc_present;
  to.dac_present = from.dac_present;
  to.device_code = from.device_code;
  to.connection_kind = from.connection_kind;
  to.adc_bits = from.adc_bits;
  to.dac_bits = from.dac_bits;
  to.adc_sample_words = from.adc_sample_words;
  to.dac_sample_words = from.dac_sample_words;
  to.adc_channels = from.adc_channels;
  to.dac_outputs = from.dac_outputs;
  to.adc_transfer_words_most = from.adc_transfer_words_most;
  to.dac_transfer_words_most = from.dac_transfer_words_most;
  to.adc_block_words_most = from.adc_block_words_most;
  to.dac_block_words_most = from.dac_block_words_most;
  to.adc_transfer_blocks_most = from.adc_transfer_blocks_most;
  to.dac_transfer_blocks_most = from.dac_transfer_blocks_most;
  std::ranges::copy(from.driver_version, to.driver_version);
  to.driver_version_code = from.driver_version_code;
}

void CopyLiveFields(const DeviceInfoBlock& from, DeviceInfoBlock& to) {
  to.adc_running = from.adc_running;
  to.dac_running = from.dac_running;
  to.adc_position = from.adc_position;
  to.dac_position = from.dac_position;
  to.dac_blocks_sent = from.dac_blocks_sent;
  to.flag = from.flag;
  to.last_completion_counter = from.last_completion_counter;
  to.completion_interval = from.completion_interval;
  to.counter_frequency_hz = from.counter_frequency_hz;
  to.change_counter = from.change_counter;
}

void CopyRates(const DeviceInfoBlock& from, DeviceInfoBlock& to) {
  to.adc_rate_code = from.adc_rate_code;
  to.adc_rate_hz = from.adc_rate_hz;
  to.adc_highest_rate_hz = from.adc_highest_rate_hz;
  to.adc_clock_hz = from.adc_clock_hz;
  to.adc_external_clock_hz = from.adc_external_clock_hz;
  to.dac_rate_code = from.dac_rate_code;
  to.dac_rate_hz = from.dac_rate_hz;
  to.dac_usual_rate_hz = from.dac_usual_rate_hz;
  to.dac_clock_hz = from.dac_clock_hz;
  to.dac_external_clock_hz = from.dac_external_clock_hz;
}

StatusWord CheckMasks(const DeviceInfoBlock& caller, const DeviceInfoBlock& block) {
  if ((caller.adc_channel_mask | caller.icp_mask) & ~qxadc::LowBits(block.adc_channels)) return status::kOutOfRange;
  return caller.dac_channel_mask & ~qxadc::LowBits(block.dac_outputs) ? status::kBadDacMask : status::kOk;
}

}  // namespace

Traits Driver::GetTraits() const {
  return live_.With([&](const Info&) { return traits_; });
}

DeviceInfoBlock Driver::GetData() const {
  Info copy = live_.With([&](const Info& block) { return saved_.value_or(block); });
  copy.current_counter = CounterOf(clock_);
  copy.user_data_size = 0;
  copy.released = released_;
  return copy;
}

StatusWord Driver::Clear() {
  return InTurn([&] {
    live_.With([](Info& block) {
      std::fill_n(block.device_text, kClearedTextBytes, 0);
      block.adc_running = block.dac_running = 0;
      block.start_time = 0;
    });
    return status::kOk;
  });
}

StatusWord Driver::PutData(Info& caller) {
  return InTurn([&] {
    live_.With([&](Info& block) {
      caller.status = caller.dsp_number = 0;
      CopyConstants(block, caller);
      CopyLiveFields(block, caller);
      caller.adc_ring_words = block.adc_running ? block.adc_ring_words : profile_.adc.ring_words;
      caller.dac_ring_words = block.dac_running ? block.dac_ring_words : profile_.dac.ring_words;
      HoldSizes(caller);
      if (profile_.evens_block_words) {
        caller.adc_block_words &= ~1;
        caller.dac_block_words &= ~1;
      }
      CountTransferWords(caller);
      AdjustData(block, caller);
      block = caller;
    });
    return status::kOk;
  });
}

StatusWord Driver::GetInfo(Info& caller) {
  const StatusWord code = InTurn([&] { return QueryDeviceState(); });
  caller = GetData();
  return caller.status = code;
}

StatusWord Driver::PutInfo(Info& caller, Put put) {
  const bool is_spared = profile_.spares_change_counter && caller.change_counter == kLeaveChangeCounter;
  return InTurn([&] {
    const StatusWord refusal = live_.With([&](Info& block) {
      if (const StatusWord code = profile_.checks_masks ? CheckMasks(caller, block) : 0; code != 0) return code;
      const Info before = block;
      TakeSettings(caller, block);
      AdjustSettings(before, caller, block);
      CountChannels(profile_.layout, block);
      CountTransferWords(block);
      // Before the module hears of it, so that no reader takes samples of the new settings for the old.
      if (put == Put::kAsChange && !is_spared) ++block.change_counter;
      return status::kOk;
    });
    if (refusal != 0 || put == Put::kLocally) return refusal;
    const StatusWord code = SendNewSettings();
    return code != 0 ? code + status::kFailed : status::kOk;
  });
}

StatusWord Driver::GetFlags(std::uint64_t& flags) {
  return InTurn([&] {
    const StatusWord code = QueryDeviceState();
    const auto [first, second] = command_buffer_.status_words;
    flags = profile_.is_plain ? std::uint64_t{second} << 32 | first : std::uint64_t{first} << 32 | second;
    return code;
  });
}

void Driver::HoldSizes(Info& caller) const {
  caller.adc_transfer_blocks = profile_.adc.transfer_blocks.Hold(caller.adc_transfer_blocks);
  caller.dac_transfer_blocks = profile_.dac.transfer_blocks.Hold(caller.dac_transfer_blocks);
  caller.adc_block_words = profile_.adc.block_words.Hold(caller.adc_block_words);
  caller.dac_block_words = profile_.dac.block_words.Hold(caller.dac_block_words);
}

void Driver::TakeSettings(Info& caller, Info& block) const {
  const SettingsLayout& layout = profile_.layout;
  block.adc_channel_mask = caller.adc_channel_mask;
  block.dac_channel_mask = caller.dac_channel_mask;
  block.icp_mask = caller.icp_mask;
  block.icp_second_mode_mask = caller.icp_second_mode_mask;
  if (layout.has_differential_mask) block.differential_mask = caller.differential_mask;
  for (int input = 0; input < layout.inputs; ++input) {
    block.gain_code[input] = caller.gain_code[input];
    block.gain[input] = caller.gain[input];
    block.preamplifier_code[input] = caller.preamplifier_code[input];
    block.preamplifier_gain[input] = caller.preamplifier_gain[input];
  }
  for (int output = 0; output < layout.outputs; ++output) {
    block.attenuator_code[output] = caller.attenuator_code[output];
    block.attenuation[output] = caller.attenuation[output];
  }

  block.adc_mode = caller.adc_mode;
  CopyRates(caller, block);
  block.adc_external_start = caller.adc_external_start;
  block.adc_external_clock = caller.adc_external_clock;
  block.adc_options[0] = caller.adc_options[0];
  block.dac_option = caller.dac_option;
  block.master_sync = caller.master_sync;
  if (layout.switches != SwitchForm::kSeparateWords) {
    block.adc_options[1] = caller.adc_options[1];
    block.dac_external_start = caller.dac_external_start;
    block.dac_external_clock = caller.dac_external_clock;
    block.start_time = caller.start_time;
  }
  block.digital_output = caller.digital_output;
  if (layout.has_digital_commands) block.digital_output_enable = caller.digital_output_enable;

  HoldSizes(caller);
  const int odd_bit = profile_.evens_block_words;
  block.adc_transfer_blocks = caller.adc_transfer_blocks;
  block.dac_transfer_blocks = caller.dac_transfer_blocks;
  block.adc_block_words = caller.adc_block_words & ~odd_bit;
  block.dac_block_words = caller.dac_block_words & ~odd_bit;
  if (const auto& buffer = profile_.dac_buffer_words) {
    block.dac_buffer_words = caller.dac_buffer_words = buffer->Hold(caller.dac_buffer_words);
  }
}

void Driver::KeepModeGroup(const Info& before, Info& block) {
  if (before.adc_mode == 0 || block.adc_mode == 0) block.adc_mode = before.adc_mode;
}

void Driver::TakeReply(const ParameterBlock& reply, Info& block) {
  ReplyToBlock(profile_.layout, reply, block);
}

StatusWord Driver::QueryDeviceState() {
  command_buffer_.code = Command::kQueryState;
  return ExchangeCommandBuffer(true);
}

StatusWord Driver::SendSettings(Action adc, Action dac) {
  command_buffer_ = live_.With([&](Info& block) {
    if (!profile_.checks_masks) {
      block.adc_channel_mask &= qxadc::LowBits(block.adc_channels);
      CountChannels(profile_.layout, block);
    }
    return BlockToSettings(profile_.layout, block);
  });
  command_buffer_.adc_action = adc;
  command_buffer_.dac_action = dac;
  return ExchangeCommandBuffer(!profile_.is_plain);
}

StatusWord Driver::ExchangeCommandBuffer(bool takes_reply) {
  qxadc::CardCommand command = AsCommand(command_buffer_);
  const StatusWord code = channel_.Exchange(command);
  command_buffer_ = AsParameters(command);
  if (code == 0 && takes_reply) live_.With([&](Info& block) { TakeReply(command_buffer_, block); });
  return code;
}

void Driver::CountChange() {
  live_.With([](Info& block) { ++block.change_counter; });
}

}  // namespace qelora::drivers::usb
