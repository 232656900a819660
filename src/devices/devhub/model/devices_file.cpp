#include "devices/devhub/model/devices_file.h"

#include <QDateTime>
#include <QFileInfo>
#include <algorithm>
#include <ranges>

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/converter/device.h"
#include "platform/waiting.h"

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
/// By then the server has given the modules what is new in the file.
constexpr std::chrono::milliseconds kGivenAfter{250};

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

void StoreSwitches(const qxadc::DeviceInfoBlock& block, formats::ChannelConfig& channel) {
  channel.enabled = converter::HasInput(block.adc_channel_mask, channel.id);
  const std::int32_t before = channel.Preamplifier;
  if (converter::SupplyMode(block, channel.id) == 1) {
    channel.Preamplifier = kSuppliedInput;
  } else if (before != kPreamplifiedInput) {
    channel.Preamplifier = 0;
  }
  if (channel.Preamplifier != before)
    channel.has_edits = true;  // Else the supply of an input that is off changes mode.
}

void Store(const Description& description, formats::ChannelConfig& channel) {
  channel.name = description.name;
  channel.units = description.units;
  channel.Sense = description.sense;
  channel.Amplify = description.amplify;
  channel.Reference = description.reference;
  channel.Shift = description.shift;
}

/// Not as programs drive the lines just now: from the file they would come on again without them.
void StoreLines(const converter::PortEdits& edits, const formats::DeviceSettings& before,
                formats::DeviceSettings& saved) {
  saved.DigitalOutput = edits.outputs.Over(before.DigitalOutput);
  saved.DigitalOutEnable = edits.enables.Over(before.DigitalOutEnable);
}

}  // namespace

std::optional<formats::DeviceConfig> describe_module(const object& node, std::span<const formats::DeviceConfig> file) {
  const formats::DeviceConfig* const stored = formats::FindDevice(file, node.module->type(), node.module->serial());
  const std::optional<qxadc::DeviceInfoBlock> block = node.module->read_settings();
  if (!block || node.module->is_getting_settings()) return std::nullopt;

  formats::DeviceConfig device{node.name, node.module->type(), node.module->serial(), SettingsIn(*block), {}};
  StoreLines(node.module->port_edits(), stored ? stored->settings : formats::DeviceSettings(), device.settings);
  for (const auto& child : node.children_of_kind(Kind::kInput)) {
    const converter::channel& input = *child->channel;
    // What is entered by hand is not the device manager's to change.
    const formats::ChannelConfig* const before = stored ? stored->FindChannel(input.physical()) : nullptr;
    formats::ChannelConfig& saved = device.channels.emplace_back(before ? *before : formats::ChannelConfig());
    saved.id = input.physical();
    Store(input.description(), saved);
    saved.has_edits = input.has_edits();
    // The tree learns of a switch only with the next crawl.
    StoreSwitches(*block, saved);
  }
  return device;
}

namespace {

/// Finds what is of the same module.
auto IsOf(const auto& module) {
  return [type = module.type, serial = module.serial](const auto& other) {
    return other.type == type && other.serial == serial;
  };
}

/// A module that is away: what the file says of it now, but for what the user has changed. `known` may be null.
formats::DeviceConfig DescribeAbsent(const formats::DeviceConfig& stored, const formats::DeviceConfig* known,
                                     const std::optional<qxadc::DeviceInfoBlock>& wanted,
                                     const converter::PortEdits& port) {
  formats::DeviceConfig device = stored;
  for (const formats::ChannelConfig& channel : known ? known->channels : std::vector<formats::ChannelConfig>()) {
    if (!stored.FindChannel(channel.id)) device.channels.push_back(channel);
  }
  if (wanted) {
    device.settings = SettingsIn(*wanted);
    for (formats::ChannelConfig& channel : device.channels) StoreSwitches(*wanted, channel);
  }
  StoreLines(port, stored.settings, device.settings);
  return device;
}

/// Until then the modules are as they were before another program's last change of the file.
void WaitUntilGiven(const QString& path) {
  const auto is_given = [&] {
    const QDateTime changed = QFileInfo(path).lastModified();
    return !changed.isValid() || std::abs(changed.msecsTo(QDateTime::currentDateTime())) >= kGivenAfter.count();
  };
  platform::PollUntil(is_given, kGivenAfter);
}

}  // namespace

bool write_devices_cfg(const QString& path, const factory& nodes, PendingEdits& edits,
                       converter::UnsavedSettings& unsaved, std::span<const formats::DeviceConfig> known) {
  WaitUntilGiven(path);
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
  const std::size_t present = devices.size();
  for (const formats::DeviceConfig& stored : file) {
    if (std::ranges::any_of(devices, IsOf(stored))) continue;
    const formats::DeviceConfig* const module = formats::FindDevice(known, stored.type, stored.serial);
    const auto wanted = unsaved.Wanted(stored);
    const converter::PortEdits port = unsaved.port(stored.type, stored.serial);
    if (module || wanted || !port.IsNone() || std::ranges::any_of(absent | std::views::keys, IsOf(stored))) {
      devices.push_back(DescribeAbsent(stored, module, wanted, port));
    }
  }
  for (const formats::DeviceConfig& module : known) {
    if (std::ranges::none_of(devices, IsOf(module))) devices.push_back(module);
  }
  for (const auto& [input, description] : absent) {
    const auto device = std::ranges::find_if(devices, IsOf(input));
    if (device == devices.end()) continue;
    const auto channel = std::ranges::find(device->channels, input.physical, &formats::ChannelConfig::id);
    if (channel == device->channels.end()) continue;
    Store(description, *channel);
    channel->has_edits = true;
    saved.push_back(input);
  }
  if (!formats::MergeIntoDevicesConfig(path, devices)) return false;
  edits.MarkSaved(saved);
  for (const formats::DeviceConfig& device : devices) unsaved.MarkPortSaved(device.type, device.serial);
  for (const formats::DeviceConfig& device : std::span(devices).first(present)) {
    unsaved.MarkSaved(device.type, device.serial);
  }
  return true;
}

}  // namespace qelora::devhub
