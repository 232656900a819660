#include "support/serial/serial_peer.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "platform/registry.h"
#include "platform/serial/ports.h"

namespace qelora::test {
namespace {

constexpr int kOpenFlags = O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC;
constexpr int kTurnMs = 5;

}  // namespace

SerialPeer::SerialPeer(const QString& port_name, Behaviour behaviour) : far_end_(posix_openpt(kOpenFlags)) {
  char device[64];
  if (!far_end_ || unlockpt(far_end_.Get()) != 0 || ptsname_r(far_end_.Get(), device, sizeof(device)) != 0) {
    throw std::runtime_error("no pseudo-terminal");
  }
  near_end_ = platform::FileDescriptor(open(device, kOpenFlags));
  termios raw{};
  tcgetattr(near_end_.Get(), &raw);
  cfmakeraw(&raw);
  tcsetattr(near_end_.Get(), TCSANOW, &raw);

  platform::RegistryKey(platform::Hive::kLocalMachine, platform::kSerialPortsKey).Write(port_name, device);
  if (behaviour) thread_ = std::jthread(std::bind_front(&SerialPeer::Serve, this), std::move(behaviour));
}

void SerialPeer::Serve(const std::stop_token& stop, const Behaviour& behaviour) const {
  QByteArray unsent;
  while (!stop.stop_requested()) {
    if (unsent.isEmpty()) {
      char received[256];
      unsent = behaviour({received, std::max<ssize_t>(read(far_end_.Get(), received, sizeof(received)), 0)});
    }
    unsent.remove(0, std::max<ssize_t>(write(far_end_.Get(), unsent.constData(), unsent.size()), 0));
    pollfd ready{far_end_.Get(), static_cast<short>(unsent.isEmpty() ? POLLIN : POLLOUT), 0};
    poll(&ready, 1, kTurnMs);
  }
}

}  // namespace qelora::test
