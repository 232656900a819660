#include "simulator/wire/wire_module.h"

#include "qxadc/rates.h"
#include "qxadc/settings.h"

namespace qelora::simulator {

WireModule::WireModule(std::shared_ptr<drivers::Driver> driver, const Hardware& hardware)
    : DriverModule(std::move(driver)), sensors_(hardware.channels) {
  const qxadc::DeviceInfoBlock current = DriverModule::GetData();
  qxadc::DeviceInfoBlock wanted = current;
  wanted.adc_channel_mask = qxadc::LowBits(current.adc_channels);
  wanted.adc_channel_count = current.adc_channels;
  qxadc::SetNearestAdcCodes(hardware.type, hardware.adc.rate_hz, wanted);
  if (current.dac_present) wanted.dac_rate_code = qxadc::NearestDacDivider(hardware.dac.rate_hz, current.dac_clock_hz);
  DriverModule::PutInfo(wanted);
}

std::optional<qxadc::SensorChannel> WireModule::DescribeSensor(int input) {
  return input >= 0 && input < std::ssize(sensors_) ? std::optional(sensors_[input]) : std::nullopt;
}

}  // namespace qelora::simulator
