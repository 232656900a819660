#pragma once

#include <netinet/in.h>

#include <QByteArray>
#include <cstdint>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::platform {

struct Datagram {
  QByteArray bytes;
  in_addr peer{};
  std::uint16_t peer_port = 0;
};

/// An IPv4 datagram socket on all local addresses. No call waits.
class UdpSocket {
 public:
  /// Port 0 is any free one.
  explicit UdpSocket(std::uint16_t port = 0);

  /// 0, or the system's reason why it is not open.
  int Error() const { return error_; }
  int Descriptor() const { return socket_.Get(); }

  /// From the local address `source`, or else from the one that the route suggests. Returns 0 or the system's reason.
  int Send(const Datagram& datagram, in_addr source = {}) const;
  /// Once from each of the `LocalAddresses`.
  void Broadcast(const QByteArray& bytes, std::uint16_t port) const;

  /// Empty when none waits.
  std::optional<Datagram> Receive() const;

 private:
  FileDescriptor socket_;
  int error_ = 0;
};

}  // namespace qelora::platform
