// The operations that exchange a driver's block with its caller and with the module.

#include "drivers/usb/driver.h"
#include "qxadc/settings.h"

namespace qelora::drivers::usb {

Traits Driver::GetTraits() const {
  return live_.With([&](const Info&) { return traits_; });
}

qxadc::DeviceInfoBlock Driver::GetData() const {
  Info copy = live_.With([&](const Info& block) { return saved_.value_or(block); });
  copy.current_counter = CounterOf(clock_);
  copy.user_data_size = 0;
  copy.released = released_;
  return copy;
}

StatusWord Driver::Clear() {
  return InTurn([&] {
    live_.With(ForgetRun);
    return status::kOk;
  });
}

StatusWord Driver::PutData(Info& caller) {
  return InTurn([&] {
    live_.With([&](Info& block) {
      caller.status = caller.dsp_number = 0;
      CopyConstants(block, caller);
      CopyLiveFields(block, caller);
      caller.adc_ring_words = block.adc_running ? block.adc_ring_words : profile_.adc.ring_words;
      caller.dac_ring_words = block.dac_running ? block.dac_ring_words : profile_.dac.ring_words;
      HoldSizes(caller);
      if (profile_.evens_block_words) {
        caller.adc_block_words &= ~1;
        caller.dac_block_words &= ~1;
      }
      CountTransferWords(caller);
      AdjustData(block, caller);
      block = caller;
    });
    return status::kOk;
  });
}

StatusWord Driver::GetInfo(Info& caller) {
  const StatusWord code = InTurn([&] { return QueryDeviceState(); });
  caller = GetData();
  return caller.status = code;
}

StatusWord Driver::PutInfo(Info& caller, Put put) {
  const bool is_spared = profile_.spares_change_counter && caller.change_counter == kLeaveChangeCounter;
  return InTurn([&] {
    const StatusWord refusal = live_.With([&](Info& block) {
      if (profile_.checks_masks) {
        const StatusWord code = CheckMasks(caller, block, status::kOutOfRange, status::kBadDacMask);
        if (code != 0) return code;
      }
      const Info before = block;
      TakeSettings(caller, block);
      AdjustSettings(before, caller, block);
      CountChannels(profile_.layout, block);
      CountTransferWords(block);
      // Before the module hears of it, so that no reader takes samples of the new settings for the old.
      if (put == Put::kAsChange && !is_spared) ++block.change_counter;
      return status::kOk;
    });
    if (refusal != 0 || put == Put::kLocally) return refusal;
    const StatusWord code = SendNewSettings();
    return code != 0 ? code + status::kFailed : status::kOk;
  });
}

StatusWord Driver::GetFlags(std::uint64_t& flags) {
  return InTurn([&] {
    const StatusWord code = QueryDeviceState();
    const auto [first, second] = command_buffer_.status_words;
    flags = profile_.is_plain ? std::uint64_t{second} << 32 | first : std::uint64_t{first} << 32 | second;
    return code;
  });
}

void Driver::HoldSizes(Info& caller) const {
  caller.adc_transfer_blocks = profile_.adc.transfer_blocks.Hold(caller.adc_transfer_blocks);
  caller.dac_transfer_blocks = profile_.dac.transfer_blocks.Hold(caller.dac_transfer_blocks);
  caller.adc_block_words = profile_.adc.block_words.Hold(caller.adc_block_words);
  caller.dac_block_words = profile_.dac.block_words.Hold(caller.dac_block_words);
}

void Driver::TakeSettings(Info& caller, Info& block) const {
  TakeChannelsAndSwitches(profile_.layout, profile_.layout.inputs, caller, block);
  HoldSizes(caller);
  const int odd_bit = profile_.evens_block_words;
  block.adc_transfer_blocks = caller.adc_transfer_blocks;
  block.dac_transfer_blocks = caller.dac_transfer_blocks;
  block.adc_block_words = caller.adc_block_words & ~odd_bit;
  block.dac_block_words = caller.dac_block_words & ~odd_bit;
  if (const auto& buffer = profile_.dac_buffer_words) {
    block.dac_buffer_words = caller.dac_buffer_words = buffer->Hold(caller.dac_buffer_words);
  }
}

void Driver::TakeReply(const ParameterBlock& reply, Info& block) {
  ReplyToBlock(profile_.layout, reply, block);
}

StatusWord Driver::QueryDeviceState() {
  command_buffer_.code = Command::kQueryState;
  return ExchangeCommandBuffer(true);
}

StatusWord Driver::SendSettings(Action adc, Action dac) {
  command_buffer_ = live_.With([&](Info& block) {
    if (!profile_.checks_masks) {
      block.adc_channel_mask &= qxadc::LowBits(block.adc_channels);
      CountChannels(profile_.layout, block);
    }
    return BlockToSettings(profile_.layout, block);
  });
  command_buffer_.adc_action = adc;
  command_buffer_.dac_action = dac;
  return ExchangeCommandBuffer(!profile_.is_plain);
}

StatusWord Driver::ExchangeCommandBuffer(bool takes_reply) {
  qxadc::CardCommand command = AsCommand(command_buffer_);
  const StatusWord code = channel_.Exchange(command);
  command_buffer_ = AsParameters(command);
  if (code == 0 && takes_reply) live_.With([&](Info& block) { TakeReply(command_buffer_, block); });
  return code;
}

void Driver::CountChange() {
  live_.With([](Info& block) { ++block.change_counter; });
}

}  // namespace qelora::drivers::usb
