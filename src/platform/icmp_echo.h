#pragma once

#include <netinet/in.h>

#include <QByteArray>
#include <chrono>
#include <stop_token>

namespace qelora::platform {

struct EchoRequest {
  QByteArray body = "\"Hello!\" from Asio ping.";
  std::chrono::milliseconds timeout{5000};
  int time_to_live = 128;
};

enum class EchoStatus {
  kAnswered,
  kNoAnswer,      ///< Also when there is no route, and after a stop.
  kNotPermitted,  ///< The process has neither CAP_NET_RAW nor a group in net.ipv4.ping_group_range.
};

struct EchoResult {
  EchoStatus status = EchoStatus::kNoAnswer;
  std::chrono::milliseconds round_trip{0};
};

/// Sends one ICMP echo request and waits for the reply that matches it in address, identifier, sequence number and
/// body; other packets are passed over. Any number of threads may call it at once. See `ResolveHost` for names.
EchoResult IcmpEcho(in_addr address, const EchoRequest& request = {}, std::stop_token stop = {});

}  // namespace qelora::platform
