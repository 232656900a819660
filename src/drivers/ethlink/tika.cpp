#include "drivers/ethlink/tika.h"

#include <algorithm>
#include <array>

#include "drivers/common/block_fields.h"
#include "drivers/common/calibration.h"
#include "drivers/common/service_commands.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::ethlink {
namespace {

using qxadc::CardCommand;

constexpr link::Profile kTika{
    .version = "Driver LAN version 4.0.11 Jan 18 2013",
    .connection = qxadc::ConnectionKind::kNetwork,
    .layout = {.inputs = 32, .outputs = 1, .adc_mask_bits = 32, .other_mask_bits = 32},
    .adc = {{0x100000, {2, 1, 64}, {480, 2, kMostAdcFrameWords}}, 64'512},
    .dac = {{0x100000, {2, 1, 2}, {500, 2, kMostDacFrameWords}}, 2048},
    .gaps = {.most_filled = 200, .survives_long_gap = true, .drops_behind_long_gap = true},
    .drained_frames = 128,
    .set_inputs = 32,
    .sets_frame_words = true,
    .adc_resolution_v = kMossaAdcResolutionV,
    .dac_resolution_v = 7.62939453125e-5,
};

/// Lets the module fill its DAC buffer before an ADC joins in.
constexpr std::chrono::milliseconds kPauseBeforeAdcJoinsDac{500};
constexpr std::uint32_t kLeastDacBufferWords = 128;

std::uint32_t PayloadCount(std::size_t wanted) {
  return static_cast<std::uint32_t>(std::min(wanted, sizeof(CardCommand::payload)));
}

}  // namespace

Tika::Tika(link::Context context, Endpoint endpoint)
    : EthernetSlot(kTika, std::move(context), std::move(endpoint), kPorts) {}

bool Tika::IsOfFamily(std::uint32_t identity) const {
  return identity == qxadc::kTypeMossa;
}

void Tika::TakeReply(const ParameterBlock& reply, Info& block) const {
  ReplyToBlock(kTika.layout, reply, block);
  for (int input = 0; input < kTika.layout.gain_codes; ++input) block.gain[input] = block.preamplifier_gain[input] = 1;
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) block.attenuation[output] = 1;
  if (reply.dac_outputs == 0) block.dac_channel_mask = block.dac_channel_count = 0;
  block.dac_block_words = std::max<std::uint16_t>(block.dac_block_words, 2);
  CountTransferWords(block);
}

void Tika::SetStartValues(const ParameterBlock&, Info& block, Traits& traits) const {
  block.adc_bits = 32;
  block.adc_sample_words = 2;
  block.adc_mode = 1;
  block.adc_rate_code = 0;
  block.adc_rate_hz = block.adc_highest_rate_hz = 2'500;
  block.adc_clock_hz = block.adc_external_clock_hz = traits.adc_clock_hz = 14.88e6;
  block.dac_rate_code = 1;
  block.dac_rate_hz = block.dac_usual_rate_hz = block.dac_clock_hz = block.dac_external_clock_hz = 10'000;
  traits.dac_clock_hz = block.dac_clock_hz;
  block.dac_buffer_words = 16'000;
  block.dac_buffer_words_most = 0x200000;
  traits.has_serial_port = true;
  traits.has_preamplifiers = false;
}

void Tika::AdjustSettings(const Info& before, const Info& caller, Info& block) const {
  KeepPreamplifiers(before, block);
  block.dac_buffer_words =
      std::min(std::max(caller.dac_buffer_words, kLeastDacBufferWords), block.dac_buffer_words_most);
}

StatusWord Tika::StartDac(Timeout t) {
  const StatusWord code = EthernetSlot::StartDac(t);
  // Not at the ADC's start, the time of which tells others when the inputs began.
  if (code == result::kOk && !Block().adc_running) Pause(kPauseBeforeAdcJoinsDac);
  return code;
}

StatusWord Tika::StopAdc(Timeout t) {
  return StopBoth(t, result::kTimedOut + 3);
}

StatusWord Tika::StopDac(Timeout t) {
  const StatusWord code = Slot::StopDac(t);
  return code != 0 ? code : SendParameterBlock(Action::kNone, Action::kNone, t, result::kTimedOut + 3);
}

