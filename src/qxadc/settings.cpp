#include "qxadc/settings.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "qxadc/device_type.h"
#include "qxadc/rates.h"

namespace qelora::qxadc {
namespace {

void LimitMasks(const TypeTraits& traits, DeviceInfoBlock& block) {
  const std::uint32_t inputs = LowBits(block.adc_channels);
  block.adc_channel_mask = block.digital_mode ? inputs : block.adc_channel_mask & inputs;
  block.differential_mask &= inputs;
  block.icp_mask &= traits.has_icp ? inputs : 0;
  block.icp_second_mode_mask &= block.icp_mask;
  block.dac_channel_mask &= LowBits(block.dac_outputs);
  block.digital_output &= LowBits(block.digital_lines);
  block.digital_output_enable &= LowBits(block.digital_lines);
  block.adc_channel_count = std::popcount(block.adc_channel_mask);
  block.dac_channel_count = std::popcount(block.dac_channel_mask);
}

void DeriveGains(const TypeTraits& traits, const DeviceInfoBlock& current, DeviceInfoBlock& block) {
  for (int input = 0; input < block.adc_channels; ++input) {
    if (block.gain_code[input] >= traits.gains.size()) block.gain_code[input] = current.gain_code[input];
    if (block.preamplifier_code[input] >= std::size(kPreamplifierGains)) {
      block.preamplifier_code[input] = current.preamplifier_code[input];
    }
    block.gain[input] = traits.gains[std::min<std::size_t>(block.gain_code[input], traits.gains.size() - 1)];
    block.preamplifier_gain[input] =
        kPreamplifierGains[std::min<std::size_t>(block.preamplifier_code[input], std::size(kPreamplifierGains) - 1)];
  }
}

void DeriveRates(int type, const DeviceInfoBlock& current, DeviceInfoBlock& block) {
  const int channels = block.adc_channel_count;
  const RateLaw law(type, current);
  AdcRateCodes codes{block.adc_mode, block.adc_rate_code};
  if (!AdcRateHz(law, codes, channels)) codes = {current.adc_mode, current.adc_rate_code};
  if (!AdcRateHz(law, codes, channels)) codes = NearestAdcCodes(law, current.adc_rate_hz, channels);
  block.adc_mode = codes.mode;
  block.adc_rate_code = codes.divider;
  block.adc_rate_hz = *AdcRateHz(law, codes, channels);

  if (!DacRateHz(block.dac_rate_code, block.dac_clock_hz)) block.dac_rate_code = current.dac_rate_code;
  // The "+" makes a copy: no reference may bind to a packed field.
  block.dac_rate_hz = DacRateHz(block.dac_rate_code, block.dac_clock_hz).value_or(+current.dac_rate_hz);

  if (!std::isfinite(block.adc_external_clock_hz)) block.adc_external_clock_hz = current.adc_external_clock_hz;
  if (!std::isfinite(block.dac_external_clock_hz)) block.dac_external_clock_hz = current.dac_external_clock_hz;
}

}  // namespace

DeviceInfoBlock WithSettings(int type, const DeviceInfoBlock& current, const DeviceInfoBlock& wanted) {
  const TypeTraits traits = TraitsOf(type);
  DeviceInfoBlock block = current;
  CopySettings(wanted, block);
  LimitMasks(traits, block);
  DeriveGains(traits, current, block);
  DeriveRates(type, current, block);
  return block;
}

bool HaveSameFrames(const DeviceInfoBlock& a, const DeviceInfoBlock& b) {
  const bool same_adc = a.adc_channel_mask == b.adc_channel_mask && a.adc_rate_hz == b.adc_rate_hz;
  const bool same_dac = a.dac_channel_mask == b.dac_channel_mask && a.dac_rate_hz == b.dac_rate_hz;
  return same_adc && (same_dac || !a.dac_running);
}

void CopySettings(const DeviceInfoBlock& from, DeviceInfoBlock& to) {
  to.adc_channel_mask = from.adc_channel_mask;
  to.adc_channel_count = from.adc_channel_count;
  to.icp_mask = from.icp_mask;
  to.icp_second_mode_mask = from.icp_second_mode_mask;
  to.differential_mask = from.differential_mask;
  for (int input = 0; input < to.adc_channels; ++input) {
    to.gain_code[input] = from.gain_code[input];
    to.gain[input] = from.gain[input];
    to.preamplifier_code[input] = from.preamplifier_code[input];
    to.preamplifier_gain[input] = from.preamplifier_gain[input];
  }
  to.adc_mode = from.adc_mode;
  to.adc_rate_code = from.adc_rate_code;
  to.adc_rate_hz = from.adc_rate_hz;
  to.adc_external_start = from.adc_external_start;
  to.adc_external_clock = from.adc_external_clock;
  to.adc_external_clock_hz = from.adc_external_clock_hz;

  to.dac_channel_mask = from.dac_channel_mask;
  to.dac_channel_count = from.dac_channel_count;
  to.dac_rate_code = from.dac_rate_code;
  to.dac_rate_hz = from.dac_rate_hz;
  to.dac_external_start = from.dac_external_start;
  to.dac_external_clock = from.dac_external_clock;
  to.dac_external_clock_hz = from.dac_external_clock_hz;

  to.master_sync = from.master_sync;
  to.digital_output = from.digital_output;
  to.digital_output_enable = from.digital_output_enable;
}

}  // namespace qelora::qxadc
