#include "platform/icmp_echo.h"

#include <netinet/ip.h>
#include <netinet/ip_icmp.h>
#include <sys/socket.h>

#include <QtEndian>
#include <cstring>

#include "platform/bytes.h"
#include "platform/network.h"

namespace qelora::platform {
namespace {

struct EchoHeader {
  std::uint8_t type;
  std::uint8_t code;
  quint16_be checksum;
  quint16_be identifier;
  quint16_be sequence;
};
static_assert(sizeof(EchoHeader) == 8);

constexpr quint16 kSequence = 1;

quint16 Identifier() {
  return static_cast<quint16>(::getpid());
}

/// RFC 1071.
quint16 InternetChecksum(QByteArrayView bytes) {
  std::uint32_t sum = 0;
  for (qsizetype i = 0; i < bytes.size(); ++i) sum += static_cast<std::uint8_t>(bytes[i]) << (i % 2 == 0 ? 8 : 0);
  while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<quint16>(~sum);
}

QByteArray RequestPacket(const QByteArray& body) {
  EchoHeader header{ICMP_ECHO, 0, quint16_be(0), quint16_be(Identifier()), quint16_be(kSequence)};
  const auto packet = [&] { return BytesOf(header).toByteArray() + body; };
  header.checksum = InternetChecksum(packet());
  return packet();
}

/// A raw socket delivers the IP header too. On the other kind the system chooses and checks the identifier.
bool IsReply(QByteArrayView packet, bool is_raw, const QByteArray& body) {
  const qsizetype start = is_raw ? 4 * (packet.front() & 0x0F) : 0;
  EchoHeader header;
  if (packet.size() < start + qsizetype{sizeof header}) return false;
  std::memcpy(&header, packet.data() + start, sizeof header);
  return header.type == ICMP_ECHOREPLY && (!is_raw || header.identifier == Identifier()) &&
         header.sequence == kSequence && packet.sliced(start + sizeof header) == body;
}

}  // namespace

EchoResult IcmpEcho(in_addr address, const EchoRequest& request, std::stop_token stop) {
  FileDescriptor socket(::socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMP));
  const bool is_raw = static_cast<bool>(socket);
  if (!is_raw) socket = FileDescriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_ICMP));
  if (!socket) return {EchoStatus::kNotPermitted};
  ::setsockopt(socket.Get(), IPPROTO_IP, IP_TTL, &request.time_to_live, sizeof request.time_to_live);

  sockaddr_in peer{.sin_family = AF_INET, .sin_port = 0, .sin_addr = address, .sin_zero = {}};
  auto* const peer_address = reinterpret_cast<sockaddr*>(&peer);
  QByteArray packet = RequestPacket(request.body);
  const auto start = std::chrono::steady_clock::now();
  if (::sendto(socket.Get(), packet.constData(), packet.size(), 0, peer_address, sizeof peer) < 0) return {};

  packet.resize(IP_MAXPACKET);
  const Deadline deadline = start + request.timeout;
  while (std::chrono::steady_clock::now() < deadline && WaitForEvents(socket.Get(), POLLIN, deadline, stop)) {
    socklen_t peer_size = sizeof peer;
    const ssize_t size = ::recvfrom(socket.Get(), packet.data(), packet.size(), MSG_DONTWAIT, peer_address, &peer_size);
    if (size > 0 && peer.sin_addr.s_addr == address.s_addr &&
        IsReply({packet.constData(), size}, is_raw, request.body)) {
      const auto round_trip = std::chrono::steady_clock::now() - start;
      return {EchoStatus::kAnswered, std::chrono::round<std::chrono::milliseconds>(round_trip)};
    }
  }
  return {};
}

}  // namespace qelora::platform
