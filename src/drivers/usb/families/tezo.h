#pragma once

#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Kalda and Lirra with four or eight inputs and one output.
class Tezo : public Driver {
 public:
  Tezo(std::shared_ptr<Device> device, const platform::Clock& clock);

  bool SendsSettings() const override;

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void TakeReply(const ParameterBlock& reply, Info& block) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void AdjustData(const Info& block, Info& caller) override;
  std::int32_t LeastRingWords(qxadc::Side side, const Info& block) const override;
  StatusWord SendNewSettings() override;
  void BeforeStart() override;
  void BeforeStop(qxadc::Side side) override;
  StatusWord StartDac() override;
  StatusWord StopAdc() override;
  std::uint32_t RecordCount() const override;
  void AdjustRecord(std::span<std::uint16_t, 2> words) const override;

  bool is_late_revision_ = false;
  std::atomic<bool> started_ = false;  ///< From a start of either side to a stop of the ADC.
  bool stopped_ = false;               ///< And no settings were sent since.
};

}  // namespace qelora::drivers::usb
