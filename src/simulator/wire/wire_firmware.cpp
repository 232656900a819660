#include "simulator/wire/wire_firmware.h"

#include <utility>

#include "platform/bytes.h"
#include "qxadc/host_journal.h"

namespace qelora::simulator {
namespace {

using drivers::Action;
using drivers::Command;
using qxadc::CardCommand;

constexpr std::size_t kMostWaitingReplies = 2;
constexpr std::chrono::milliseconds kTickWhileConverting{4};
/// For the plants, which go on while the converters stand.
constexpr std::chrono::milliseconds kTickAtRest{1000};

}  // namespace

WireFirmware::WireFirmware(const ModuleSpec& spec, BlockLimits limits)
    : hardware_(spec.hardware),
      model_(*ModelOf(hardware_.type, *hardware_.wire, hardware_.dac.channels)),
      limits_(limits),
      board_(hardware_, model_),
      front_end_(hardware_, spec.surroundings.inputs),
      firmware_(hardware_),
      timekeeping_(spec.surroundings),
      trace_(hardware_.wire->trace_path),
      outer_lines_(spec.surroundings.digital_input),
      faults_(spec.surroundings.wire_faults) {
  if (hardware_.card) recorder_.emplace(hardware_);
  if (!trace_.fileName().isEmpty() && !trace_.open(QIODevice::Append | QIODevice::Unbuffered)) {
    qxadc::ReportError(trace_.fileName() + ": не удаётся записывать команды: " + trace_.errorString());
  }
}

std::chrono::milliseconds WireFirmware::Tick() const {
  return IsConverting() ? kTickWhileConverting : kTickAtRest;
}

void WireFirmware::Advance(Instant now) {
  now_ = now;
  timekeeping_.Advance(now.since_1970);
  if (converters_) {
    converters_->Advance(now.monotonic, board_.Levels(), faults_, adc_ ? &*adc_ : nullptr, dac_ ? &*dac_ : nullptr);
  } else {
    front_end_.Rest(now.monotonic);
  }
}

void WireFirmware::SetSurroundings(const Surroundings& surroundings) {
  front_end_.SetInputs(surroundings.inputs);
  timekeeping_.Change(surroundings);
  outer_lines_ = surroundings.digital_input;
  faults_ = surroundings.wire_faults;
}

void WireFirmware::TakeCommand(const CardCommand& command) {
  if (faults_.is_deaf) return;
  if (trace_.isOpen()) trace_.write(platform::BytesOf(command).toByteArray());
  if (recorder_ && recorder_->Take(command)) {
    board_.SetSensor(recorder_->ActiveSensor());
    return;
  }
  const CardCommand reply = Answer(command);
  front_end_.SetPort(board_.Port(), now_.monotonic);
  if (!faults_.is_silent && replies_.size() < kMostWaitingReplies) replies_.push_back(reply);
}

std::optional<CardCommand> WireFirmware::NextReply() {
  if (replies_.empty()) return recorder_ && !faults_.is_silent ? recorder_->NextReply() : std::nullopt;
  const CardCommand reply = replies_.front();
  replies_.pop_front();
  return reply;
}

void WireFirmware::DropReplies() {
  replies_.clear();
  if (recorder_) recorder_->DropReplies();
}

std::optional<std::uint64_t> WireFirmware::NextAdcBlock(std::span<std::int16_t> words) {
  return adc_ ? adc_->Take(words) : std::nullopt;
}

bool WireFirmware::WantsDacBlock() const {
  const std::size_t block_words = board_.DacBlockWords(limits_.dac_words);
  return dac_ && dac_->Size() + block_words <= std::max(board_.DacBufferWords(), 2 * limits_.dac_words);
}

void WireFirmware::TakeDacBlock(std::span<const std::int16_t> words) {
  dac_->Append(words.first(board_.DacBlockWords(words.size())));
}

bool WireFirmware::OfferDacBlock(std::span<const std::int16_t> words) {
  if (!WantsDacBlock()) return !dac_;
  TakeDacBlock(words);
  return true;
}

CardCommand WireFirmware::Answer(const CardCommand& command) {
  const drivers::ParameterBlock request = drivers::AsParameters(command);
  std::optional<CardCommand> reply;
  switch (request.code) {
    case Command::kQueryState:
      board_.TakeQuery(request);
      return StateReply(request.code);
    case Command::kSettings:
      board_.TakeSettings(request);
      Act(request.adc_action, request.dac_action);
      return StateReply(request.code);
    case Command::kSetDigOutput:
      board_.SetOutput(request.digital_output);
      return StateReply(request.code);
    case Command::kSetDigOutEnable:
      board_.SetOutputEnable(request.digital_output_enable);
      return StateReply(request.code);
    case Command::kGetDigInput:
      return StateReply(request.code);
    case Command::kReadCalibration:
    case Command::kWriteCalibration:
      reply = board_.AnswerCalibration(command);
      break;
    case Command::kSetup:
    case Command::kReadBytes:
      reply = AnswerSerialPort(command);
      break;
    default:
      reply = timekeeping_.Answer(command);
  }
  return reply ? *reply : firmware_.Answer(command, WholeSeconds(now_.since_1970));
}

CardCommand WireFirmware::StateReply(Command code) const {
  qxadc::DeviceInfoBlock timing{};
  if (hardware_.clock == ClockAccess::kBlock)
    timing.device_clock_s = firmware_.ClockTime(WholeSeconds(now_.since_1970));
  timekeeping_.Describe(timing);
  drivers::ParameterBlock reply = board_.Describe(outer_lines_, timing);
  reply.code = code;
  return drivers::AsCommand(reply);
}

std::optional<CardCommand> WireFirmware::AnswerSerialPort(const CardCommand& command) {
  if (!model_.has_serial_port) return std::nullopt;
  CardCommand reply{.code = command.code};
  if (drivers::CodeOf(command) == Command::kSetup) {
    const auto setup = platform::FromBytes<drivers::SetupPayload>(platform::BytesOf(command.payload));
    timekeeping_.ConfigureUart({.baud = setup.baud_high << 16 | setup.baud_low, .stop_bits = setup.stop_bits});
    return reply;
  }
  // No command starts the buffering: it begins with the first read.
  if (!std::exchange(keeps_serial_bytes_, true)) timekeeping_.BufferUart(true);
  const std::span room(reply.payload);
  timekeeping_.ReadUart(room.first(std::min<std::size_t>(command.length, room.size())), reply.length);
  return reply;
}

void WireFirmware::Act(Action adc, Action dac) {
  if (adc == Action::kStop) adc_.reset();
  if (dac == Action::kStop) dac_.reset();
  if (converters_ && !dac_) converters_->DropOutputs();
  if (converters_ && !adc_ && !converters_->HasOutputs()) converters_.reset();

  const std::optional<Converters::Plan> plan = board_.Plan();
  if (!plan) return;
  const bool starts_dac = dac == Action::kStart && !dac_ && plan->output_mask != 0;
  const bool starts_adc = adc == Action::kStart && !adc_ && plan->input_mask != 0;
  if (starts_dac) dac_.emplace();
  if (starts_adc) {
    const double words_per_s = plan->adc_rate_hz * std::popcount(plan->input_mask) * plan->adc_sample_words;
    adc_.emplace(board_.AdcBlockWords(limits_.adc_words), words_per_s, model_.first_block_number);
  }
  // The ADC gives the tick, unless there is no input to sample.
  if (starts_adc || (starts_dac && !adc_ && plan->input_mask == 0)) StartConverters(*plan);
}

void WireFirmware::StartConverters(Converters::Plan plan) {
  const std::chrono::nanoseconds module_time = timekeeping_.ModuleTime();
  const std::chrono::nanoseconds delay = StartDelay(Ticks(board_.StartTime(TicksAt(module_time).count())), module_time);
  plan.start = now_.monotonic + delay;
  plan.speed = hardware_.speed;
  if (!dac_) plan.output_mask = 0;
  std::optional<TimeCodeSource> time_codes;
  if (hardware_.time_codes) {
    time_codes.emplace(*hardware_.time_codes, now_.since_1970 + delay, plan.adc_rate_hz * plan.speed,
                       std::popcount(plan.input_mask));
  }
  converters_.emplace(front_end_, plan, time_codes);
}

}  // namespace qelora::simulator
