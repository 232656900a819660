#include "support/devices/devices.h"

#include <stdexcept>

#include "qxadc/qxadc.h"
#include "qxadc/rates.h"
#include "server/pathctl/suite_files.h"

namespace qelora::test {

formats::DeviceConfig DeviceAsItIs(int inputs, int serial, int type) {
  qxadc::DeviceInfoBlock block{};
  qxadc::QxOpen(type, 0);
  qxadc::AdcGetInfo(type, 0, &block);
  qxadc::QxClose(type, 0);
  formats::DeviceConfig device;
  device.type = type;
  device.serial = serial;
  device.settings.Channel = (1u << inputs) - 1;
  device.settings.ModaADC = block.adc_mode;
  device.settings.Rate = block.adc_rate_code;
  device.settings.RateDAC = block.dac_rate_code;
  device.settings.ExtOporFreq = block.adc_external_clock_hz;
  return device;
}

void SaveDevicesConfig(const formats::DeviceConfig& device) {
  const QString path = pathctl::ConfigPath(formats::kDevicesConfigName);
  if (!formats::MergeIntoDevicesConfig(path, std::span(&device, 1))) throw std::runtime_error("not saved");
}

void ShareStartSignal(const RigModule& module) {
  const int inputs = static_cast<int>(module.inputs.size());
  const qxadc::AdcRateCodes codes = qxadc::NearestAdcCodes(module.type, module.rate_hz, inputs);
  formats::DeviceConfig device;
  device.type = module.type;
  device.serial = module.serial;
  device.settings.Channel = (1u << inputs) - 1;
  device.settings.ModaADC = codes.mode;
  device.settings.Rate = codes.divider;
  device.settings.RateDAC = qxadc::NearestDacDivider(module.dac_rate_hz);
  device.settings.ExtOporFreq = qxadc::AdcClockHz(module.type);
  device.settings.EnaExtStart = 1;
  SaveDevicesConfig(device);
}

void SaveSensors(int inputs, const QString& unit, double volts_per_unit, int serial, int type) {
  formats::DeviceConfig device = DeviceAsItIs(inputs, serial, type);
  for (int input = 0; input < inputs; ++input) {
    device.channels.push_back(
        {.id = input, .name = QString("Sensor %1").arg(input + 1), .units = unit, .Sense = volts_per_unit});
  }
  SaveDevicesConfig(device);
}

}  // namespace qelora::test
