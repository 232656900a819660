#pragma once

#include <mutex>
#include <thread>
#include <vector>

#include "simulator/wire/frame_port.h"
#include "simulator/wire/wire_firmware.h"

namespace qelora::simulator {

/// Emulated firmware behind sockets, with a thread that runs it in real time.
class SocketDevice {
 public:
  virtual ~SocketDevice() = default;

  /// Takes effect with the next sample. There must be as many inputs as before.
  void SetSurroundings(const Surroundings& surroundings);

 protected:
  SocketDevice(const ModuleSpec& spec, WireFirmware::BlockLimits limits);

  /// The thread calls `Serve` until its end, which must come before that of the derived class.
  std::jthread StartThread();
  /// Has the thread look again.
  void Wake() const;
  /// Moves all that can be moved, with the mutex held, and tells what to wait for.
  virtual void Serve(std::vector<pollfd>& watched) = 0;
  /// Whether that woke the thread: a question to the system a thousand times a second would cost more than the answer.
  bool HasNews(int descriptor) const;
  /// The next that is due.
  std::optional<qxadc::CardCommand> NextReply();
  /// For a new connection. It gets what the module was about to say on the old one.
  void DropReplies();
  /// The zero frame follows such a request.
  static bool StopsAdc(const qxadc::CardCommand& request);

  std::mutex mutex_;
  WireFirmware firmware_;
  bool is_down_;

 private:
  void Run(const std::stop_token& stop);

  const platform::FileDescriptor wake_;
  std::vector<pollfd> polled_;               ///< What was waited for last.
  std::optional<qxadc::CardCommand> reply_;  ///< On its way.
  std::chrono::nanoseconds reply_due_{};     ///< Of the monotonic clock.
};

}  // namespace qelora::simulator
