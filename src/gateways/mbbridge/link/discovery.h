#pragma once

// How Ethernet gateways are found: docs/formats/sensor-gateways.md.

#include <QByteArrayView>
#include <compare>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "gateways/mbbridge/link/events.h"

namespace qelora::mbbridge {

inline constexpr char kGatewayGroup[] = "239.192.71.76";
inline constexpr std::uint16_t kGatewayPort = 7176;
inline constexpr int kDiscoveryReplyBytes = 28;
/// Devices of other types are left alone.
inline constexpr std::uint32_t kSensorGatewayType = 25;

struct GatewayKey {
  std::uint32_t device_type = 0;
  std::uint32_t identifier_high = 0;
  std::uint32_t identifier_low = 0;

  auto operator<=>(const GatewayKey&) const = default;
};

/// Where a gateway takes connections: at this port and the next.
struct GatewayEndpoint {
  in_addr_t address = 0;  ///< In network order.
  std::uint16_t port = 0;

  bool operator==(const GatewayEndpoint&) const = default;
};

struct DiscoveryReply {
  GatewayKey key;
  GatewayEndpoint endpoint;
  int kind = 0;
};

/// Empty for anything but a whole reply that names a port.
std::optional<DiscoveryReply> ParseDiscoveryReply(QByteArrayView bytes);

/// Asks for gateways on one adapter, now and every 12 s, and hands on those that answer.
class DiscoverySocket {
 public:
  /// With the address from which the answer came.
  using Heard = std::function<void(const DiscoveryReply&, in_addr host)>;

  /// Null when the port cannot be bound or the group not joined.
  static std::unique_ptr<DiscoverySocket> Open(event_base* loop, in_addr adapter, GatewayEndpoint group, Heard heard);

 private:
  DiscoverySocket(event_base* loop, platform::FileDescriptor socket, GatewayEndpoint group, Heard heard);
  void Ask();
  void Receive() const;

  platform::FileDescriptor socket_;
  sockaddr_in group_;
  Heard heard_;
  LoopEvent readable_;
  LoopEvent ask_timer_;
};

}  // namespace qelora::mbbridge
