#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "generators/common/control/control_law.h"

namespace qelora::shaker {

/// Steps a law in real time until it ends. The destructor stops the law and waits for it.
class LawThread {
 public:
  LawThread(std::unique_ptr<ControlLaw> law, const platform::Clock& clock);

  /// Has the command run between two steps, unless the law has ended by then. It does not wait.
  void Post(std::function<void(ControlLaw&)> command);
  /// Does not wait either: the law answers with its last event.
  void RequestStop() { thread_.request_stop(); }
  /// For its end. Only one thread at a time.
  void Wait();

 private:
  void Run(const std::stop_token& stop);

  const std::unique_ptr<ControlLaw> law_;
  const platform::Clock& clock_;
  std::mutex mutex_;
  std::vector<std::function<void(ControlLaw&)>> commands_;
  std::jthread thread_;
};

}  // namespace qelora::shaker
