#pragma once

#include <QByteArray>
#include <QString>
#include <functional>
#include <thread>

#include "support/serial/pseudo_terminal.h"

namespace qelora::test {

/// An instrument at the far end of a serial port: a pseudo-terminal that the current home's registry lists under a name
/// such as "COM3". From then on that home has no real ports. Its end unplugs the port.
class SerialPeer {
 public:
  /// Gets what has been received, which may be nothing, and returns what to send. It is called on the peer's own thread
  /// every few milliseconds, except while the port is full.
  using Behaviour = std::function<QByteArray(const QByteArray& received)>;

  /// Without a behaviour it is silent. Throws when there is no pseudo-terminal.
  explicit SerialPeer(const QString& port_name, Behaviour behaviour = {});

 private:
  void Serve(const std::stop_token& stop, const Behaviour& behaviour) const;

  PseudoTerminal line_;
  std::jthread thread_;
};

}  // namespace qelora::test
