// The operations of a Bluetooth slot.

#include "drivers/btlink/bluetooth_slot.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "drivers/common/block_fields.h"
#include "platform/bytes.h"

namespace qelora::drivers::btlink {
namespace {

using qxadc::CardCommand;

constexpr std::chrono::milliseconds kPauseBeforeDacStart{500};
constexpr std::uint32_t kDacBufferWords = 0x80000;

}  // namespace

BluetoothSlot::BluetoothSlot(const link::Profile& profile, const char* usual_name, link::Context context, Radio& radio,
                             DeviceAddress device)
    : Slot(profile, std::move(context)), usual_name_(usual_name), socket_(radio, device) {}

void BluetoothSlot::TakeReply(const ParameterBlock& reply, Info& block) const {
  // Here a mask of 0 follows the module too.
  if (block.adc_channel_mask == 0) block.adc_channel_mask = reply.adc_channel_mask != 0;
  if (block.dac_channel_mask == 0) block.dac_channel_mask = reply.dac_channel_mask != 0;
  ReplyToBlock(profile_.layout, reply, block);
  block.dac_buffer_words = reply.dac_buffer_words;
  // The device text is twice as long as elsewhere, and its second half is the name.
  std::ranges::copy(reply.device_text, block.device_text);
  std::memcpy(block.name, platform::BytesOf(reply).data() + offsetof(ParameterBlock, name), sizeof block.name - 1);
  if (block.name[0] == 0) std::snprintf(block.name, sizeof block.name, "%s", usual_name_);
}

void BluetoothSlot::SetStartValues(const ParameterBlock&, Info& block, Traits&) const {
  block.adc_rate_hz = block.dac_rate_hz = 25'000;
  block.dac_buffer_words = block.dac_buffer_words_most = kDacBufferWords;
}

void BluetoothSlot::AdjustData(const Info& before, Info& block) const {
  KeepModeGroup(before, block);
}

QByteArray BluetoothSlot::OnWire(const CardCommand& request) const {
  return platform::BytesOf(request).toByteArray();
}

StatusWord BluetoothSlot::QueryState(CardCommand& frame, Timeout t) {
  return ResultOf(Exchange(frame, t, 2 * t));
}

StatusWord BluetoothSlot::StartAdc(Timeout t) {
  if (Block().adc_running) return result::kNothingToStart;
  state_.With([this](State& state) {
    state.block.adc_transfer_blocks = 1;  // Frames come one by one.
    CountTransferWords(state.block);
    adc_frames_beside_dac_ = 0;
    adc_start_is_pending_ = true;
  });
  const StatusWord code = Slot::StartAdc(t);
  state_.Change([this](State&) { adc_start_is_pending_ = false; });
  return code;
}

StatusWord BluetoothSlot::StartDac(Timeout t) {
  if (Block().dac_running) return result::kNothingToStart;
  Pause(kPauseBeforeDacStart);
  state_.With([this](State& state) {
    state.block.dac_transfer_blocks = 1;
    CountTransferWords(state.block);
    dac_frames_sent_ = 0;
    adc_frames_beside_dac_ = 0;
  });
  return Slot::StartDac(t);
}

StatusWord BluetoothSlot::StopAdc(Timeout t) {
  return StopBoth(t, result::kTimedOut + 1);
}

StatusWord BluetoothSlot::SendRaw(const CardCommand& frame, Timeout t) {
  if (IsDacFrame(frame)) return SendFrame(frame, t) ? result::kOk : result::kNoAnswer;
  state_.With([this](const State&) { raw_answer_.reset(); });
  CardCommand answer = frame;
  const Fault fault = Exchange(answer, t);
  state_.With([&](const State& state) {
    if (fault == Fault::kNone) raw_answer_ = answer;
    raw_answer_is_late_ = fault == Fault::kNoAnswer && state.answers_due > 0;
  });
  return ResultOf(fault);
}

StatusWord BluetoothSlot::ReceiveRaw(CardCommand& frame, Timeout t) {
  std::optional<CardCommand> last;
  const auto is_answered = [&](const State& state) {
    last = raw_answer_ ? raw_answer_ : state.answer;
    return raw_answer_ || state.answers_due == 0;
  };
  if (!Await(is_answered, t) || !last) return result::kNoAnswer;
  state_.With([this](const State&) { raw_answer_.reset(); });
  frame = *last;
  return result::kOk;
}

}  // namespace qelora::drivers::btlink
