// Starting and stopping a slot's streams, and their frames' way into and out of the rings.

#include "drivers/link/slot.h"

namespace qelora::drivers::link {
namespace {

using namespace std::chrono_literals;

constexpr auto kPauseAfterDacStart = 100ms;
constexpr auto kPauseAfterStop = 200ms;

bool HoldsTwoTransfers(std::int32_t ring_words, std::uint32_t transfer_words) {
  return static_cast<std::uint32_t>(ring_words) >= 2 * transfer_words;
}

}  // namespace

const qxadc::SharedMemory& Slot::Buffer(qxadc::Side side) const {
  return side == qxadc::Side::kAdc ? adc_ring_ : dac_ring_;
}

std::uint64_t Slot::LostBlocks() const {
  return state_.With([](const State& state) { return state.adc_writer.Lost(); });
}

StatusWord Slot::BufferSize(Info& caller) {
  return WhileOpen(caller, [&](State& state) {
    const bool is_adc = caller.selector == 0;
    const LinkSizes& sizes = is_adc ? profile_.adc : profile_.dac;
    const std::int32_t words = is_adc ? caller.adc_ring_words : caller.dac_ring_words;
    if (words < sizes.ring_words_least || words > sizes.ring_words) return result::kOutOfRange;
    Info& block = state.block;
    (is_adc ? block.adc_ring_words : block.dac_ring_words) = words;
    (is_adc ? block.adc_position : block.dac_position) = 0;
    ++block.change_counter;
    return result::kOk;
  });
}

StatusWord Slot::Start(Timeout t, Info& caller) {
  return InTurn(t, caller, [&](Timeout t) {
    state_.With([](State& state) { ++state.block.change_counter; });
    return caller.selector == 0 ? StartAdc(t) : StartDac(t);
  });
}

StatusWord Slot::StartAdc(Timeout t) {
  bool with_dac = false;
  const StatusWord refusal = state_.Change([&](State& state) {
    Info& block = state.block;
    if (block.adc_channel_count == 0) return result::kNothingToStart;
    block.adc_position = 0;
    block.adc_words = 0;
    block.flag = 0;
    state.adc_writer = RingWriter(profile_.gaps, state.adc_writer);
    state.adc_frames = state.frames_to_drain = 0;
    with_dac = block.dac_running;
    block.adc_running = HoldsTwoTransfers(block.adc_ring_words, block.adc_transfer_words);
    return block.adc_running ? result::kOk : result::kBadRing;
  });
  if (refusal != 0) return refusal;
  // After a failure the ADC stays marked as running: the module may have heard the command.
  return SendParameterBlock(Action::kStart, with_dac ? Action::kStart : Action::kNone, t, result::kTimedOut + 3);
}

StatusWord Slot::StartDac(Timeout t) {
  const bool fits = state_.With([](State& state) {
    if (HoldsTwoTransfers(state.block.dac_ring_words, state.block.dac_transfer_words)) return true;
    state.block.dac_running = 0;
    return false;
  });
  if (!fits) return result::kBadRing;
  if (const StatusWord code = SendParameterBlock(Action::kNone, Action::kStart, t, result::kTimedOut + 5)) return code;
  state_.Change([](State& state) {
    state.block.dac_position = 0;
    state.dac_words_sent = 0;
    state.block.dac_running = 1;
  });
  Pause(kPauseAfterDacStart);
  return result::kOk;
}

StatusWord Slot::Stop(Timeout t, Info& caller) {
  state_.With([&](State&) { BeforeStop(caller.selector == 0 ? qxadc::Side::kAdc : qxadc::Side::kDac); });
  return InTurn(t, caller, [&](Timeout t) {
    state_.Change([](State& state) {
      // It is told again and again to a module that owes an answer, and that will count as a change when it comes.
      if (!state.settings_have_failed) ++state.block.change_counter;
      state.block.dac_running = 0;
    });
    if (const StatusWord code = caller.selector == 0 ? StopAdc(t) : StopDac(t)) return code;
    state_.With([](State& state) { state.block.dac_position = 0; });
    Pause(kPauseAfterStop);
    return result::kOk;
  });
}

StatusWord Slot::StopDac(Timeout t) {
  const StatusWord code = SendParameterBlock(Action::kNone, Action::kStop, t, result::kTimedOut + 3);
  if (code == 0) AwaitDacIdle(profile_.stop_timeouts * t);
  return code;
}

void Slot::AwaitDacIdle(Timeout t) {
  if (!Await(IsDacIdle, t)) DropDacLink();
}

void Slot::HaltAdc() {
  state_.With([this](State& state) { HaltAdc(state); });
}

void Slot::HaltAdc(State& state) const {
  if (std::exchange(state.block.adc_running, 0)) state.frames_to_drain = profile_.drained_frames;
}

StatusWord Slot::StopBoth(Timeout t, StatusWord last_base) {
  HaltAdc();
  if (const StatusWord code = SendParameterBlock(Action::kStop, Action::kStop, t, result::kTimedOut + 1)) return code;
  Await(IsAdcIdle, profile_.stop_timeouts * t);
  AwaitDacIdle(profile_.stop_timeouts * t);
  return SendParameterBlock(Action::kNone, Action::kNone, t, last_base);
}

bool Slot::KeepAdcFrame(State& state, std::uint64_t number, std::span<const std::int16_t> words) {
  Info& block = state.block;
  std::size_t position = block.adc_position;
  const RingWriter::Outcome outcome =
      state.adc_writer.Write(number, words.first(block.adc_block_words),
                             std::span(adc_ring_.As<std::int16_t>(), block.adc_ring_words), position);
  block.adc_position = static_cast<std::int32_t>(position);
  state.adc_writer.Describe(block);
  block.flag = static_cast<std::int64_t>(state.adc_writer.Progress());
  if (outcome != RingWriter::Outcome::kWritten) ++block.change_counter;
  return outcome == RingWriter::Outcome::kWritten;
}

bool Slot::Drain(State& state, bool is_zero_frame) {
  if (state.frames_to_drain == 0) {
    if (is_zero_frame || state.run != Run::kOfItsOwn) return false;
    state.run = Run::kForSomebodyGone;  // To record on its own it need not send anything.
    return true;
  }
  state.frames_to_drain = is_zero_frame ? 0 : state.frames_to_drain - 1;
  return state.frames_to_drain == 0;
}

void Slot::TakeDacFrame(State& state, std::span<std::int16_t> words) {
  Info& block = state.block;
  const std::span ring(dac_ring_.As<std::int16_t>(), block.dac_ring_words);
  block.dac_position =
      static_cast<std::int32_t>(ReadRing(ring, block.dac_position, words.first(block.dac_block_words)));
  state.dac_words_sent += block.dac_block_words;
}

}  // namespace qelora::drivers::link
