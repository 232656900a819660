// The operations that are one command each.

#include <cstring>

#include "drivers/common/calibration.h"
#include "drivers/common/service_commands.h"
#include "drivers/usb/driver.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::CardCommand;

constexpr std::size_t kPayloadSize = sizeof(CardCommand::payload);
constexpr std::uint32_t kUsualRecordCount = 44;

/// A record as a module keeps it: its bytes take a word each.
struct RecordPayload {
  std::uint16_t head_bytes[4];
  std::uint16_t word;
  std::uint16_t body_bytes[16];
  std::uint16_t tail[2];
};

/// The same in a caller's version text.
struct RecordText {
  std::uint8_t head_bytes[4];
  std::uint8_t body_bytes[16];
  std::uint16_t tail[2];
};

StatusWord CheckedReply(StatusWord code, const CardCommand& reply) {
  return code == 0 && reply.status != 0 ? status::kRefused : code;
}

}  // namespace

StatusWord Driver::GetDigInput(std::uint32_t& word) {
  if (!profile_.layout.has_digital_commands) return status::kNoSuchOperation;
  CardCommand command = MakeCommand(Command::kGetDigInput);
  const StatusWord code = channel_.Exchange(command);
  word = code == 0 ? AsParameters(command).digital_input : 0;
  live_.With([&](Info& block) { block.digital_input = word; });
  return code;
}

StatusWord Driver::SetDigOutput(std::uint32_t word) {
  return SetDigitalWord(Command::kSetDigOutput, word);
}

StatusWord Driver::SetDigOutEnable(std::uint32_t word) {
  return SetDigitalWord(Command::kSetDigOutEnable, word);
}

StatusWord Driver::SetDigitalWord(Command code, std::uint32_t word) {
  if (!profile_.layout.has_digital_commands) return status::kNoSuchOperation;
  const bool is_output = code == Command::kSetDigOutput;
  return InTurn([&] {
    const Info before = live_.Copy();
    ParameterBlock request = AsParameters(MakeCommand(code));
    request.digital_output = is_output ? word : before.digital_output;
    request.digital_output_enable = is_output ? before.digital_output_enable : word;
    CardCommand command = AsCommand(request);
    if (const StatusWord failure = channel_.Exchange(command); failure != 0) return failure;
    live_.With([&](Info& block) {
      if (is_output) block.digital_output = AsParameters(command).digital_output;
      if (!is_output) block.digital_output_enable = AsParameters(command).digital_output_enable;
    });
    return status::kOk;
  });
}

StatusWord Driver::SetCalibration(Info& caller) {
  if (!Has(kCalibration)) return status::kNoSuchOperation;
  return InTurn([&] {
    live_.With([&](Info& block) {
      std::ranges::fill(block.adc_channel_resolution_v, 0);
      std::ranges::fill(block.dac_output_resolution_v, 0);
      std::copy_n(caller.adc_channel_resolution_v, block.adc_channels, block.adc_channel_resolution_v);
      std::copy_n(caller.dac_output_resolution_v, block.dac_outputs, block.dac_output_resolution_v);
      ++block.change_counter;
    });
    return status::kOk;
  });
}

StatusWord Driver::ReadCalibration(Info& caller) {
  if (!Has(kCalibration)) return status::kNoSuchOperation;
  const StatusWord code = InTurn([&] {
    CardCommand command = MakeCommand(Command::kReadCalibration);
    if (const StatusWord failure = channel_.Exchange(command); failure != 0) return failure;
    live_.With([&](Info& block) {
      TakeChannelResolutions(AsParameters(command), block.adc_channels <= profile_.layout.paired_up_to, block);
      ++block.change_counter;
    });
    return status::kOk;
  });
  caller = GetData();
  return caller.status = code;
}

StatusWord Driver::WriteCalibration() {
  if (!Has(kCalibration)) return status::kNoSuchOperation;
  const Info block = GetData();
  const bool paired = block.adc_channels <= profile_.layout.paired_up_to;
  ParameterBlock request = AsParameters(MakeCommand(Command::kWriteCalibration));
  for (int entry = 0; entry < qxadc::kMaxAdcChannels; ++entry) {
    request.adc_channel_resolution_v[entry] = block.adc_channel_resolution_v[paired ? entry / 2 : entry];
  }
  std::ranges::copy(block.dac_output_resolution_v, request.dac_output_resolution_v);
  CardCommand command = AsCommand(request);
  return channel_.Exchange(command);
}

std::uint32_t Driver::RecordCount() const {
  return kUsualRecordCount;
}

