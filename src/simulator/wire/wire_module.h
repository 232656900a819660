#pragma once

#include "drivers/common/driver_module.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// A driver's module as a rig describes it: with all inputs enabled, at the rig's rates, and with its sensors.
class WireModule : public drivers::DriverModule {
 public:
  WireModule(std::shared_ptr<drivers::Driver> driver, const Hardware& hardware);

  std::optional<qxadc::SensorChannel> DescribeSensor(int input) override;

 private:
  const std::vector<qxadc::SensorChannel> sensors_;
};

}  // namespace qelora::simulator
