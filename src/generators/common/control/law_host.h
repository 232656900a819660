#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "generators/common/control/law_thread.h"
#include "generators/common/control/server_port.h"

namespace qelora::shaker {

/// The running law and the port to its output. Any thread may end the drive, also while the window's is held up; the
/// rest is the window's own.
class LawHost {
 public:
  /// Null without a generator, also before an output is given back: its next holder's drive must not be silenced. No
  /// law may be running.
  void SetPort(std::unique_ptr<ServerPort> port);
  ServerPort* port() const { return port_.get(); }
  void HoldSettings(const std::vector<CHANNELINFO>& rows);

  /// How many calls of `StopAtOnce` there have been.
  int Stops() const { return stops_; }
  /// `stops` is from before the user's wish to start was looked into: a law that has been stopped since ends at once.
  void Start(std::unique_ptr<ControlLaw> law, int stops);
  /// From `Start` until `Remove`.
  bool HasLaw() const { return law_ != nullptr; }
  void Post(std::function<void(ControlLaw&)> command);
  void RequestStop();
  /// Waits for the law's last step.
  void Remove();

  /// Ends the law without its fade, and silences the output. When it returns the law has given its last event.
  void StopAtOnce();

 private:
  std::atomic<int> stops_ = 0;
  /// Held while the law or the port changes, and by `StopAtOnce`. The window's thread reads them without it.
  std::mutex mutex_;
  std::unique_ptr<ServerPort> port_;
  std::unique_ptr<LawThread> law_;
};

}  // namespace qelora::shaker
