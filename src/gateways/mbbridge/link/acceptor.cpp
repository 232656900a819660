#include "gateways/mbbridge/link/acceptor.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

namespace qelora::mbbridge {
namespace {

constexpr int kListenBacklog = 10;
constexpr std::size_t kMostPendingConnections = 64;
constexpr int kMostPendingOfHost = 8;
constexpr std::chrono::seconds kRestAfterFailure{1};
constexpr std::chrono::seconds kPairingTime{5};

platform::FileDescriptor ListenAt(in_addr address, std::uint16_t port) {
  platform::FileDescriptor socket = BoundSocket(SOCK_STREAM, address, port);
  if (!socket || ::listen(socket.Get(), kListenBacklog) != 0) return {};
  return socket;
}

}  // namespace

std::unique_ptr<GatewayAcceptor> GatewayAcceptor::Open(event_base* loop, in_addr address, std::uint16_t port,
                                                       Paired paired) {
  platform::FileDescriptor first = ListenAt(address, port);
  platform::FileDescriptor second = ListenAt(address, port + 1);
  if (!first || !second) return nullptr;
  return std::unique_ptr<GatewayAcceptor>(
      new GatewayAcceptor(loop, std::move(first), std::move(second), std::move(paired)));
}

GatewayAcceptor::GatewayAcceptor(event_base* loop, platform::FileDescriptor first, platform::FileDescriptor second,
                                 Paired paired)
    : loop_(loop),
      first_listener_(std::move(first)),
      second_listener_(std::move(second)),
      paired_(std::move(paired)),
      first_ready_(loop, first_listener_.Get(), [this] { AcceptFirst(); }),
      second_ready_(loop, second_listener_.Get(), [this] { AcceptSecond(); }),
      rest_(loop, [this] {
        first_ready_.Resume();
        second_ready_.Resume();
      }) {}

platform::FileDescriptor GatewayAcceptor::AcceptFrom(const platform::FileDescriptor& listener, sockaddr_in& peer) {
  socklen_t size = sizeof peer;
  platform::FileDescriptor socket(
      ::accept4(listener.Get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
  if (!socket && errno != EAGAIN && errno != ECONNABORTED && errno != EINTR) {
    // The connection goes on waiting, and would be reported without end.
    first_ready_.Pause();
    second_ready_.Pause();
    rest_.Start(kRestAfterFailure);
  }
  return socket;
}

void GatewayAcceptor::AcceptFirst() {
  // No more in one turn than may wait, or a flood would never end it.
  for (std::size_t accepted = 0; accepted < kMostPendingConnections; ++accepted) {
    sockaddr_in peer{};
    platform::FileDescriptor socket = AcceptFrom(first_listener_, peer);
    if (!socket) return;
    MakeRoom(peer.sin_addr);
    const Place pending = pending_.emplace(pending_.end());
    pending->requests = std::move(socket);
    pending->peer = peer;
    pending->readable.emplace(loop_, pending->requests.Get(), [this, pending] { ReadHello(pending); });
    pending->expiry.emplace(loop_, [this, pending] { pending_.erase(pending); }).Start(kPairingTime);
  }
}

void GatewayAcceptor::MakeRoom(in_addr host) {
  const auto is_of_host = [&](const Pending& pending) { return pending.peer.sin_addr.s_addr == host.s_addr; };
  if (std::ranges::count_if(pending_, is_of_host) >= kMostPendingOfHost) {
    pending_.erase(std::ranges::find_if(pending_, is_of_host));
  } else if (pending_.size() == kMostPendingConnections) {
    pending_.pop_front();
  }
}

void GatewayAcceptor::AcceptSecond() {
  sockaddr_in peer{};
  platform::FileDescriptor socket = AcceptFrom(second_listener_, peer);
  AcceptFirst();  // Both may have come in one turn of the loop.
  const Place pending = std::ranges::find_if(pending_, [&](const Pending& first) {
    return !first.stream && first.peer.sin_addr.s_addr == peer.sin_addr.s_addr &&
           ntohs(first.peer.sin_port) + 1 == ntohs(peer.sin_port);
  });
  if (!socket || pending == pending_.end()) return;
  pending->stream = std::move(socket);
  HandOverIfWhole(pending);
}

void GatewayAcceptor::ReadHello(Place pending) {
  char bytes[kDiscoveryReplyBytes];
  const ssize_t size = ::recv(pending->requests.Get(), bytes, sizeof bytes - pending->hello.size(), 0);
  if (size < 0 && errno == EAGAIN) return;
  if (size > 0 && pending->hello.append(bytes, size).size() < kDiscoveryReplyBytes) return;
  const std::optional<DiscoveryReply> hello = ParseDiscoveryReply(pending->hello);
  if (!hello) {
    pending_.erase(pending);
    return;
  }
  pending->key = hello->key;
  pending->readable.reset();
  HandOverIfWhole(pending);
}

void GatewayAcceptor::HandOverIfWhole(Place pending) {
  if (!pending->key || !pending->stream) return;
  paired_(*pending->key, pending->peer.sin_addr, std::move(pending->requests), std::move(pending->stream));
  pending_.erase(pending);
}

}  // namespace qelora::mbbridge
