#include "drivers/common/block_fields.h"

#include <algorithm>
#include <cstdio>

#include "qxadc/settings.h"

namespace qelora::drivers {
namespace {

using qxadc::DeviceInfoBlock;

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

}  // namespace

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
  to.adc_words = from.adc_words;
  std::ranges::copy(from.adc_lost, to.adc_lost);
  to.dac_position = from.dac_position;
  to.dac_blocks_sent = from.dac_blocks_sent;
  to.flag = from.flag;
  to.last_completion_counter = from.last_completion_counter;
  to.completion_interval = from.completion_interval;
  to.counter_frequency_hz = from.counter_frequency_hz;
  to.change_counter = from.change_counter;
}

void SetDriverVersion(const char* text, DeviceInfoBlock& block) {
  constexpr std::uint32_t kVersionCode = 0x0004000B;
  std::snprintf(block.driver_version, sizeof block.driver_version, "%s", text);
  block.driver_version_code = kVersionCode;
}

void ResetChannels(int inputs, int outputs, DeviceInfoBlock& block) {
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    block.gain_code[input] = block.preamplifier_code[input] = 0;
    block.gain[input] = block.preamplifier_gain[input] = input < inputs;
  }
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) {
    block.attenuator_code[output] = 0;
    block.attenuation[output] = output < outputs;
  }
}

StatusWord CheckMasks(const DeviceInfoBlock& caller, const DeviceInfoBlock& block, StatusWord bad_adc_mask,
                      StatusWord bad_dac_mask) {
  if ((caller.adc_channel_mask | caller.icp_mask) & ~qxadc::LowBits(block.adc_channels)) return bad_adc_mask;
  return caller.dac_channel_mask & ~qxadc::LowBits(block.dac_outputs) ? bad_dac_mask : 0;
}

void TakeChannelsAndSwitches(const SettingsLayout& layout, int inputs, const DeviceInfoBlock& caller,
                             DeviceInfoBlock& block) {
  block.adc_channel_mask = caller.adc_channel_mask;
  block.dac_channel_mask = caller.dac_channel_mask;
  block.icp_mask = caller.icp_mask;
  block.icp_second_mode_mask = caller.icp_second_mode_mask;
  if (layout.has_differential_mask) block.differential_mask = caller.differential_mask;
  for (int input = 0; input < inputs; ++input) {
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
}

void KeepModeGroup(const DeviceInfoBlock& before, DeviceInfoBlock& block) {
  if (before.adc_mode == 0 || block.adc_mode == 0) block.adc_mode = before.adc_mode;
}

void KeepPreamplifiers(const DeviceInfoBlock& before, DeviceInfoBlock& block) {
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    block.preamplifier_code[input] = before.preamplifier_code[input];
    block.preamplifier_gain[input] = before.preamplifier_gain[input];
  }
}

double DacWordsPerSecond(const qxadc::DeviceInfoBlock& block) {
  return block.dac_rate_hz * block.dac_channel_count * block.dac_sample_words;
}

bool IsDacDue(const qxadc::DeviceInfoBlock& block, std::uint64_t words_sent) {
  /// What is left to play when the ADC's next transfer comes, which takes seconds at a low rate.
  constexpr double kLeastDacLeadS = 0.3;
  const double dac_words_per_s = DacWordsPerSecond(block);
  const double adc_words_per_s = block.adc_rate_hz * block.adc_channel_count * block.adc_sample_words;
  const bool is_rate_known = !block.adc_external_clock && !block.dac_external_clock;
  if (adc_words_per_s == 0 || !is_rate_known) return true;
  const double adc_transfer_s = block.adc_transfer_words / adc_words_per_s;
  const double most_ahead = std::max(kLongestDacLeadS, adc_transfer_s + kLeastDacLeadS) * dac_words_per_s;
  if (block.dac_buffer_words != 0 && block.dac_buffer_words <= 1.2 * most_ahead) return true;
  const double played_s = block.adc_running ? static_cast<double>(block.adc_words) / adc_words_per_s : 0;
  return static_cast<double>(words_sent) < most_ahead + played_s * dac_words_per_s;
}

std::int64_t CounterOf(const platform::Clock& clock) {
  return std::chrono::nanoseconds(clock.Now().time_since_epoch()).count();
}

void ForgetRun(DeviceInfoBlock& block) {
  constexpr int kClearedTextBytes = 4;
  std::fill_n(block.device_text, kClearedTextBytes, 0);
  block.adc_running = block.dac_running = 0;
  block.start_time = 0;
}

}  // namespace qelora::drivers
