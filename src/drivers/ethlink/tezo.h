#pragma once

#include <atomic>

#include "drivers/ethlink/ethernet_slot.h"

namespace qelora::drivers::ethlink {

/// Kalda and Lirra with four or eight inputs and one output.
class Tezo : public EthernetSlot {
 public:
  static constexpr StreamPorts kPorts{512, 1536};

  Tezo(link::Context context, Endpoint endpoint);
  ~Tezo() override { Close(); }

  bool SendsSettings() const override;

 private:
  bool IsOfFamily(std::uint32_t identity) const override;
  const char* UsualName(const Info& block) const override;
  bool TakeAdcFrame(State& state, const AdcFrame& frame) override;
  bool AcknowledgesDacFrames(const Info& block) const override;
  bool FinishesDacBatch() const override { return true; }

  void AdjustRequest(const Info& block, ParameterBlock& request) const override;
  void TakeReply(const ParameterBlock& reply, Info& block) const override;
  void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const override;
  void AdjustSettings(const Info& before, const Info& caller, Info& block) const override;
  void AdjustData(const Info& before, Info& block) const override;
  bool CountsChange(const Info& caller) const override;

  StatusWord SendNewSettings(Timeout t) override;
  StatusWord StartAdc(Timeout t) override;
  StatusWord StartDac(Timeout t) override;
  StatusWord StopAdc(Timeout t) override;
  StatusWord BeginStart(Timeout t, bool runs_already);
  /// These want a stop first and the settings after it; the early ones only the stop, and that last.
  bool IsLateRevision() const;

  std::atomic<bool> is_streaming_ = false;  ///< From a start of either side to a stop of the ADC.
  bool settings_are_pending_ = false;       ///< None were sent since that stop. It belongs to the turn.
};

}  // namespace qelora::drivers::ethlink
