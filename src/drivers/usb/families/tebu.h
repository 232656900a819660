#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Quenta: four inputs and four outputs of 32 bits.
class Tebu : public Driver {
 public:
  Tebu(std::shared_ptr<Device> device, const platform::Clock& clock);

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
};

}  // namespace qelora::drivers::usb
