#pragma once

#include "drivers/btlink/bluetooth_slot.h"

namespace qelora::drivers::btlink {

/// Oltra. A watchdog checks its link, and after a loss gives the module its settings and its stream again.
class Tomu : public BluetoothSlot {
 public:
  Tomu(link::Context context, Radio& radio, DeviceAddress device);
  ~Tomu() override { Close(); }

  StatusWord Open() override;

 private:
  void BeforeLoss(const Info& block) override;
  void AdjustRequest(const Info& block, ParameterBlock& request) const override;
  void TakeReply(const ParameterBlock& reply, Info& block) const override;
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const override;
  void BeforeStop(qxadc::Side side) override { (side == qxadc::Side::kAdc ? resumes_adc_ : resumes_dac_) = false; }

  void BthWatchdogThread();
  bool CheckModule();
  bool RestoreModule();

  /// What ran when the link was lost. Guarded by the state's lock.
  bool resumes_adc_ = false;
  bool resumes_dac_ = false;
};

}  // namespace qelora::drivers::btlink
