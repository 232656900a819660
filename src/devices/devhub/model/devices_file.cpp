#include "devices/devhub/model/devices_file.h"

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/converter/device.h"
#include "formats/devices_config.h"

namespace qelora::devhub {
namespace {

/// How many codes of each list the file holds.
constexpr int kSavedGains = 16;
constexpr int kSavedPreamplifiers = 8;
constexpr int kSavedAttenuators = 3;
/// What `Preamplifier` says of an input in the first mode of the sensor supply.
constexpr int kSuppliedInput = 2;
/// What it says of one whose preamplifier the server counts in. Like the correction file it is entered by hand.
constexpr int kPreamplifiedInput = 1;

formats::DeviceSettings SettingsIn(const qxadc::DeviceInfoBlock& block) {
  return {.typeADC = block.selector,
          .Channel = block.adc_channel_mask,
          .ChannelDAC = block.dac_channel_mask,
          .HCPChannel = block.icp_mask,
          .ModaADC = block.adc_mode,
          .Rate = block.adc_rate_code,
          .RateDAC = block.dac_rate_code,
          .sizeInterrupt = block.adc_transfer_words,
          .sizeInterruptDAC = block.dac_transfer_words,
          .KodAmplify = {block.gain_code, block.gain_code + kSavedGains},
          .PRUS = {block.preamplifier_code, block.preamplifier_code + kSavedPreamplifiers},
          .Atten = {block.attenuator_code, block.attenuator_code + kSavedAttenuators},
          .EnaExtFreq = block.adc_external_clock,
          .EnaExtStart = block.adc_external_start,
          .ExtOporFreq = block.adc_external_clock_hz,
          .ChannelDiff = block.differential_mask,
          .DigitalInput = block.digital_input,
          .DigitalOutput = block.digital_output,
          .DigitalOutEnable = block.digital_output_enable,
          .EnaExtFreqDAC = block.dac_external_clock,
          .EnaExtStartDAC = block.dac_external_start,
          .ExtFreqDAC = block.dac_external_clock_hz,
          .MasterSync = block.master_sync};
}

std::optional<formats::DeviceConfig> DescribeModule(const object& node, std::span<const formats::DeviceConfig> file) {
  const converter::Identity& identity = node.module->identity();
  const formats::DeviceConfig* const stored = formats::FindDevice(file, identity.type, identity.serial);
  const std::optional<qxadc::DeviceInfoBlock> block = node.module->read_settings();
  if (!block && !stored) return std::nullopt;

  formats::DeviceConfig device{
      node.name, identity.type, identity.serial, block ? SettingsIn(*block) : stored->settings, {}};
  // Not as programs drive the lines just now: from the file they would come on again without them.
  const formats::DeviceSettings before = stored ? stored->settings : formats::DeviceSettings();
  device.settings.DigitalOutput = node.module->output_edits().Over(before.DigitalOutput);
  device.settings.DigitalOutEnable = node.module->enable_edits().Over(before.DigitalOutEnable);
  for (const auto& child : node.children_of_kind(Kind::kInput)) {
    const converter::channel& input = *child->channel;
    // What is entered by hand is not the device manager's to change.
    const formats::ChannelConfig* const before = stored ? stored->FindChannel(input.physical()) : nullptr;
    formats::ChannelConfig& saved = device.channels.emplace_back(before ? *before : formats::ChannelConfig());
    saved.id = input.physical();
    saved.name = input.name();
    saved.units = input.units();
    // The tree learns of a switch only with the next crawl.
    saved.enabled = block ? converter::HasInput(block->adc_channel_mask, saved.id) : input.enabled();
    saved.has_edits = input.has_edits();
    saved.Sense = input.sense();
    saved.Amplify = input.amplify();
    saved.Reference = input.reference();
    saved.Shift = input.shift();
    if (block && converter::SupplyMode(*block, saved.id) == 1) {
      saved.Preamplifier = kSuppliedInput;
    } else if (block && saved.Preamplifier != kPreamplifiedInput) {
      saved.Preamplifier = 0;
    }
  }
  return device;
}

}  // namespace

bool write_devices_cfg(const QString& path, const factory& nodes) {
  const std::vector<formats::DeviceConfig> file = formats::ReadDevicesConfig(path);
  std::vector<formats::DeviceConfig> devices;
  for (const auto& node : nodes.root().children_of_kind(Kind::kModule)) {
    if (auto device = DescribeModule(*node, file)) devices.push_back(std::move(*device));
  }
  return formats::MergeIntoDevicesConfig(path, devices);
}

}  // namespace qelora::devhub
