// A slot's life, and the turns and waits of its operations and workers.

#include <algorithm>

#include "drivers/link/slot.h"

namespace qelora::drivers::link {
namespace {

constexpr Timeout kLeastTimeForAttempt{10'000};
/// A close takes no longer for a module that does not answer.
constexpr Timeout kPatienceForLastStop{500};

}  // namespace

void Timeouts::Set(Timeout open, Timeout command) {
  open_ = std::max(open, Timeout(10'000));
  command_ = std::max(command, Timeout(200));
}

Slot::Slot(const Profile& profile, Context context)
    : profile_(profile),
      context_(std::move(context)),
      state_(context_.clock),
      adc_ring_(qxadc::SharedMemory::CreateRing(profile.adc.ring_words)),
      dac_ring_(qxadc::SharedMemory::CreateRing(profile.dac.ring_words)) {}

void Slot::Finish(Timeout t) {
  Await([](const State& state) { return !state.turn_is_taken; }, Resolve(t));
}

bool Slot::Close(std::uint32_t lines) {
  bool is_off = true;
  std::call_once(closed_, [&, this] {
    state_.Change([](State& state) {
      state.phase = Phase::kClosed;
      state.block.adc_running = state.block.dac_running = 0;
    });
    is_off = SwitchModuleOff(lines);
    std::unique_lock lock(workers_mutex_);
    closing_.request_stop();
    std::vector<std::jthread> workers = std::move(workers_);
    lock.unlock();
    workers.clear();
    AfterClose();
  });
  return is_off;
}

void Slot::Sleep(std::uint32_t lines) {
  state_.Change([this](State& state) {
    state.is_asleep = true;
    state.block.dac_running = 0;
    HaltAdc(state);
  });
  SwitchModuleOff(lines);
}

void Slot::Wake() {
  state_.Change([](State& state) {
    state.is_asleep = false;
    ++state.block.change_counter;
  });
}

bool Slot::LeavesModuleAlone() const {
  return state_.With([](const State& state) { return state.is_exclusive || state.is_asleep; });
}

bool Slot::HasClosed() const {
  return state_.With([](const State& state) { return state.phase == Phase::kClosed; });
}

bool Slot::SwitchModuleOff(std::uint32_t lines) {
  // A start that is under way would come behind the stop.
  state_.Await([](const State& state) { return !state.turn_is_taken; }, context_.clock.Now() + kPatienceForLastStop);
  bool is_off = true;
  std::optional<qxadc::CardCommand> stop;
  state_.Change([&](State& state) {
    is_off = !state.dac_may_play && lines == 0;
    if (!state.command_link_up || (!MayStream(state) && lines == 0)) return;
    state.block.digital_output &= ~lines;
    state.answer.reset();
    stop = AsCommand(BuildParameterBlock(state, Action::kStop, Action::kStop));
    ++state.answers_due;
  });
  if (!stop || !SendFrame(*stop, kPatienceForLastStop)) return is_off;
  // With an answer unread, the end of the connection could take the command back.
  const auto is_answered = [&](const State& state) {
    is_off |= state.answers_due == 0 && state.answer;
    return state.answers_due == 0;
  };
  AwaitAnswer(*stop, is_answered, context_.clock.Now() + kPatienceForLastStop);
  return is_off;
}

qxadc::LinkState Slot::GetReady() const {
  return state_.With([](const State& state) {
    if (state.identity_error > 0) return static_cast<qxadc::LinkState>(state.identity_error);
    if (state.phase == Phase::kConnecting) return qxadc::kLinkConnecting;
    if (state.phase == Phase::kInitialising) return qxadc::kLinkInitialising;
    if (state.phase != Phase::kOpen) return qxadc::kLinkNotOpen;
    if (!state.command_link_up) return qxadc::kLinkCommandLost;
    if (!state.adc_link_up) return qxadc::kLinkAdcLost;
    if (!state.dac_link_up) return qxadc::kLinkDacLost;
    return state.is_reconnecting ? qxadc::kLinkReconnecting : qxadc::kLinkReady;
  });
}

void Slot::GiveUpAnswer() {
  const platform::Clock::SteadyTime latest = context_.clock.Now() - kUsualAnswerTime;
  state_.Change([=](State& state) {
    state.is_given_up = state.turn_is_taken && state.answers_due > 0 && state.asked_at <= latest;
  });
}

void Slot::SetExclusive(bool on) {
  state_.With([&](State& state) { state.is_exclusive = on; });
}

void Slot::FollowHeldLines(std::function<std::uint32_t()> held_lines) {
  state_.With([&](State& state) { state.held_lines = std::move(held_lines); });
}

StatusWord Slot::WhileOpen(Info& caller, const std::function<StatusWord(State&)>& work) const {
  return caller.status =
             state_.With([&](State& state) { return state.phase == Phase::kOpen ? work(state) : result::kNotReady; });
}

StatusWord Slot::InTurn(Timeout t, Info& caller, const std::function<StatusWord(Timeout)>& work) {
  const auto is_usable = [](const State& state) {
    return state.phase == Phase::kOpen && state.command_link_up && !state.is_asleep;
  };
  if (!state_.With(is_usable)) return caller.status = result::kNotReady;
  if (!Await([](State& state) { return !std::exchange(state.turn_is_taken, true); }, Resolve(t))) {
    return caller.status = result::kNoTurn;
  }
  const StatusWord code = work(Resolve(t));
  state_.Change([](State& state) { state.turn_is_taken = state.is_given_up = false; });
  return caller.status = code;
}

void Slot::StartWorker(std::function<void()> work) {
  const std::scoped_lock lock(workers_mutex_);
  if (!closing_.stop_requested()) workers_.emplace_back(std::move(work));
}

bool Slot::Await(const std::function<bool(State&)>& condition, std::optional<Timeout> t) const {
  bool holds = false;
  state_.Await([&](State& state) { return state.phase == Phase::kClosed || (holds = condition(state)); },
               t ? context_.clock.Now() + *t : platform::kNoDeadline);
  return holds;
}

bool Slot::Pause(platform::Clock::Duration duration) const {
  return !state_.Await([](const State& state) { return state.phase == Phase::kClosed; },
                       context_.clock.Now() + duration);
}

std::jthread Slot::LimitAttempt(LinkSocket& socket) const {
  return socket.AbortLinkAfter(std::max(kLeastTimeForAttempt, 2 * context_.timeouts.Command()), context_.clock);
}

void Slot::Announce(const std::function<void(State&)>& change) {
  state_.Change(change);
  context_.on_state_change();
}

void Slot::EnterPhase(Phase phase) {
  Announce([=](State& state) { state.phase = std::max(state.phase, phase); });
}

bool Slot::FinishOpening() {
  const auto all_up = [](const State& state) {
    return state.command_link_up && state.adc_link_up && state.dac_link_up;
  };
  if (!Await(all_up, context_.timeouts.Open())) return false;
  EnterPhase(Phase::kOpen);
  if (state_.With([](const State& state) { return state.run != Run::kNone; })) {
    StartWorker([this] { StopForgottenStream(); });
  }
  return true;
}

void Slot::StopForgottenStream() {
  if (!Await([](const State& state) { return state.run != Run::kOfItsOwn; })) return;
  Info unused{};
  InTurn({}, unused, [this](Timeout t) {
    const bool goes_on = state_.With([this](State& state) {
      if (state.run != Run::kForSomebodyGone) return false;
      state.frames_to_drain = profile_.drained_frames;
      return true;
    });
    return goes_on ? StopAdc(t) : result::kOk;
  });
}

void Slot::LoseCommandLink(StatusWord link_status) {
  DropStop();
  Announce([=](State& state) {
    state.command_link_up = state.renews_command_link = state.settings_have_failed = false;
    state.answers_due = 0;
    state.answer.reset();
    state.link_status = link_status;
    state.raw_frames.clear();
    state.block.adc_running = state.block.dac_running = 0;
    state.frames_to_drain = 0;
  });
}

}  // namespace qelora::drivers::link
