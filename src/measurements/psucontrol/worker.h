#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "measurements/psucontrol/psu_device.h"

namespace qelora::psucontrol {

/// Something to do with the supply; false when it was not acknowledged.
using Command = std::function<bool(PsuDevice&)>;

/// The one thread that talks to the supply. It finds it, restores the saved state, and then polls it and runs commands
/// by turns.
class Worker {
 public:
  /// They are called on the worker's thread.
  struct Handlers {
    /// The model, once the supply is set up. Empty when there is no supply; the worker has then ended.
    std::function<void(const std::optional<QString>& model)> on_found;
    /// After each poll and each command.
    std::function<void(const Snapshot&)> on_update;
  };

  /// A command that a failing supply has kept waiting for longer than `patience` is dropped: whoever gave it no longer
  /// expects the outputs to change.
  explicit Worker(Handlers handlers, std::chrono::milliseconds patience = std::chrono::seconds(5));

  /// Commands run in order; those given during the search wait for its end.
  void Submit(Command command);

  /// Gives the waiting commands a little time, switches the outputs off and ends the thread. Returns what was known
  /// before that.
  Snapshot Finish();
  /// After that: whether the supply has not acknowledged that its outputs are off.
  bool MayBeOn() const { return may_be_on_; }

 private:
  using Clock = std::chrono::steady_clock;

  struct Waiting {
    Command command;
    Clock::time_point since;
  };

  void Run(const std::stop_token& stop);
  void GiveUp();
  void Serve(PsuDevice& device, const std::stop_token& stop);
  void RunWaitingCommands(PsuDevice& device);
  /// Empty when none waits that was given by that time.
  Command TakeCommand(Clock::time_point given_by);
  void Report(const PsuDevice& device, bool answered);

  const Handlers handlers_;
  const std::chrono::milliseconds patience_;
  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<Waiting> waiting_;
  bool gave_up_ = false;
  bool in_command_ = false;
  /// The thread's own until it has been joined.
  Snapshot known_;
  bool may_be_on_ = false;
  std::jthread thread_;
};

}  // namespace qelora::psucontrol
