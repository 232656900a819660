#include "server/acqserver/devices/device_settings.h"

#include <sys/stat.h>

#include <QFile>
#include <algorithm>
#include <utility>

#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_commands.h"
#include "server/acqserver/journal.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

/// A shorter list leaves the later codes as they are.
void StoreCodes(const std::vector<std::uint16_t>& list, std::span<std::uint16_t> codes) {
  std::copy_n(list.begin(), std::min(list.size(), codes.size()), codes.begin());
}

/// The file has one mask for both modes of the sensor supply; an input in the first has a `Preamplifier` of 2. One that
/// it does not describe keeps its mode.
std::uint32_t SecondIcpModes(const formats::DeviceConfig& device, std::uint32_t present) {
  constexpr int kFirstIcpMode = 2;
  for (int input = 0; input < kMaxAdcChannels; ++input) {
    const formats::ChannelConfig* const channel = device.FindChannel(input);
    if (!channel) continue;
    const std::uint32_t bit = 1u << input;
    present = channel->Preamplifier == kFirstIcpMode ? present & ~bit : present | bit;
  }
  return present & device.settings.HCPChannel;
}

/// Programs drive the digital lines of a module in use.
void Store(const formats::DeviceConfig& device, bool is_in_use, DeviceInfoBlock& block) {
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
  if (is_in_use) return;
  block.digital_output = settings.DigitalOutput;
  block.digital_output_enable = settings.DigitalOutEnable;
}

}  // namespace

DeviceSettings::DeviceSettings(const QString& path) : path_(QFile::encodeName(path)) {
  Reload();
}

void DeviceSettings::Reload() {
  stamp_ = CurrentStamp();
  const QString path = QFile::decodeName(path_);
  if (auto devices = formats::LoadDevicesConfig(path)) {
    devices_ = std::move(*devices);
  } else {
    JournalError("Файл " + path + " поврежден, и его изменения не действуют.");
  }
}

const formats::DeviceConfig* DeviceSettings::Find(const Module& module) const {
  return formats::FindDevice(devices_, module.type, module.serial);
}

void DeviceSettings::ApplySettings(std::span<Module> adc_modules) {
  const auto before = std::exchange(in_use_, {});
  for (Module& module : adc_modules) {
    const std::pair identity(module.type, module.serial);
    in_use_.insert(identity);
    if (module.type == kTypeNerva) {
      module.sensor = ReadSensor(module);
    } else if (const formats::DeviceConfig* const device = Find(module)) {
      const bool is_in_use = before.contains(identity);
      AdcEditInfo(module.type, module.dsp, [&](DeviceInfoBlock& block) { Store(*device, is_in_use, block); });
    }
  }
}

void DeviceSettings::ForgetLost(std::span<const Module> adc_modules) {
  for (const Module& module : adc_modules) {
    if (module.lost) in_use_.erase({module.type, module.serial});
  }
}

DeviceSettings::Stamp DeviceSettings::CurrentStamp() const {
  struct stat file;
  if (stat(path_.constData(), &file) != 0) return {};
  return {file.st_mtim.tv_sec, file.st_mtim.tv_nsec, file.st_size, file.st_ino};
}

}  // namespace qelora::acqserver
