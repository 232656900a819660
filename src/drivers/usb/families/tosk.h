#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Kalda-2 and Lirra-2 with transfers of one fixed length. Their DAC starts only with the ADC.
class Tosk : public Driver {
 public:
  Tosk(std::shared_ptr<Device> device, const platform::Clock& clock);

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void AdjustData(const Info& block, Info& caller) override;
  StatusWord SendAdcStart() override;
  StatusWord StartDac() override { return StartDacStream(); }
  StatusWord StopAdc() override;
  StatusWord StopDac() override;
};

}  // namespace qelora::drivers::usb
