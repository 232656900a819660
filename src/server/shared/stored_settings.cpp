#include "server/shared/stored_settings.h"

#include <algorithm>

namespace qelora::server {
namespace {

/// A shorter list leaves the later codes as they are.
void StoreCodes(const std::vector<std::uint16_t>& list, std::span<std::uint16_t> codes) {
  std::copy_n(list.begin(), std::min(list.size(), codes.size()), codes.begin());
}

/// The file has one mask for both modes of the sensor supply; an input in the first has a `Preamplifier` of 2. One that
/// it does not describe keeps its mode.
std::uint32_t SecondIcpModes(const formats::DeviceConfig& device, std::uint32_t present) {
  constexpr int kFirstIcpMode = 2;
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    const formats::ChannelConfig* const channel = device.FindChannel(input);
    if (!channel) continue;
    const std::uint32_t bit = 1u << input;
    present = channel->Preamplifier == kFirstIcpMode ? present & ~bit : present | bit;
  }
  return present & device.settings.HCPChannel;
}

}  // namespace

void StoreSettings(const formats::DeviceConfig& device, qxadc::DeviceInfoBlock& block) {
  const formats::DeviceSettings& settings = device.settings;
  block.adc_channel_mask = settings.Channel;
  block.icp_mask = settings.HCPChannel;
  block.icp_second_mode_mask = SecondIcpModes(device, block.icp_second_mode_mask);
  StoreCodes(settings.KodAmplify, block.gain_code);
  StoreCodes(settings.PRUS, block.preamplifier_code);
  block.adc_external_start = static_cast<std::uint16_t>(settings.EnaExtStart);
  block.adc_external_clock = static_cast<std::uint16_t>(settings.EnaExtFreq);
  block.adc_mode = static_cast<std::uint8_t>(settings.ModaADC);
  block.dac_external_start = static_cast<std::uint16_t>(settings.EnaExtStartDAC);
  block.dac_external_clock = static_cast<std::uint16_t>(settings.EnaExtFreqDAC);
  block.adc_external_clock_hz = settings.ExtOporFreq;
  block.adc_rate_code = settings.Rate;
  block.dac_rate_code = settings.RateDAC;
  block.differential_mask = settings.ChannelDiff;
  block.master_sync = settings.MasterSync;
}

}  // namespace qelora::server
