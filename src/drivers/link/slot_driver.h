#pragma once

#include <memory>

#include "drivers/link/slot.h"

namespace qelora::drivers::link {

/// An open slot as `DriverModule` needs it. Every operation takes the library's time-out.
class SlotDriver : public Driver {
 public:
  explicit SlotDriver(std::shared_ptr<Slot> slot) : slot_(std::move(slot)) {}

  Traits GetTraits() const override { return slot_->GetTraits(); }
  Slot::Info GetData() const override;
  qxadc::LinkState Link() const override { return slot_->GetReady(); }
  const qxadc::SharedMemory& Buffer(qxadc::Side side) const override { return slot_->Buffer(side); }
  std::uint64_t LostBlocks() const override { return slot_->LostBlocks(); }
  std::chrono::steady_clock::time_point AdcToldAt() const override { return slot_->AdcToldAt(); }
  StatusWord GetInfo(Slot::Info& caller) override { return slot_->GetInfo({}, caller); }
  StatusWord PutInfo(Slot::Info& caller, Put put) override { return slot_->PutInfo({}, caller, put); }
  bool SendsSettings() const override { return slot_->SendsSettings(); }
  void GiveUpAnswer() override { slot_->GiveUpAnswer(); }
  void SetExclusive(bool on) override { slot_->SetExclusive(on); }

  StatusWord Start(qxadc::Side side) override;
  StatusWord Stop(qxadc::Side side) override;
  StatusWord SendCommand(const qxadc::CardCommand& command) override;
  StatusWord ReceiveCommand(qxadc::CardCommand& reply, Timeout patience = {}) override;
  Timeout ReplyTime() const override { return slot_->CommandTimeout(); }
  StatusWord GetDigInput(std::uint32_t& word) override;
  StatusWord SetDigOutput(std::uint32_t word) override;
  StatusWord SetDigOutEnable(std::uint32_t word) override;
  StatusWord Setup(const Slot::Info& caller) override;
  StatusWord ReadBytes(std::span<std::uint8_t>& bytes) override;

 private:
  const std::shared_ptr<Slot> slot_;
};

}  // namespace qelora::drivers::link
