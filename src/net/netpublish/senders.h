#pragma once

#include <optional>
#include <thread>
#include <vector>

#include "net/netpublish/context.h"
#include "platform/network.h"

namespace qelora::netpublish {

/// The listening socket and its ten slots, each a thread that serves one receiver after another. Its end drops all
/// connections at once, whatever the receivers do.
class Senders {
 public:
  Senders(SenderContext& context, in_addr address) : context_(context), address_(address) {}
  ~Senders();

  /// Does nothing once it has succeeded. A failure is logged unless it is the same as the last.
  void StartSenders();

 private:
  void SenderThreadProc(const std::stop_token& stop, int slot) const;
  void SenderThread(const std::stop_token& stop, int slot) const;

  SenderContext& context_;
  const in_addr address_;
  int last_error_ = 0;
  std::optional<platform::TcpListener> listener_;
  std::vector<std::jthread> slots_;
};

}  // namespace qelora::netpublish
