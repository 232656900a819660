// Requests and their answers, the digital port and raw frames.

#include <algorithm>
#include <cstring>

#include "drivers/link/slot.h"

namespace qelora::drivers::link {
namespace {

using qxadc::CardCommand;

/// For an answer that is overdue. Whoever asks next may have other modules, whose samples are lost while this one holds
/// it up.
constexpr Timeout kPatienceForLateAnswer{500};
/// For a module that sends a card's file and may yet take a command among its blocks.
constexpr Timeout kPatienceBehindFile{50};

/// A stop or a digital line must reach the module whatever that still owes: the connection keeps the order.
bool CannotWait(const CardCommand& frame) {
  const ParameterBlock request = AsParameters(frame);
  const bool stops = request.adc_action == Action::kStop || request.dac_action == Action::kStop;
  return request.code == Command::kSetDigOutput || (request.code == Command::kSettings && stops);
}

}  // namespace

bool Slot::SendFrame(const CardCommand& frame, Timeout t) {
  state_.Await([](const State& state) { return !state.renews_command_link; }, platform::kNoDeadline);
  if (StartsAdc(frame)) adc_told_at_ = context_.clock.Now();
  if (CommandSocket().SendBytes(OnWire(frame), platform::DeadlineIn(t))) return true;
  state_.Change([](State& state) { state.answers_due = 0; });
  return false;
}

Slot::Fault Slot::Exchange(CardCommand& frame, Timeout t, std::optional<Timeout> answer_time) {
  bool is_up = false;
  bool is_behind_others = false;
  const auto take_channel = [&](State& state) {
    is_up = state.command_link_up && !state.is_given_up;
    is_behind_others = state.answers_due > 0;
    if (!is_up || (is_behind_others && !CannotWait(frame))) return !is_up;
    state.answer.reset();
    state.awaited_code = frame.code;
    state.asked_at = context_.clock.Now();
    if (!is_behind_others) state.overdue_at = state.asked_at + answer_time.value_or(t);
    ++state.answers_due;
    return true;
  };
  // An earlier operation may have given it up before its time, as that of a killed program.
  const Timeout patience_behind_others = state_.With([&](const State& state) {
    if (state.answers_due == 0) return t;
    const auto left = std::chrono::ceil<Timeout>(state.overdue_at - context_.clock.Now());
    return std::min(t, std::max(left, kPatienceForLateAnswer));
  });
  if (!Await(take_channel, patience_behind_others) || !is_up) return Fault::kNotIdle;
  state_.Change([](State&) {});  // Answers are read again, where a caller's replies have no more room.
  if (!SendFrame(frame, t)) return Fault::kNoAnswer;

  std::optional<CardCommand> answer;
  const auto is_over = [&](const State& state) {
    if (state.answers_due == 0) answer = state.answer;
    return state.answers_due == 0 || state.is_given_up || state.phase == Phase::kClosed;
  };
  const Timeout patience = is_behind_others ? patience_behind_others : answer_time.value_or(t);
  AwaitAnswer(frame, is_over, context_.clock.Now() + patience);
  // A module that answers the later requests but has left one out would owe that for as long as the connection lasts.
  const auto answers_others = [](const State& state) { return state.answers_due > 0 && state.answer; };
  if (is_behind_others && state_.With(answers_others) &&
      !state_.Await(is_over, context_.clock.Now() + kPatienceForLateAnswer)) {
    CommandSocket().AbortLink();
  }
  frame = answer.value_or(frame);
  return answer ? Fault::kNone : Fault::kNoAnswer;
}

void Slot::AwaitAnswer(const CardCommand& frame, const std::function<bool(const State&)>& is_over,
                       platform::Clock::SteadyTime deadline) {
  const platform::Clock& clock = context_.clock;
  if (state_.Await(is_over, std::min(deadline, clock.Now() + kPatienceBehindFile))) return;
  if (state_.With([this](const State&) { return SendsFile(); })) {
    EndFile();
    state_.With([](State& state) { state.answers_due = 1; });
    if (!SendFrame(frame, kPatienceForLateAnswer)) return;
    deadline = std::max(deadline, clock.Now() + kPatienceForLateAnswer);
  }
  state_.Await(is_over, deadline);
}

void Slot::EndFile() {
  RenewCommandLink();
  state_.With([](State& state) {
    state.answers_due = 0;
    state.answer.reset();
  });
  DropStop();  // It was for the old connection.
  LeaveStop();
}

StatusWord Slot::ResultOf(Fault fault, StatusWord base) {
  return fault == Fault::kNone ? result::kOk : base + static_cast<StatusWord>(fault);
}

void Slot::TakeAnswer(State& state, const CardCommand& frame) const {
  state.answer = frame;
  --state.answers_due;
  if (state.answers_due == 0 && std::exchange(state.settings_have_failed, false)) ++state.block.change_counter;
  state.last_answer = context_.clock.Now();
}

StatusWord Slot::TakeRawFrame(CardCommand& frame, Timeout t) {
  bool has_come = false;
  bool makes_room = false;
  const auto take = [&](State& state) {
    if (state.raw_frames.empty()) return !state.command_link_up;
    frame = state.raw_frames.front();
    state.raw_frames.pop_front();
    makes_room = state.raw_frames.size() == kMostRawFrames / 2;
    return has_come = true;
  };
  Await(take, t);
  if (makes_room) state_.Change([](State&) {});
  return has_come ? result::kOk : result::kNoAnswer;
}

StatusWord Slot::GetDigInput(Timeout t, Info& caller) {
  caller.digital_input = 0;
  const StatusWord code =
      ExchangeDigitalWord(t, caller, Command::kGetDigInput, &ParameterBlock::digital_input, &Info::digital_input);
  state_.With([&](State& state) {
    if (code == result::kNoAnswer) AfterFailedDigInput(state.block);
    if (code == 0) caller.digital_input = state.block.digital_input;
  });
  return code;
}

StatusWord Slot::SetDigOutput(Timeout t, Info& caller) {
  return ExchangeDigitalWord(t, caller, Command::kSetDigOutput, &ParameterBlock::digital_output, &Info::digital_output);
}

StatusWord Slot::SetDigOutEnable(Timeout t, Info& caller) {
  return ExchangeDigitalWord(t, caller, Command::kSetDigOutEnable, &ParameterBlock::digital_output_enable,
                             &Info::digital_output_enable);
}

StatusWord Slot::ExchangeDigitalWord(Timeout t, Info& caller, Command code, std::uint32_t ParameterBlock::*on_wire,
                                     std::uint32_t Info::*in_block) {
  return InTurn(t, caller, [&](Timeout t) {
    ParameterBlock request = state_.With([](const State& state) { return state.parameters; });
    request.code = code;
    request.*on_wire = caller.*in_block;
    CardCommand frame = AsCommand(request);
    const bool switches = code == Command::kSetDigOutput;
    if (switches && !state_.With(IsOn)) LeaveStop(request.digital_output);
    const Fault fault = Exchange(frame, t);
    state_.With([&](State& state) {
      if (fault == Fault::kNone) state.block.*in_block = AsParameters(frame).*on_wire;
      // The request is on its way all the same, and the next settings command must not undo it.
      const bool will_be_done = fault == Fault::kNoAnswer && state.answers_due > 0 && code != Command::kGetDigInput;
      if (will_be_done) state.block.*in_block = caller.*in_block;
    });
    if (switches && fault == Fault::kNone) DropStopUnlessOn();
    return ResultOf(fault);
  });
}

StatusWord Slot::SendCommand(Timeout t, Info& caller, std::span<const std::uint8_t> bytes) {
  return MovePieces(t, caller, bytes.size(), false, [&](std::size_t offset, Timeout t) {
    CardCommand frame;
    std::memcpy(&frame, &bytes[offset], sizeof frame);
    if (offset == 0) BeginRawCommand(frame.code);
    return SendRaw(frame, t);
  });
}

StatusWord Slot::ReceiveCommand(Timeout t, Info& caller, std::span<std::uint8_t> bytes) {
  return MovePieces(t, caller, bytes.size(), ReceivesPastFailure(), [&](std::size_t offset, Timeout t) {
    CardCommand frame;
    const StatusWord code = ReceiveRaw(frame, t);
    if (code == 0) std::memcpy(&bytes[offset], &frame, sizeof frame);
    return code;
  });
}

StatusWord Slot::MovePieces(Timeout t, Info& caller, std::size_t bytes, bool goes_past_failure,
                            const std::function<StatusWord(std::size_t, Timeout)>& move) {
  return InTurn(t, caller, [&](Timeout t) {
    if (bytes < sizeof(CardCommand)) return result::kTooFewBytes;
    caller.user_data_size = 0;
    StatusWord failure = result::kOk;
    for (std::size_t offset = 0; offset + sizeof(CardCommand) <= bytes; offset += sizeof(CardCommand)) {
      const StatusWord code = move(offset, t);
      if (code == 0) caller.user_data_size += sizeof(CardCommand);
      if (code != 0) failure = code;
      if (code != 0 && !goes_past_failure) break;
    }
    return failure;
  });
}

}  // namespace qelora::drivers::link