StatusWord Driver::ReadRecord(Info& caller) {
  if (!Has(kRecord)) return status::kNoSuchOperation;
  CardCommand command = MakeCommand(Command::kReadRecord, RecordCount());
  if (const StatusWord code = CheckedReply(channel_.Exchange(command), command); code != 0) return code;
  RecordPayload record;
  std::memcpy(&record, command.payload, sizeof record);
  AdjustRecord(std::span(record.body_bytes).last<2>());
  RecordText text;
  std::ranges::copy(record.head_bytes, text.head_bytes);
  std::ranges::copy(record.body_bytes, text.body_bytes);
  std::ranges::copy(record.tail, text.tail);
  std::memcpy(caller.driver_version, &text, sizeof text);
  caller.sync_words[0] = record.word;
  return status::kOk;
}

StatusWord Driver::WriteRecord(const Info& caller) {
  if (!Has(kRecord)) return status::kNoSuchOperation;
  RecordText text;
  std::memcpy(&text, caller.driver_version, sizeof text);
  RecordPayload record{{}, caller.sync_words[0], {}, {text.tail[0], text.tail[1]}};
  std::ranges::copy(text.head_bytes, record.head_bytes);
  std::ranges::copy(text.body_bytes, record.body_bytes);
  CardCommand command = CommandWith(Command::kWriteRecord, RecordCount(), record);
  return CheckedReply(channel_.Exchange(command), command);
}

StatusWord Driver::Control(const Info& caller) {
  if (!Has(kService)) return status::kNoSuchOperation;
  std::optional<CardCommand> command = ControlCommand(caller);
  return command ? channel_.Exchange(*command) : status::kOk;
}

StatusWord Driver::Setup(const Info& caller) {
  if (!Has(kService)) return status::kNoSuchOperation;
  std::optional<CardCommand> command = SetupCommand(caller);
  return command ? channel_.Exchange(*command) : status::kOk;
}

StatusWord Driver::Ping(Info& caller) {
  if (!Has(kService)) return status::kNoSuchOperation;
  caller.current_counter = CounterOf(clock_);
  CardCommand command = MakeCommand(Command::kPing);
  const StatusWord code = channel_.Exchange(command);
  caller.last_completion_counter = CounterOf(clock_);
  caller.completion_interval = caller.last_completion_counter - caller.current_counter;
  caller.counter_frequency_hz = std::nano::den;
  std::memcpy(caller.gain_code, command.payload, kPingAnswerBytes);
  return code;
}

StatusWord Driver::ReadBytes(std::span<std::uint8_t>& bytes) {
  return Has(kService) ? ReadPayload(Command::kReadBytes, bytes) : status::kNoSuchOperation;
}

StatusWord Driver::WriteBytes(std::span<const std::uint8_t> bytes, std::uint32_t& taken) {
  return Has(kService) ? WritePayload(Command::kWriteBytes, bytes, 1, taken) : status::kNoSuchOperation;
}

StatusWord Driver::WritePayload(Command code, std::span<const std::uint8_t> bytes, std::size_t unit_bytes,
                                std::uint32_t& count) {
  CardCommand command = CommandWithBytes(code, bytes, unit_bytes);
  const StatusWord outcome = channel_.Exchange(command);
  count = outcome == 0 ? command.length : 0;
  return outcome;
}

StatusWord Driver::ReadPayload(Command code, std::span<std::uint8_t>& bytes) {
  const std::size_t asked = std::min(bytes.size(), kPayloadSize);
  CardCommand command = MakeCommand(code, asked);
  const StatusWord outcome = channel_.Exchange(command);
  bytes = bytes.first(outcome == 0 ? std::min<std::size_t>(static_cast<std::uint32_t>(command.length), asked) : 0);
  std::copy_n(command.payload, bytes.size(), bytes.begin());
  return outcome;
}

StatusWord Driver::SendCommand(const CardCommand& command) {
  return channel_.Send(command);
}

StatusWord Driver::ReceiveCommand(CardCommand& reply, std::chrono::milliseconds patience) {
  return channel_.Receive(reply, patience);
}

StatusWord Driver::RawWrite(const CardCommand& command) {
  const StatusWord code = channel_.Send(command);
  if (code == 0) AfterRawCommand(command);
  return code;
}

StatusWord Driver::RawRead(CardCommand& reply) {
  const StatusWord code = channel_.Receive(reply);
  if (code == 0) AfterRawCommand(reply);
  return code;
}

StatusWord Driver::RawExchange(CardCommand& command) {
  if (!Has(kRawExchange)) return status::kNoSuchOperation;
  const StatusWord code = channel_.Exchange(command);
  if (code == 0) AfterRawCommand(command);
  return code;
}

}  // namespace qelora::drivers::usb
