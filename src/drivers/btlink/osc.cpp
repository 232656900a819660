#include "drivers/btlink/osc.h"

#include <algorithm>

namespace qelora::drivers::btlink {
namespace {

constexpr link::Profile kOsc{
    .version = "Driver BTH for Sorva Osc version 4.0.11 ",
    .connection = qxadc::ConnectionKind::kBluetooth,
    .layout = {.inputs = 2,
               .outputs = 1,
               .gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .switches = SwitchForm::kSeparateWords,
               .reads_mode = false,
               .reads_clock_status = false},
    .adc = kStreamSizes,
    .dac = kStreamSizes,
    .gaps = kGaps,
    .drained_frames = kDrainedFrames,
    .set_inputs = 8,
    .set_transfer_frames_most = 8,
    .adc_resolution_v = 0.000335693359375,
    .dac_resolution_v = 0,
};

constexpr double kOscClockHz = 8e6;

}  // namespace

Osc::Osc(link::Context context, Radio& radio, DeviceAddress device)
    : BluetoothSlot(kOsc, "Sorva", std::move(context), radio, device) {}

void Osc::TakeReply(const ParameterBlock& reply, Info& block) const {
  BluetoothSlot::TakeReply(reply, block);
  std::ranges::copy(reply.preamplifier_code, block.preamplifier_code);
  block.adc_block_words = block.dac_block_words = kFrameWords;
  CountTransferWords(block);
}

void Osc::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const {
  BluetoothSlot::SetStartValues(reply, block, traits);
  ResetChannels(kOsc.layout.inputs, block);
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) block.preamplifier_gain[input] = 1;
  block.adc_channel_mask = 3;
  block.master_sync = 0;
  block.adc_highest_rate_hz = block.dac_external_clock_hz = 40'000;
  block.adc_clock_hz = block.adc_external_clock_hz = block.dac_clock_hz = kOscClockHz;
  traits.adc_clock_hz = traits.dac_clock_hz = kOscClockHz;
  traits.rate_rule = qxadc::RateRule::kDivider;
  block.adc_rate_code = block.dac_rate_code = 100;
}

StatusWord Osc::SendRaw(const qxadc::CardCommand& frame, Timeout t) {
  if (IsRaw()) return SendFrame(frame, t) ? result::kOk : kFrameNotWritten;
  const StatusWord code = BluetoothSlot::SendRaw(frame, t);
  return code == result::kNoAnswer ? kExchangeUnfinished : code;
}

StatusWord Osc::ReceiveRaw(qxadc::CardCommand& frame, Timeout t) {
  return IsRaw() ? TakeRawFrame(frame, t) : BluetoothSlot::ReceiveRaw(frame, t);
}

bool Osc::IsRaw() const {
  return state_.With([this](const State& state) { return ExchangesRawFrames(state); });
}

}  // namespace qelora::drivers::btlink
