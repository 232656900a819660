#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Pavla: 16 slow inputs of 32 bits and two outputs.
class Tura : public Driver {
 public:
  Tura(std::shared_ptr<Device> device, const platform::Clock& clock);

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
};

}  // namespace qelora::drivers::usb
