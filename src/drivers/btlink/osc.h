#pragma once

#include "drivers/btlink/bluetooth_slot.h"

namespace qelora::drivers::btlink {

inline constexpr StatusWord kFrameNotWritten = result::kTimedOut + 4;
inline constexpr StatusWord kExchangeUnfinished = result::kTimedOut + 5;

/// The oscilloscope module Sorva. It has no watchdog, and under exclusive access its raw frames await no answer.
class Osc : public BluetoothSlot {
 public:
  Osc(link::Context context, Radio& radio, DeviceAddress device);
  ~Osc() override { Close(); }

 private:
  void AfterIdentification(State& state) const override { state.is_reconnecting = false; }
  bool ExchangesRawFrames(const State& state) const override { return state.is_exclusive; }
  void TakeReply(const ParameterBlock& reply, Info& block) const override;
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const override;
  StatusWord SendRaw(const qxadc::CardCommand& frame, Timeout t) override;
  StatusWord ReceiveRaw(qxadc::CardCommand& frame, Timeout t) override;
  bool ReceivesPastFailure() const override { return true; }
  bool IsRaw() const;
};

}  // namespace qelora::drivers::btlink
