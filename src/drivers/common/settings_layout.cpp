#include "drivers/common/settings_layout.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "qxadc/settings.h"

namespace qelora::drivers {
namespace {

using qxadc::DeviceInfoBlock;
using qxadc::LowBits;

constexpr int kFlagWordAt176 = 0;
constexpr int kFlagWordAt184 = 4;
constexpr int kNanosecondsPerOffsetUnit = 100;
constexpr std::uint16_t kLargestCountWord = 1000;

bool IsPaired(const SettingsLayout& layout, const DeviceInfoBlock& block) {
  return block.adc_channels <= layout.paired_up_to;
}

void WriteInputs(const SettingsLayout& layout, const DeviceInfoBlock& block, ParameterBlock& settings) {
  const bool paired = IsPaired(layout, block);
  const auto sent = [=](std::uint32_t mask, int bits) { return (paired ? SpreadMask(mask) : mask) & LowBits(bits); };
  settings.adc_channel_mask = sent(block.adc_channel_mask, layout.adc_mask_bits);
  settings.icp_mask = sent(block.icp_mask, layout.other_mask_bits);
  settings.icp_second_mode_mask = sent(block.icp_second_mode_mask, layout.other_mask_bits);
  if (layout.has_differential_mask) {
    settings.differential_mask = block.differential_mask & LowBits(layout.other_mask_bits);
  }
  // A paired module has a code for each bit of its masks.
  for (int entry = 0; entry < (paired ? layout.adc_mask_bits : layout.gain_codes); ++entry) {
    settings.gain_code[entry] = block.gain_code[paired ? entry / 2 : entry];
    settings.preamplifier_code[entry] = block.preamplifier_code[paired ? entry / 2 : entry];
  }
}

void TakeMask(std::uint32_t told, int channels, std::uint32_t& mask) {
  if (mask != 0 && told != 0 && (told & ~LowBits(channels)) == 0) mask = told;
}

void ReadInputs(const SettingsLayout& layout, const ParameterBlock& reply, DeviceInfoBlock& block) {
  const bool paired = IsPaired(layout, block);
  const auto taken = [&](std::uint32_t mask) {
    return paired ? CompactMask(mask & LowBits(layout.adc_mask_bits)) : mask;
  };
  TakeMask(taken(reply.adc_channel_mask), block.adc_channels, block.adc_channel_mask);
  block.icp_mask = taken(reply.icp_mask) & LowBits(block.adc_channels);
  block.icp_second_mode_mask = taken(reply.icp_second_mode_mask);
  if (layout.has_differential_mask) block.differential_mask = reply.differential_mask;
  // It does not tell the preamplifiers' codes, which stay as they were set.
  for (int input = 0; input < (paired ? layout.gain_codes / 2 : layout.gain_codes); ++input) {
    block.gain_code[input] = reply.gain_code[paired ? 2 * input + 1 : input];
  }
}

std::uint16_t FlagWordOf(const DeviceInfoBlock& block) {
  const auto flag = [](bool on, Flag bit) { return on ? bit : 0; };
  return flag(block.adc_external_start, kAdcExternalStart) | flag(block.dac_external_start, kDacExternalStart) |
         flag(block.adc_external_clock, kAdcExternalClock) | flag(block.dac_external_clock, kDacExternalClock) |
         flag(!block.master_sync, kNotMaster) | flag(block.start_time, kHasStartTime);
}

void TakeFlagWord(std::uint16_t flags, DeviceInfoBlock& block) {
  block.adc_external_start = (flags & kAdcExternalStart) != 0;
  block.dac_external_start = (flags & kDacExternalStart) != 0;
  block.adc_external_clock = (flags & kAdcExternalClock) != 0;
  block.dac_external_clock = (flags & kDacExternalClock) != 0;
  block.master_sync = (flags & kNotMaster) == 0;
}

void TakeClock(const ClockRecord& clock, DeviceInfoBlock& block) {
  block.device_clock_s = static_cast<std::int64_t>(clock.time);
  block.clock_offset_ns = clock.offset_ns;
  block.clock_value = clock.value;
  block.clock_flags = clock.flags;
  block.clock_synchronised = clock.synchronised;
  block.satellites = clock.satellites;
  block.ptp_role = static_cast<qxadc::PtpRole>(clock.ptp_role);
}

void WriteSwitches(SwitchForm form, const DeviceInfoBlock& block, ParameterBlock& settings) {
  switch (form) {
    case SwitchForm::kFlagsAt184:
      settings.switches[kFlagWordAt184] = FlagWordOf(block);
      std::memcpy(&settings.gain_code[kClockRecordEntry], &block.start_time, sizeof block.start_time);
      settings.dac_buffer_words = block.dac_buffer_words;
      break;
    case SwitchForm::kFlagsAt176:
      settings.switches[kFlagWordAt176] = FlagWordOf(block);
      settings.clock_time = static_cast<std::uint32_t>(block.start_time);
      settings.dac_buffer_words = block.dac_buffer_words;
      break;
    case SwitchForm::kSeparateWords:
      settings.switches[0] = block.adc_external_start;
      settings.switches[1] = block.adc_external_clock;
      settings.switches[2] = block.adc_options[0];
      settings.switches[3] = static_cast<std::uint16_t>(block.dac_option);
      settings.switches[4] = static_cast<std::uint16_t>(block.master_sync);
      break;
  }
}

void ReadSwitches(SwitchForm form, const ParameterBlock& reply, DeviceInfoBlock& block) {
  switch (form) {
    case SwitchForm::kFlagsAt184:
      TakeFlagWord(reply.switches[kFlagWordAt184], block);
      TakeClock(ReadClockRecord(reply), block);
      block.dac_buffer_words = reply.dac_buffer_words;
      break;
    case SwitchForm::kFlagsAt176:
      TakeFlagWord(reply.switches[kFlagWordAt176], block);
      TakeClock({reply.clock_time, std::int64_t{reply.clock_offset_100ns} * kNanosecondsPerOffsetUnit,
                 std::bit_cast<std::uint64_t>(reply.clock_value), reply.clock_flags, reply.clock_synchronised,
                 reply.satellites, reply.ptp_role},
                block);
      if (IsLateKind(reply.kind)) block.dac_buffer_words = reply.dac_buffer_words;
      break;
    case SwitchForm::kSeparateWords:
      block.adc_external_start = reply.switches[0];
      block.adc_external_clock = reply.switches[1];
      block.adc_options[0] = reply.switches[2];
      block.dac_option = reply.switches[3];
      block.master_sync = reply.switches[4];
      break;
  }
}

}  // namespace

ParameterBlock BlockToSettings(const SettingsLayout& layout, const DeviceInfoBlock& block) {
  ParameterBlock settings{};
  settings.code = Command::kSettings;
  settings.device_code = block.device_code;
  WriteInputs(layout, block, settings);
  WriteSwitches(layout.switches, block, settings);
  settings.dac_channel_mask = block.dac_channel_mask & LowBits(layout.other_mask_bits);
  std::copy_n(block.attenuator_code, layout.attenuator_codes, settings.attenuator_code);
  if (layout.sends_counts) {
    settings.adc_channel_count = block.adc_channel_count;
    settings.dac_channel_count = block.dac_channel_count;
  }
  settings.adc_mode = block.adc_mode;
  settings.adc_rate_code = static_cast<std::uint16_t>(block.adc_rate_code);
  settings.dac_rate_code = static_cast<std::uint16_t>(block.dac_rate_code);
  settings.adc_words = layout.sends_transfer_words ? block.adc_transfer_words : block.adc_block_words;
  settings.dac_words = layout.sends_transfer_words ? block.dac_transfer_words : block.dac_block_words;
  settings.digital_output = block.digital_output;
  if (layout.has_digital_commands) {
    settings.digital_input = block.digital_input;
    settings.digital_output_enable = block.digital_output_enable;
  }
  return settings;
}

void ReplyToBlock(const SettingsLayout& layout, const ParameterBlock& reply, DeviceInfoBlock& block) {
  ReadInputs(layout, reply, block);
  ReadSwitches(layout.switches, reply, block);
  TakeMask(reply.dac_channel_mask, block.dac_outputs, block.dac_channel_mask);
  CountChannels(layout, block);
  std::copy_n(reply.attenuator_code, layout.attenuator_codes, block.attenuator_code);
  if (layout.reads_mode) block.adc_mode = reply.adc_mode;
  block.adc_rate_code = reply.adc_rate_code;
  block.dac_rate_code = reply.dac_rate_code;
  if (!layout.sends_transfer_words) {
    block.adc_block_words =
        std::min<int>(std::max<int>(reply.adc_words, layout.least_block_words), block.adc_block_words_most);
    block.dac_block_words = std::min<int>(std::max<int>(reply.dac_words, 1), block.dac_block_words_most);
    CountTransferWords(block);
  }
  std::ranges::copy(reply.sync_words, block.sync_words);
  if (layout.reads_clock_status) block.clock_status = reply.clock_status;
  std::ranges::copy(reply.device_text, block.device_text);
  std::end(block.device_text)[-1] = 0;
  block.digital_input = reply.digital_input;
  block.digital_output = reply.digital_output;
  if (layout.has_digital_commands) block.digital_output_enable = reply.digital_output_enable;
}

void CountChannels(const SettingsLayout& layout, DeviceInfoBlock& block) {
  block.adc_channel_count = std::popcount(block.adc_channel_mask & LowBits(layout.inputs));
  block.dac_channel_count = std::popcount(block.dac_channel_mask & LowBits(layout.outputs));
}

void CountTransferWords(DeviceInfoBlock& block) {
  block.adc_transfer_words = std::uint32_t{block.adc_transfer_blocks} * block.adc_block_words;
  block.dac_transfer_words = std::uint32_t{block.dac_transfer_blocks} * block.dac_block_words;
}

std::uint16_t CountWordOf(const ParameterBlock& reply) {
  return reply.count_word >= 1 && reply.count_word <= kLargestCountWord ? reply.count_word : 1;
}

void TakeName(const ParameterBlock& reply, const char* usual, DeviceInfoBlock& block) {
  const bool has_own = block.count_word > 1 && reply.name[0] != 0 && std::end(reply.name)[-1] == 0;
  std::snprintf(block.name, sizeof block.name, "%s", has_own ? reply.name : usual);
}

}  // namespace qelora::drivers
