#include "platform/udp_socket.h"

#include <netinet/ip.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "platform/local_addresses.h"

namespace qelora::platform {

UdpSocket::UdpSocket(std::uint16_t port) : socket_(::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
  const int on = 1;
  const sockaddr_in local{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {}, .sin_zero = {}};
  if (!socket_ || ::setsockopt(socket_.Get(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on) != 0 ||
      ::bind(socket_.Get(), reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0) {
    error_ = errno;
  }
}

int UdpSocket::Send(const Datagram& datagram, in_addr source) const {
  sockaddr_in peer{
      .sin_family = AF_INET, .sin_port = htons(datagram.peer_port), .sin_addr = datagram.peer, .sin_zero = {}};
  iovec bytes{const_cast<char*>(datagram.bytes.constData()), static_cast<std::size_t>(datagram.bytes.size())};
  const in_pktinfo route{.ipi_ifindex = 0, .ipi_spec_dst = source, .ipi_addr = {}};
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof route)] = {};
  const msghdr message{&peer, sizeof peer, &bytes, 1, control, sizeof control, 0};
  cmsghdr* const head = CMSG_FIRSTHDR(&message);
  head->cmsg_len = CMSG_LEN(sizeof route);
  head->cmsg_level = IPPROTO_IP;
  head->cmsg_type = IP_PKTINFO;
  std::memcpy(CMSG_DATA(head), &route, sizeof route);
  return ::sendmsg(socket_.Get(), &message, 0) < 0 ? errno : 0;
}

void UdpSocket::Broadcast(const QByteArray& bytes, std::uint16_t port) const {
  // The source chooses the adapter.
  for (const LocalAddress& local : LocalAddresses()) Send({bytes, {INADDR_BROADCAST}, port}, local.address);
}

std::optional<Datagram> UdpSocket::Receive() const {
  char bytes[IP_MAXPACKET];
  sockaddr_in peer{};
  socklen_t peer_size = sizeof peer;
  const ssize_t size =
      ::recvfrom(socket_.Get(), bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*>(&peer), &peer_size);
  if (size < 0) return std::nullopt;
  return Datagram{{bytes, size}, peer.sin_addr, ntohs(peer.sin_port)};
}

}  // namespace qelora::platform
