#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>

#include "recording/sigsweep/client.h"

namespace qelora::sigsweep {

struct Command {
  std::shared_ptr<Client> client;
  QString text;  ///< Empty when there is nothing to do but to notice that the client has left.
};

/// The commands that have been received and not yet served.
class CommandQueue {
 public:
  /// False when more are waiting than any real client sends.
  [[nodiscard]] bool Push(Command command);

  /// Waits for the next command. Empty once the queue is closed.
  std::optional<Command> Pop();

  /// Stopped as soon as a command waits or the queue is closed.
  std::stop_token Attention();

  void Close();

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Command> commands_;
  qsizetype characters_ = 0;
  std::stop_source attention_;
  bool is_closed_ = false;
};

}  // namespace qelora::sigsweep
