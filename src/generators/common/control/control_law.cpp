#include "generators/common/control/control_law.h"

#include <utility>

#include "server/dataport/codes.h"

namespace qelora::shaker {

ControlLaw::ControlLaw(const LawContext& context, platform::Clock::Duration cycle_period)
    : context_(context), output_(context.port, context.clock, cycle_period) {}

void ControlLaw::Step() {
  if (HasEnded()) return;
  // Making a law may take seconds on a busy computer, which is no trouble of the output.
  if (state_ != State::kRunning || !std::exchange(has_begun_, true)) output_.Excuse();
  output_.Watch();
  HandleInterruption();
  if (state_ != State::kRunning) return WhilePaused();
  Cycle();
  if (!HasEnded()) HandleInterruption();
}

void ControlLaw::TogglePause() {
  if (state_ == State::kRunning && MayPause()) {
    Pause(State::kPaused, {LawEvent::Kind::kPaused});
  } else if (state_ == State::kPaused) {
    GoOn();
    context_.listener({LawEvent::Kind::kResumed});
  }
}

void ControlLaw::Resume() {
  if (state_ == State::kAlarmed) GoOn();
}

void ControlLaw::Stop() {
  if (std::exchange(state_, State::kEnded) == State::kEnded) return;
  OnEnd();
  context_.listener({LawEvent::Kind::kEnded});
}

JournalEntry ControlLaw::LostLink() const {
  return {"Обрыв связи по каналу!", kRefusalColor, context_.lost_link_clause};
}

void ControlLaw::Note(const JournalEntry& entry) const {
  context_.listener({LawEvent::Kind::kNote, entry});
}

void ControlLaw::Alarm(const JournalEntry& entry) {
  if (state_ == State::kRunning) Pause(State::kAlarmed, {LawEvent::Kind::kAlarm, entry});
}

void ControlLaw::NoteWriteResult(int code) {
  if (code == Output::kHeld) return;
  const bool is_error = code < 0 && code != dataport::WriteCode::kOutOfTime;
  if (std::exchange(last_write_code_, code) != code && is_error) Note(context_.server_error.Entry(code));
}

void ControlLaw::Pause(State state, const LawEvent& event) {
  state_ = state;
  output_.Rest();
  OnPause(state == State::kAlarmed);
  context_.listener(event);
}

void ControlLaw::GoOn() {
  state_ = State::kRunning;
  output_.Excuse();
  OnResume();
}

void ControlLaw::HandleInterruption() {
  if (!output_.TakeInterruption()) return;
  OnInterruption();
  if (output_.IsLinkLost()) Alarm(LostLink());
}

}  // namespace qelora::shaker
