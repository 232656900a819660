#pragma once

#include <QSocketNotifier>
#include <optional>

#include "net/netpublish/context.h"
#include "platform/udp_socket.h"

namespace qelora::netpublish {

/// Answers the receivers' searches, from the event loop. The link works without it.
class Detector {
 public:
  /// `address` is where the sender listens, and so where the answers come from.
  Detector(SenderContext& context, in_addr address);

 private:
  void Answer();
  void ReportFailure(std::uint32_t event_id, int error, const QString& reason);

  SenderContext& context_;
  const in_addr address_;
  const platform::UdpSocket socket_{net::kLinkPort};
  std::optional<QSocketNotifier> notifier_;
  int last_error_ = 0;
};

}  // namespace qelora::netpublish
