#pragma once

#include "drivers/ethlink/ethernet_slot.h"

namespace qelora::drivers::ethlink {

/// The family of the 32-bit modules with up to 32 inputs, a quartz to be synchronised and a serial port.
class Tika : public EthernetSlot {
 public:
  static constexpr StreamPorts kPorts{1, 2};

  Tika(link::Context context, Endpoint endpoint);
  ~Tika() override { Close(); }

  /// See `ControlCommand` for the arguments. An unknown first word sends a frame of zeros.
  StatusWord ConfigSynhrQuartz(Timeout t, Info& caller);
  /// Times an exchange in the caller's counters. The module's answer takes the place of the first gain codes.
  StatusWord GetSynhrTimeQuartz(Timeout t, Info& caller);

  /// Up to 504 bytes travel. The caller's `user_data_size` gets the module's count.
  StatusWord ConfigUART(Timeout t, Info& caller) override;
  StatusWord WriteUART(Timeout t, Info& caller, std::span<const std::uint8_t> bytes);
  StatusWord ReadUART(Timeout t, Info& caller, std::span<std::uint8_t> bytes) override;
  StatusWord ReadFromUART(Timeout t, Info& caller, std::span<std::uint8_t> bytes);
  StatusWord SwitchUART(Timeout t, Info& caller, std::uint16_t first, std::uint16_t second);
  StatusWord AsynchrGate(Timeout t, Info& caller, std::uint16_t word);

  /// These three take their argument from `user_data_size` too.
  StatusWord SetAutologMode(Timeout t, Info& caller);
  StatusWord ResetAM(Timeout t, Info& caller);
  /// The bytes take the place of the start of the caller's block.
  StatusWord ReadUT(Timeout t, Info& caller);

 private:
  bool IsOfFamily(std::uint32_t identity) const override;
  const char* UsualName(const Info&) const override { return "Rinna"; }
  void AfterIdentification(Info& block) const override { block.start_time = 0; }
  void TakeReply(const ParameterBlock& reply, Info& block) const override;
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const override;
  void AdjustSettings(const Info& before, const Info& caller, Info& block) const override;
  StatusWord StartDac(Timeout t) override;
  StatusWord StopAdc(Timeout t) override;
  StatusWord StopDac(Timeout t) override;

  /// Leaves the count of the answer, or without one that of the request, in `user_data_size`.
  StatusWord ExchangeCount(Timeout t, Info& caller, qxadc::CardCommand frame);
  StatusWord ReadPayload(Timeout t, Info& caller, Command code, std::span<std::uint8_t> bytes);
  StatusWord SendIfAny(Timeout t, Info& caller, std::optional<qxadc::CardCommand> frame);
};

}  // namespace qelora::drivers::ethlink
