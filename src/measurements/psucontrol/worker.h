#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "measurements/psucontrol/psu_device.h"
#include "platform/job_thread.h"

namespace qelora::psucontrol {

class Guardian;

/// The one thread that talks to the supply. It finds it, restores the saved state, and then polls it and sends what is
/// wanted by turns.
class Worker {
 public:
  /// They are called on the worker's threads.
  struct Handlers {
    /// The model, once the supply is found. Empty when there is no supply; the worker has then ended.
    std::function<void(const std::optional<QString>& model)> on_found;
    /// Before `on_found`, and after each poll and each command.
    std::function<void(const Snapshot&)> on_update;
    std::function<void()> on_save_failed;
  };

  explicit Worker(Handlers handlers);

  void Want(Wish wish);
  /// From when the outputs are wanted on until the supply has told what has become of that.
  bool IsSwitchingOn();
  /// As they are wanted now, whatever the supply has yet to be told.
  Values Limits();

  /// Sends what is still wanted, switches the outputs off and ends the thread. Returns the state to restore at the next
  /// start, with the outputs as they were wanted until now; empty when the supply has yet to tell its status.
  std::optional<PsuState> Finish();
  /// After that: whether the supply has not acknowledged that its outputs are off.
  bool MayBeOn() const { return may_be_on_; }

 private:
  void Run(const std::stop_token& stop);
  void Drive(const std::stop_token& stop);
  /// Wants the stored state, or else the outputs off, the sound on, ±10 V and 1 A.
  void Restore(const std::optional<PsuState>& stored);
  /// Until the end. True when the outputs are then off.
  bool Serve(PsuDevice& device, const platform::SerialLine& line, Guardian& guardian, const std::stop_token& stop);
  bool SendWishes(PsuDevice& device);
  /// Also after a stop.
  bool SwitchOff(PsuDevice& device, platform::SerialLine& line);
  void Report(const PsuDevice& device);
  /// With the mutex held, or without the thread.
  PsuState StateToRestore() const;
  /// So the next start finds all as it was set last, and the outputs off, however this one ends. What changes faster
  /// than the disk can take it is saved as it is by then.
  void Save();

  const Handlers handlers_;
  std::mutex mutex_;
  std::condition_variable ended_;
  Wishes wishes_;
  Snapshot known_;
  std::atomic<bool> has_new_switch_ =
      false;  ///< The outputs are to go on or off, which does not wait for a whole poll.
  bool is_last_round_ = false;
  bool has_ended_ = false;
  /// The thread's own until it has been joined.
  bool may_be_on_ = false;
  std::optional<PsuState> saved_;  ///< The saving thread's own.
  platform::JobThread saving_;     ///< A busy disk may take seconds, for which "off" does not wait.
  std::jthread thread_;
};

}  // namespace qelora::psucontrol
