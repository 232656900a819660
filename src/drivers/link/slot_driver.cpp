#include "drivers/link/slot_driver.h"

#include "drivers/common/block_fields.h"

namespace qelora::drivers::link {
namespace {

Slot::Info Selecting(qxadc::Side side) {
  Slot::Info caller{};
  caller.selector = side == qxadc::Side::kDac;
  return caller;
}

}  // namespace

Slot::Info SlotDriver::GetData() const {
  Slot::Info block = slot_->Block();
  // Readers take durations from this, and the slot's own stamp steps with the computer's clock.
  block.current_counter = CounterOf(slot_->clock());
  block.counter_frequency_hz = std::nano::den;
  return block;
}

StatusWord SlotDriver::Start(qxadc::Side side) {
  Slot::Info caller = Selecting(side);
  return slot_->Start({}, caller);
}

StatusWord SlotDriver::Stop(qxadc::Side side) {
  Slot::Info caller = Selecting(side);
  return slot_->Stop({}, caller);
}

StatusWord SlotDriver::SendCommand(const qxadc::CardCommand& command) {
  Slot::Info caller{};
  return slot_->SendCommand({}, caller, {reinterpret_cast<const std::uint8_t*>(&command), sizeof command});
}

StatusWord SlotDriver::ReceiveCommand(qxadc::CardCommand& reply, Timeout patience) {
  Slot::Info caller{};
  return slot_->ReceiveCommand(patience, caller, {reinterpret_cast<std::uint8_t*>(&reply), sizeof reply});
}

StatusWord SlotDriver::GetDigInput(std::uint32_t& word) {
  Slot::Info caller{};
  const StatusWord code = slot_->GetDigInput({}, caller);
  word = caller.digital_input;
  return code;
}

StatusWord SlotDriver::SetDigOutput(std::uint32_t word) {
  Slot::Info caller{};
  caller.digital_output = word;
  return slot_->SetDigOutput({}, caller);
}

StatusWord SlotDriver::SetDigOutEnable(std::uint32_t word) {
  Slot::Info caller{};
  caller.digital_output_enable = word;
  return slot_->SetDigOutEnable({}, caller);
}

StatusWord SlotDriver::Setup(const Slot::Info& caller) {
  Slot::Info copy = caller;
  return slot_->ConfigUART({}, copy);
}

StatusWord SlotDriver::ReadBytes(std::span<std::uint8_t>& bytes) {
  Slot::Info caller{};
  const StatusWord code = slot_->ReadUART({}, caller, bytes);
  bytes = bytes.first(caller.user_data_size);
  return code;
}

}  // namespace qelora::drivers::link
