#pragma once

#include <QHostAddress>
#include <QThread>
#include <memory>

#include "gateways/opcgate/ua/address_space.h"

namespace qelora::ua {

/// Serves an address space over opc.tcp, on a thread of its own.
class Server {
 public:
  /// Null when it cannot listen there. The address space must outlive it.
  static std::unique_ptr<Server> Listen(AddressSpace& space, const QHostAddress& address, std::uint16_t port);
  ~Server();

  /// Also when 0 was asked for.
  std::uint16_t port() const { return port_; }

 private:
  Server() = default;

  QThread thread_;
  std::uint16_t port_ = 0;
};

}  // namespace qelora::ua
