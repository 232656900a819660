#include "support/serial/serial_peer.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>

#include "platform/registry.h"
#include "platform/serial/ports.h"

namespace qelora::test {
namespace {

constexpr int kTurnMs = 5;

}  // namespace

SerialPeer::SerialPeer(const QString& port_name, Behaviour behaviour) : line_(O_NONBLOCK) {
  termios raw{};
  tcgetattr(line_.near_end().Get(), &raw);
  cfmakeraw(&raw);
  tcsetattr(line_.near_end().Get(), TCSANOW, &raw);

  platform::RegistryKey(platform::Hive::kLocalMachine, platform::kSerialPortsKey).Write(port_name, line_.Device());
  if (behaviour) thread_ = std::jthread(std::bind_front(&SerialPeer::Serve, this), std::move(behaviour));
}

void SerialPeer::Serve(const std::stop_token& stop, const Behaviour& behaviour) const {
  QByteArray unsent;
  while (!stop.stop_requested()) {
    // A real port is free again once its holder was killed. This one is never closed, and stays that one's for all but
    // root.
    ::ioctl(line_.near_end().Get(), TIOCNXCL);
    if (unsent.isEmpty()) {
      char received[256];
      unsent = behaviour({received, std::max<ssize_t>(read(line_.far_end().Get(), received, sizeof(received)), 0)});
    }
    unsent.remove(0, std::max<ssize_t>(write(line_.far_end().Get(), unsent.constData(), unsent.size()), 0));
    pollfd ready{line_.far_end().Get(), static_cast<short>(unsent.isEmpty() ? POLLIN : POLLOUT), 0};
    poll(&ready, 1, kTurnMs);
  }
}

}  // namespace qelora::test
