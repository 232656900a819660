#pragma once

#include "drivers/usb/calibration_memory.h"
#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Nerva: one input, and no DAC. With a count word of 1 it keeps one calibration word, else a record for three gains.
class Tuvi : public Driver {
 public:
  Tuvi(std::shared_ptr<Device> device, const platform::Clock& clock);

  Traits GetTraits() const override;
  /// Counts as a change.
  StatusWord SendCommand(const qxadc::CardCommand& command) override;

  /// The first two work on the channel whose number stands in the place of the caller's ADC mask, at the caller's gain
  /// code. The values are its first channel resolution and offset.
  StatusWord GetCalibration(Info& caller);
  StatusWord SetCalibration(Info& caller) override;
  StatusWord ReadCalibration(Info& caller) override;
  StatusWord WriteCalibration() override;

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void TakeReply(const ParameterBlock& reply, Info& block) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void AdjustData(const Info& block, Info& caller) override;
  void LoadCalibration() override;
  void BeforeStart() override;

  struct Record {
    std::uint8_t modules_own[20];
    float values[3];  ///< The resolution, and the gains of the codes 1 and 2.
    std::uint32_t offsets[3];
  };
  static_assert(sizeof(Record) == 44);

  bool HasRecord() const;
  StatusWord ReadModuleRecord();
  void ApplyRecord(Info& block) const;

  CalibrationMemory<Record> memory_{channel_};
  Record record_{};  ///< Guarded by the block's lock.
};

}  // namespace qelora::drivers::usb
