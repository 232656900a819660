#pragma once

#include "drivers/usb/calibration_memory.h"
#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {

/// Kalda-2 and Lirra-2 with a table that calibrates each range of their inputs and their output.
class Tyle : public Driver {
 public:
  Tyle(std::shared_ptr<Device> device, const platform::Clock& clock);

  /// Changes the entries of one range and sends the table. The caller's `selector` names the side, and the channel's
  /// number stands in the place of that side's mask; the values are its first resolution and offset.
  StatusWord SetCalibration(Info& caller) override;
  StatusWord ReadCalibration(Info& caller) override;
  StatusWord WriteCalibration() override;

 private:
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) override;
  void TakeReply(const ParameterBlock& reply, Info& block) override;
  void AdjustSettings(const Info& before, Info& caller, Info& block) override;
  void LoadCalibration() override;
  void BeforeStart() override {
    memory_.MakeUp([this] { ReadTable(); });
  }

  struct Table {
    float inputs[2][3];  ///< The resolution, and the gains of the codes 1 and 2.
    std::uint32_t input_offsets[2][3];
    float output[3];
    std::uint32_t output_offsets[3];
  };
  static_assert(sizeof(Table) == 72);

  StatusWord ReadTable();
  void ApplyTable(Info& block) const;
  void EditTable(Info& caller, const Info& block);

  CalibrationMemory<Table> memory_{channel_};
  Table table_{};
};

}  // namespace qelora::drivers::usb
