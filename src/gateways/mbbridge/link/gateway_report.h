#pragma once

#include <QByteArray>
#include <functional>

#include "gateways/mbbridge/link/discovery.h"

namespace qelora::mbbridge {

enum class GatewayState {
  kIdle = 0,
  kConnecting = 1,
  kOutgoing = 2,  ///< Connected by us.
  kAccepted = 4,  ///< Connected by the gateway.
};

/// The two connections of a pair.
enum class GatewayLine { kRequests, kStream };

struct GatewayStatus {
  GatewayState state = GatewayState::kIdle;
  bool is_heard = false;  ///< By discovery, within the last 30 s.
  bool has_accepted_pair = false;

  bool IsConnected() const { return state == GatewayState::kOutgoing || state == GatewayState::kAccepted; }
  bool IsGone() const { return *this == GatewayStatus(); }
  bool operator==(const GatewayStatus&) const = default;
};

/// Both are called on the link's own thread.
struct GatewayCallbacks {
  /// At every change of status.
  std::function<void(const GatewayKey&, GatewayStatus)> state;
  /// The bytes that have come; none after 2 s of silence on the requests' line, and after 100 ms on the stream's.
  std::function<void(const GatewayKey&, GatewayLine, QByteArray)> data;
};

}  // namespace qelora::mbbridge
