#include "gateways/mbbridge/link/discovery.h"

#include <sys/socket.h>

#include <QtEndian>

#include "platform/bytes.h"

namespace qelora::mbbridge {
namespace {

constexpr std::uint32_t kDiscoveryMagic = 0x51444350;
constexpr std::uint16_t kNoGatewayPort = 0xFFFF;
constexpr int kIgnoredReplyKind = 1;
constexpr std::chrono::seconds kAskPeriod{12};
constexpr int kMostDatagramsInTurn = 64;

struct DiscoveryHead {
  quint32_be magic;
  quint16_be is_request;
  quint16_be length;  ///< Of what follows.
};

struct DiscoveryReplyBytes {
  DiscoveryHead head;
  quint32_be identifier_high;
  quint32_be identifier_low;
  quint32_be device_type;
  in_addr_t address;
  quint16_be port;
  quint16_be kind;
};
static_assert(sizeof(DiscoveryHead) == 8 && sizeof(DiscoveryReplyBytes) == kDiscoveryReplyBytes);

template <typename Value>
bool SetIpOption(const platform::FileDescriptor& socket, int option, const Value& value) {
  return ::setsockopt(socket.Get(), IPPROTO_IP, option, &value, sizeof value) == 0;
}

}  // namespace

std::optional<DiscoveryReply> ParseDiscoveryReply(QByteArrayView bytes) {
  const auto reply = platform::FromBytes<DiscoveryReplyBytes>(bytes);
  if (bytes.size() != sizeof reply || reply.head.magic != kDiscoveryMagic || reply.head.is_request != 0 ||
      reply.head.length != sizeof reply - sizeof reply.head || reply.port == kNoGatewayPort) {
    return std::nullopt;
  }
  return DiscoveryReply{
      {reply.device_type, reply.identifier_high, reply.identifier_low}, {reply.address, reply.port}, reply.kind};
}

std::unique_ptr<DiscoverySocket> DiscoverySocket::Open(event_base* loop, in_addr adapter, GatewayEndpoint group,
                                                       Heard heard) {
  // Bound to the adapter's own address, the socket would hear no multicast.
  platform::FileDescriptor socket = BoundSocket(SOCK_DGRAM, {INADDR_ANY}, group.port);
  if (!socket || !SetIpOption(socket, IP_MULTICAST_IF, adapter) ||
      !SetIpOption(socket, IP_ADD_MEMBERSHIP, ip_mreq{{group.address}, adapter})) {
    return nullptr;
  }
  SetIpOption(socket, IP_MULTICAST_ALL, 0);  // Only this socket's own membership counts.
  return std::unique_ptr<DiscoverySocket>(new DiscoverySocket(loop, std::move(socket), group, std::move(heard)));
}

DiscoverySocket::DiscoverySocket(event_base* loop, platform::FileDescriptor socket, GatewayEndpoint group, Heard heard)
    : socket_(std::move(socket)),
      group_(SocketAddress({group.address}, group.port)),
      heard_(std::move(heard)),
      readable_(loop, socket_.Get(), [this] { Receive(); }),
      ask_timer_(loop, [this] { Ask(); }) {
  Ask();
}

void DiscoverySocket::Ask() {
  const DiscoveryHead request{quint32_be(kDiscoveryMagic), quint16_be(1), quint16_be(0)};
  ::sendto(socket_.Get(), &request, sizeof request, 0, reinterpret_cast<const sockaddr*>(&group_), sizeof group_);
  ask_timer_.Start(kAskPeriod);
}

void DiscoverySocket::Receive() const {
  for (int datagrams = 0; datagrams < kMostDatagramsInTurn; ++datagrams) {
    char datagram[1024];
    sockaddr_in sender{};
    socklen_t sender_size = sizeof sender;
    const ssize_t size =
        ::recvfrom(socket_.Get(), datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&sender), &sender_size);
    if (size < 0) return;
    const std::optional<DiscoveryReply> reply = ParseDiscoveryReply({datagram, size});
    if (reply && reply->kind != kIgnoredReplyKind) heard_(*reply, sender.sin_addr);
  }
}

}  // namespace qelora::mbbridge
