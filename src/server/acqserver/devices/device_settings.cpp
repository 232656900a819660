#include "server/acqserver/devices/device_settings.h"

#include <sys/stat.h>

#include <QFile>
#include <cerrno>
#include <chrono>
#include <utility>

#include "platform/waiting.h"
#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_commands.h"
#include "server/acqserver/journal.h"
#include "server/shared/stored_settings.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr std::chrono::milliseconds kLookPeriod{20};

/// Programs drive the digital lines of a module in use, and set its rates until the file is saved again.
void Store(const formats::DeviceConfig& device, bool is_in_use, bool is_saved_since, DeviceInfoBlock& block) {
  const DeviceInfoBlock before = block;
  server::StoreSettings(device, block);
  if (!is_in_use) {
    block.digital_output = device.settings.DigitalOutput;
    block.digital_output_enable = device.settings.DigitalOutEnable;
  } else if (!is_saved_since) {
    block.adc_mode = before.adc_mode;
    block.adc_rate_code = before.adc_rate_code;
    block.dac_rate_code = before.dac_rate_code;
  }
}

}  // namespace

DeviceSettings::DeviceSettings(const QString& path)
    : path_(QFile::encodeName(path)), thread_([this](const std::stop_token& stop) { Watch(stop); }) {
  Reload();
}

void DeviceSettings::Reload() {
  const std::scoped_lock lock(mutex_);
  is_changed_ = false;
  const std::optional<Stamp> stamp = CurrentStamp();
  if (!stamp) return;
  stamp_ = *stamp;
  const QString path = QFile::decodeName(path_);
  if (auto devices = formats::LoadDevicesConfig(path)) {
    devices_ = std::move(*devices);
    is_given_ = false;
  } else {
    JournalError("Файл " + path + " поврежден, и его изменения не действуют.");
  }
}

const formats::DeviceConfig* DeviceSettings::Find(const Module& module) const {
  return formats::FindDevice(devices_, module.type, module.serial);
}

void DeviceSettings::ApplySettings(std::span<Module> adc_modules) {
  const auto before = std::exchange(in_use_, {});
  const bool is_saved_since = !std::exchange(is_given_, true);
  for (Module& module : adc_modules) {
    in_use_.insert(module.instance);
    if (module.type == kTypeNerva) {
      module.sensor = ReadSensor(module);
    } else if (const formats::DeviceConfig* const device = Find(module)) {
      const bool is_in_use = before.contains(module.instance);
      AdcEditInfo(module.type, module.dsp,
                  [&](DeviceInfoBlock& block) { Store(*device, is_in_use, is_saved_since, block); });
    }
  }
}

void DeviceSettings::ForgetLost(std::span<const Module> adc_modules) {
  for (const Module& module : adc_modules) {
    if (module.lost) in_use_.erase(module.instance);
  }
}

std::optional<DeviceSettings::Stamp> DeviceSettings::CurrentStamp() const {
  struct stat file;
  if (stat(path_.constData(), &file) == 0) {
    return Stamp(file.st_mtim.tv_sec, file.st_mtim.tv_nsec, file.st_size, file.st_ino);
  }
  return errno == ENOENT ? std::optional(Stamp()) : std::nullopt;
}

void DeviceSettings::Watch(const std::stop_token& stop) {
  while (platform::SleepUnlessStopped(kLookPeriod, stop)) {
    const std::scoped_lock lock(mutex_);
    if (const std::optional<Stamp> stamp = CurrentStamp()) is_changed_ = *stamp != stamp_;
  }
}

}  // namespace qelora::acqserver
