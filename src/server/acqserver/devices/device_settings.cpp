#include "server/acqserver/devices/device_settings.h"

#include <sys/stat.h>

#include <QFile>
#include <utility>

#include "qxadc/device_type.h"
#include "server/acqserver/devices/device_commands.h"
#include "server/acqserver/journal.h"
#include "server/shared/stored_settings.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

/// Programs drive the digital lines of a module in use, and set its rates once it has those of the file.
void Store(const formats::DeviceConfig& device, bool is_in_use, bool has_rates, DeviceInfoBlock& block) {
  const DeviceInfoBlock before = block;
  server::StoreSettings(device, block);
  if (!is_in_use) {
    block.digital_output = device.settings.DigitalOutput;
    block.digital_output_enable = device.settings.DigitalOutEnable;
  } else if (has_rates) {
    block.adc_mode = before.adc_mode;
    block.adc_rate_code = before.adc_rate_code;
    block.dac_rate_code = before.dac_rate_code;
  }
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
    given_.clear();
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
    in_use_.insert(module.instance);
    if (module.type == kTypeNerva) {
      module.sensor = ReadSensor(module);
    } else if (const formats::DeviceConfig* const device = Find(module)) {
      const bool is_in_use = before.contains(module.instance);
      const bool has_rates = given_.contains(module.instance);
      const int result = AdcEditInfo(module.type, module.dsp,
                                     [&](DeviceInfoBlock& block) { Store(*device, is_in_use, has_rates, block); });
      if (result == kOk) given_.insert(module.instance);
    }
  }
}

void DeviceSettings::ForgetLost(std::span<const Module> adc_modules) {
  for (const Module& module : adc_modules) {
    if (module.lost) in_use_.erase(module.instance);
  }
}

DeviceSettings::Stamp DeviceSettings::CurrentStamp() const {
  struct stat file;
  if (stat(path_.constData(), &file) != 0) return {};
  return {file.st_mtim.tv_sec, file.st_mtim.tv_nsec, file.st_size, file.st_ino};
}

}  // namespace qelora::acqserver
