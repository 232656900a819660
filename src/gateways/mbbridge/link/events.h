#pragma once

// Owners of the event library's objects. All of them belong to the thread that runs their loop.

#include <event2/event.h>
#include <netinet/in.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "platform/file_descriptor.h"

namespace qelora::mbbridge {

timeval ToTimeval(std::chrono::milliseconds time);

/// Calls a function, which may destroy the event, when a time has passed or a descriptor can be read.
class LoopEvent {
 public:
  /// A timer, idle until it is started.
  LoopEvent(event_base* loop, std::function<void()> call);
  /// Watches the descriptor from now on.
  LoopEvent(event_base* loop, int descriptor, std::function<void()> call);
  LoopEvent(const LoopEvent&) = delete;

  /// Sets a timer to go off once, and forgets an earlier setting.
  void Start(std::chrono::milliseconds delay);
  bool IsStarted() const;
  /// Stops watching the descriptor until `Resume`.
  void Pause();
  void Resume();

 private:
  static void Dispatch(evutil_socket_t descriptor, short what, void* self);

  std::function<void()> call_;
  std::unique_ptr<event, decltype(&event_free)> event_;
};

sockaddr_in SocketAddress(in_addr address, std::uint16_t port);

/// A non-blocking socket of that type with a reusable address; empty when it cannot be bound.
platform::FileDescriptor BoundSocket(int type, in_addr address, std::uint16_t port);

}  // namespace qelora::mbbridge
