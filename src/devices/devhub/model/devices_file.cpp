#include "devices/devhub/model/devices_file.h"

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/converter/device.h"

namespace qelora::devhub {
namespace {

using converter::Description;
using converter::PendingEdits;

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

void Store(const Description& description, formats::ChannelConfig& channel) {
  channel.name = description.name;
  channel.units = description.units;
  channel.Sense = description.sense;
  channel.Amplify = description.amplify;
  channel.Reference = description.reference;
  channel.Shift = description.shift;
}

}  // namespace

std::optional<formats::DeviceConfig> describe_module(const object& node, std::span<const formats::DeviceConfig> file) {
  const formats::DeviceConfig* const stored = formats::FindDevice(file, node.module->type(), node.module->serial());
  const std::optional<qxadc::DeviceInfoBlock> block = node.module->read_settings();
  if (!block) return std::nullopt;

  formats::DeviceConfig device{node.name, node.module->type(), node.module->serial(), SettingsIn(*block), {}};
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
    Store(input.description(), saved);
    // The tree learns of a switch only with the next crawl.
    saved.enabled = converter::HasInput(block->adc_channel_mask, saved.id);
    saved.has_edits = input.has_edits();
    if (converter::SupplyMode(*block, saved.id) == 1) {
      saved.Preamplifier = kSuppliedInput;
    } else if (saved.Preamplifier != kPreamplifiedInput) {
      saved.Preamplifier = 0;
    }
  }
  return device;
}

namespace {

/// A module that is away, with its input as the user has described it. Empty when the list does not have it.
std::optional<formats::DeviceConfig> DescribeAbsent(const PendingEdits::Input& input, const Description& description,
                                                    std::span<const formats::DeviceConfig> list) {
  const formats::DeviceConfig* const stored = formats::FindDevice(list, input.type, input.serial);
  const formats::ChannelConfig* const channel = stored ? stored->FindChannel(input.physical) : nullptr;
  if (!channel) return std::nullopt;
  formats::DeviceConfig device = *stored;
  device.channels = {*channel};
  Store(description, device.channels.front());
  device.channels.front().has_edits = true;
  return device;
}

}  // namespace

bool write_devices_cfg(const QString& path, const factory& nodes, PendingEdits& edits,
                       std::span<const formats::DeviceConfig> known) {
  const std::vector<formats::DeviceConfig> file = formats::ReadDevicesConfig(path);
  std::vector<formats::DeviceConfig> devices;
  std::map<PendingEdits::Input, Description> absent = edits.Unsaved();
  std::vector<PendingEdits::Input> saved;
  for (const auto& node : nodes.root().children_of_kind(Kind::kModule)) {
    auto device = describe_module(*node, file);
    if (!device) continue;
    devices.push_back(std::move(*device));
    for (const auto& child : node->children_of_kind(Kind::kInput)) {
      saved.push_back(child->channel->input());
      absent.erase(saved.back());
    }
  }
  for (const formats::DeviceConfig& module : known) {
    if (!formats::FindDevice(devices, module.type, module.serial)) devices.push_back(module);
  }
  for (const auto& [input, description] : absent) {
    auto device = DescribeAbsent(input, description, known);
    if (!device) device = DescribeAbsent(input, description, file);
    if (device) {
      devices.push_back(std::move(*device));
      saved.push_back(input);
    }
  }
  if (!formats::MergeIntoDevicesConfig(path, devices)) return false;
  edits.MarkSaved(saved);
  return true;
}

}  // namespace qelora::devhub