StatusWord Tika::ConfigSynhrQuartz(Timeout t, Info& caller) {
  const bool is_known = caller.sync_words[0] == kPulse || caller.sync_words[0] == kValue;
  return SendIfAny(t, caller, is_known ? ControlCommand(caller) : CardCommand());
}

StatusWord Tika::GetSynhrTimeQuartz(Timeout t, Info& caller) {
  return InTurn(t, caller, [&](Timeout t) {
    CardCommand frame = MakeCommand(Command::kPing);
    caller.counter_frequency_hz = std::nano::den;
    caller.current_counter = CounterOf(context_.clock);
    const Fault fault = Exchange(frame, t);
    caller.last_completion_counter = CounterOf(context_.clock);
    caller.completion_interval = caller.last_completion_counter - caller.current_counter;
    std::memcpy(caller.gain_code, frame.payload, kPingAnswerBytes);
    return ResultOf(fault);
  });
}

StatusWord Tika::ConfigUART(Timeout t, Info& caller) {
  return SendIfAny(t, caller, SetupCommand(caller));
}

StatusWord Tika::WriteUART(Timeout t, Info& caller, std::span<const std::uint8_t> bytes) {
  CardCommand frame = CommandWithBytes(Command::kWriteBytes, bytes);
  return ExchangeCount(t, caller, frame);
}

StatusWord Tika::ReadUART(Timeout t, Info& caller, std::span<std::uint8_t> bytes) {
  return ReadPayload(t, caller, Command::kReadBytes, bytes);
}

StatusWord Tika::ReadFromUART(Timeout t, Info& caller, std::span<std::uint8_t> bytes) {
  return ReadPayload(t, caller, Command::kReadPayload, bytes);
}

StatusWord Tika::SwitchUART(Timeout t, Info& caller, std::uint16_t first, std::uint16_t second) {
  return ExchangeCount(t, caller, CommandWith(Command::kWriteWords, 0, std::array{first, second}));
}

StatusWord Tika::AsynchrGate(Timeout t, Info& caller, std::uint16_t word) {
  return ExchangeCount(t, caller, CommandWith(Command::kWriteOtherWords, 0, word));
}

StatusWord Tika::SetAutologMode(Timeout t, Info& caller) {
  return ExchangeCount(t, caller, MakeCommand(Command::kSetAutologMode, PayloadCount(caller.user_data_size)));
}

StatusWord Tika::ResetAM(Timeout t, Info& caller) {
  return ExchangeCount(t, caller, MakeCommand(Command::kResetRecorder, PayloadCount(caller.user_data_size)));
}

StatusWord Tika::ReadUT(Timeout t, Info& caller) {
  return ReadPayload(t, caller, Command::kReadUserTable,
                     {reinterpret_cast<std::uint8_t*>(&caller), PayloadCount(caller.user_data_size)});
}

StatusWord Tika::ExchangeCount(Timeout t, Info& caller, CardCommand frame) {
  return InTurn(t, caller, [&](Timeout t) {
    const Fault fault = Exchange(frame, t);
    caller.user_data_size = frame.length;
    return ResultOf(fault);
  });
}

StatusWord Tika::ReadPayload(Timeout t, Info& caller, Command code, std::span<std::uint8_t> bytes) {
  return InTurn(t, caller, [&](Timeout t) {
    const std::uint32_t asked = PayloadCount(bytes.size());
    CardCommand frame = MakeCommand(code, asked);
    const Fault fault = Exchange(frame, t);
    caller.user_data_size = fault == Fault::kNone ? std::min<std::uint32_t>(frame.length, asked) : 0;
    std::copy_n(frame.payload, caller.user_data_size, bytes.begin());
    return ResultOf(fault);
  });
}

StatusWord Tika::SendIfAny(Timeout t, Info& caller, std::optional<CardCommand> frame) {
  return InTurn(t, caller, [&](Timeout t) { return frame ? ResultOf(Exchange(*frame, t)) : result::kOk; });
}

}  // namespace qelora::drivers::ethlink
