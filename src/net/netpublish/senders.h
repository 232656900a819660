#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <thread>

#include "net/netpublish/context.h"
#include "platform/network.h"

namespace qelora::netpublish {

/// The listening socket and its ten slots, each a thread while it serves a receiver. Its end drops all connections at
/// once, whatever the receivers do.
class Senders {
 public:
  Senders(SenderContext& context, in_addr address) : context_(context), address_(address) {}
  ~Senders();

  /// Does nothing once it has succeeded. A failure is logged unless it is the same as the last.
  void StartSenders();

 private:
  struct Slot {
    platform::Occupant occupant;
    std::weak_ptr<const platform::TcpSocket> socket;
    std::atomic<bool> is_done = false;
    std::jthread thread;

    bool IsFree() const { return !thread.joinable() || is_done; }
    /// Nobody while it is free.
    platform::Occupant PresentOccupant() const;
  };

  void Accept(const std::stop_token& stop);
  void Admit(platform::TcpSocket socket);
  /// Reports an exception that ends the work.
  void Guard(const std::function<void()>& work) const;

  SenderContext& context_;
  const in_addr address_;
  int last_error_ = 0;
  std::optional<platform::TcpListener> listener_;
  int arrivals_ = 0;
  std::array<Slot, kSlots> slots_;
  std::jthread door_;
};

}  // namespace qelora::netpublish
