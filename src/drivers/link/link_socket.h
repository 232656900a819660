#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/clock.h"
#include "platform/network.h"

namespace qelora::drivers::link {

/// A connection that one worker makes again and again, and reads. Any thread may send on it or abort it.
class LinkSocket {
 public:
  /// Ends the connection or the attempt at one, and with it every call that waits.
  void AbortLink();
  /// The same after `time`, unless the result has ended before.
  [[nodiscard]] std::jthread AbortLinkAfter(platform::Clock::Duration time, const platform::Clock& clock);
  void CloseStreams();

  /// Sends all the bytes in one piece. A failure may have left a part of them, so it aborts the link.
  bool SendBytes(QByteArrayView bytes, platform::Deadline deadline = platform::kNoDeadline);
  /// Fills the buffer. False when the connection ended first.
  bool ReceiveBytes(std::span<char> buffer);
  /// Takes what has come, after waiting for a byte or for `wake`. Empty when the connection has ended.
  std::optional<std::size_t> ReceiveSome(std::span<char> buffer, const std::stop_token& wake = {});

  template <typename Frame>
  bool ReceiveFrame(Frame& frame) {
    return ReceiveBytes({reinterpret_cast<char*>(&frame), sizeof frame});
  }

  /// Whether bytes wait, or the connection has ended.
  bool HasInput();

  /// Calls `use` with the descriptor of the connection, if there is one.
  void Lend(const std::function<void(int)>& use);

  /// What waits in the system's buffer is ahead of all that is sent later, and of the position in the DAC ring.
  void LimitSendBuffer(int bytes);

 protected:
  /// Closes what there was. `AbortLink` stops the token; so does `closing`, if it is stopped already.
  std::stop_token BeginAttempt(const std::stop_token& closing);
  /// False when the attempt was aborted meanwhile.
  bool Adopt(platform::StreamSocket socket);

 private:
  std::shared_ptr<const platform::StreamSocket> Current();

  std::mutex mutex_;
  std::stop_source attempt_;
  std::shared_ptr<const platform::StreamSocket> socket_;
  std::timed_mutex send_mutex_;
};

}  // namespace qelora::drivers::link
