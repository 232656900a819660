#include "devices/devhub/model/devices_file.h"

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/converter/device.h"

namespace qelora::devhub {
namespace {

using converter::Description;
using converter::UnsavedSettings;

/// How many codes of each list the file holds.
constexpr int kSavedGains = 16;
constexpr int kSavedPreamplifiers = 8;
constexpr int kSavedAttenuators = 3;
/// What `Preamplifier` says of an input in the first mode of the sensor supply.
constexpr int kSuppliedInput = 2;
/// What it says of one whose preamplifier the server counts in. It is entered by hand.
constexpr int kPreamplifiedInput = 1;

/// What the server gives a module of its element, the other way round.
void StoreSettings(const qxadc::DeviceInfoBlock& block, formats::DeviceConfig& device) {
  formats::DeviceSettings& settings = device.settings;
  settings.Channel = block.adc_channel_mask;
  const std::uint32_t supplies_before = std::exchange(settings.HCPChannel, block.icp_mask);
  settings.ModaADC = block.adc_mode;
  settings.Rate = block.adc_rate_code;
  settings.RateDAC = block.dac_rate_code;
  settings.KodAmplify = {block.gain_code, block.gain_code + kSavedGains};
  settings.PRUS = {block.preamplifier_code, block.preamplifier_code + kSavedPreamplifiers};
  settings.EnaExtFreq = block.adc_external_clock;
  settings.EnaExtStart = block.adc_external_start;
  settings.ExtOporFreq = block.adc_external_clock_hz;
  settings.ChannelDiff = block.differential_mask;
  settings.EnaExtFreqDAC = block.dac_external_clock;
  settings.EnaExtStartDAC = block.dac_external_start;
  settings.MasterSync = block.master_sync;
  for (formats::ChannelConfig& channel : device.channels) {
    channel.enabled = converter::HasInput(block.adc_channel_mask, channel.id);
    if (!converter::HasInput(supplies_before | block.icp_mask, channel.id)) continue;
    const std::int32_t before = channel.Preamplifier;
    if (converter::SupplyMode(block, channel.id) == 1) {
      channel.Preamplifier = kSuppliedInput;
    } else if (before != kPreamplifiedInput) {
      channel.Preamplifier = 0;
    }
    if (channel.Preamplifier != before) {
      channel.has_edits = true;  // Else the supply of an input that is off changes mode.
    }
  }
}

void Store(const Description& description, formats::ChannelConfig& channel) {
  channel.name = description.name;
  channel.units = description.units;
  channel.Sense = description.sense;
  channel.Amplify = description.amplify;
  channel.Reference = description.reference;
  channel.Shift = description.shift;
  channel.AFCH = description.afch;
}

/// What the file has of a module counts. The module as it is tells what is missing there, and its rates: shaker
/// programs set those without storing them, and would lose them when the server gives out the file.
formats::DeviceConfig WithStored(formats::DeviceConfig device, const formats::DeviceConfig* stored,
                                 const UnsavedSettings& unsaved) {
  if (!stored) return device;
  const formats::DeviceSettings present = std::exchange(device.settings, stored->settings);
  using Settings = formats::DeviceSettings;
  for (const auto list : {&Settings::KodAmplify, &Settings::PRUS, &Settings::Atten}) {
    if ((device.settings.*list).empty()) device.settings.*list = present.*list;
  }
  if (unsaved.AreRatesGiven(*stored)) {
    device.settings.ModaADC = present.ModaADC;
    device.settings.Rate = present.Rate;
    device.settings.RateDAC = present.RateDAC;
  }
  for (formats::ChannelConfig& channel : device.channels) {
    if (const formats::ChannelConfig* const before = stored->FindChannel(channel.id)) channel = *before;
  }
  return device;
}

formats::DeviceConfig WithEdits(formats::DeviceConfig device, const UnsavedSettings& unsaved) {
  if (const auto wanted = unsaved.Wanted(device)) StoreSettings(*wanted, device);
  const converter::PortEdits port = unsaved.port(device.type, device.serial);
  device.settings.DigitalOutput = port.outputs.Over(device.settings.DigitalOutput);
  device.settings.DigitalOutEnable = port.enables.Over(device.settings.DigitalOutEnable);
  for (formats::ChannelConfig& channel : device.channels) {
    const auto wanted = unsaved.Wanted({device.type, device.serial, channel.id}, channel);
    if (!wanted) continue;
    Store(*wanted, channel);
    channel.has_edits = true;
  }
  return device;
}

}  // namespace

std::optional<formats::DeviceConfig> describe_module(const object& node) {
  const std::optional<qxadc::DeviceInfoBlock> block = node.module->read_settings();
  if (!block) return std::nullopt;
  // Not the digital lines, which programs drive: from the file they would come on again without them.
  formats::DeviceConfig device{node.name, node.module->type(), node.module->serial(), {}, {}};
  device.settings.typeADC = block->selector;
  device.settings.ChannelDAC = block->dac_channel_mask;
  device.settings.sizeInterrupt = block->adc_transfer_words;
  device.settings.sizeInterruptDAC = block->dac_transfer_words;
  device.settings.Atten = {block->attenuator_code, block->attenuator_code + kSavedAttenuators};
  device.settings.DigitalInput = block->digital_input;
  device.settings.ExtFreqDAC = block->dac_external_clock_hz;
  for (const auto& child : node.children_of_kind(Kind::kInput)) {
    formats::ChannelConfig& channel = device.channels.emplace_back();
    channel.id = child->channel->physical();
    Store(child->channel->description(), channel);
  }
  StoreSettings(*block, device);
  return device;
}

bool write_devices_cfg(const QString& path, const factory& nodes, UnsavedSettings& unsaved,
                       std::span<const formats::DeviceConfig> known) {
  std::vector<formats::DeviceConfig> present;
  for (const auto& node : nodes.root().children_of_kind(Kind::kModule)) {
    if (auto device = describe_module(*node)) present.push_back(std::move(*device));
  }
  const std::vector<formats::DeviceConfig> file = formats::ReadDevicesConfig(path);
  std::vector<formats::DeviceConfig> devices;
  const auto add = [&](const formats::DeviceConfig& device) {
    if (!formats::FindDevice(devices, device.type, device.serial)) devices.push_back(WithEdits(device, unsaved));
  };
  for (const formats::DeviceConfig& device : present) {
    add(WithStored(device, formats::FindDevice(file, device.type, device.serial), unsaved));
  }
  for (const formats::DeviceConfig& stored : file) {
    if (WithEdits(stored, unsaved) != stored) add(stored);
  }
  for (const formats::DeviceConfig& device : known) {
    if (!formats::FindDevice(file, device.type, device.serial)) add(device);
  }
  if (!formats::MergeIntoDevicesConfig(path, devices)) return false;
  for (const formats::DeviceConfig& device : devices) {
    unsaved.MarkSaved(device, formats::FindDevice(file, device.type, device.serial));
  }
  return true;
}

}  // namespace qelora::devhub
