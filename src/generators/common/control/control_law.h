#pragma once

#include <chrono>
#include <functional>

#include "generators/common/control/journal_entry.h"
#include "generators/common/control/output.h"

namespace qelora::shaker {

/// The time between two steps of a law.
inline constexpr std::chrono::milliseconds kLawStep{20};

/// What a law tells its window.
struct LawEvent {
  enum class Kind {
    kNote,     ///< only the entry
    kAlarm,    ///< the entry; the law has paused itself, and waits for `Resume` or `Stop`
    kPaused,   ///< as by the pause button
    kResumed,  ///< from such a pause
    kEnded,    ///< the last event of every test
  };

  Kind kind;
  JournalEntry entry = {};
};

/// What a law stands on. The port and the clock outlive it.
struct LawContext {
  Port& port;
  const platform::Clock& clock;
  /// Called on the law's thread.
  std::function<void(const LawEvent&)> listener;
  ServerErrorStyle server_error = {};
  int lost_link_clause = 0;
};

/// One run of a test. It has no thread and never sleeps: `LawThread`, or a test stand, steps it. This class keeps the
/// states and the watch on the output; a program's law adds `Cycle` and the hooks in which it differs.
class ControlLaw {
 public:
  virtual ~ControlLaw() = default;

  void Step();
  /// The pause button. It does nothing to an alarm.
  void TogglePause();
  /// Goes on after an alarm.
  void Resume();
  void Stop();

  bool HasEnded() const { return state_ == State::kEnded; }
  /// Neither paused nor ended.
  bool IsRunning() const { return state_ == State::kRunning; }

 protected:
  /// `cycle_period` is the usual time between two calls of `Output::CompleteCycle`.
  ControlLaw(const LawContext& context, platform::Clock::Duration cycle_period);

  /// Called at each step of a running test. When data are due: read them, tell `Output::CompleteCycle` (or
  /// `Output::Interrupt` of a refusal), correct only if they are undisturbed, and queue the drive. Data with a gap
  /// complete no cycle: the drive is held as it is, and the output's watch interrupts it unless whole ones soon come.
  virtual void Cycle() = 0;
  /// The output has been silenced, and the queue is lost. It may come several times for one trouble, also in a pause.
  virtual void OnInterruption() = 0;

  virtual bool MayPause() const { return true; }
  /// After `Output::Rest`.
  virtual void OnPause(bool /*by_alarm*/) { output_.Silence(); }
  /// Called in place of `Cycle`.
  virtual void WhilePaused() {}
  virtual void OnResume() {}
  /// The test is over, by `Stop` from outside or from the law itself.
  virtual void OnEnd() { output_.Silence(); }

  /// The alarm for sensors that do not answer.
  JournalEntry LostLink() const;
  void Note(const JournalEntry& entry) const;
  /// Pauses at once, and has the user asked. Return from `Cycle` after it.
  void Alarm(const JournalEntry& entry);
  /// Journals the result of a write if it is an error of the server, and not the one of the last call.
  void NoteWriteResult(int code);

  Port& port() const { return context_.port; }
  const platform::Clock& clock() const { return context_.clock; }
  Output& output() { return output_; }

 private:
  enum class State { kRunning, kPaused, kAlarmed, kEnded };

  void Pause(State state, const LawEvent& event);
  void GoOn();
  void HandleInterruption();

  const LawContext context_;
  Output output_;
  State state_ = State::kRunning;
  bool has_begun_ = false;
  int last_write_code_ = 0;
};

}  // namespace qelora::shaker
