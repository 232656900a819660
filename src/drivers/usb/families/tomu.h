#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Oltra: 16 inputs that share one converter, and two outputs that run on when the ADC stops.
class Tomu : public Driver {
 public:
  Tomu(std::shared_ptr<Device> device, const platform::Clock& clock);

  StatusWord Clear() override;
  /// Gives the module the caller's `exchanged_words`; its answer goes into the driver's.
  StatusWord ExchangeWords(const Info& caller);
  /// `taken` is the module's count. A status in its reply comes back with `status::kFailed` added.
  StatusWord SendBytes(std::span<const std::uint8_t> bytes, std::uint32_t& taken);

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void AdjustData(const Info& block, Info& caller) override;
  StatusWord StartDac() override;

  std::uint32_t subtype_ = 0;
  Info before_high_mode_{};
};

}  // namespace qelora::drivers::usb
