#pragma once

#include <stop_token>

#include "net/netfetch/publisher.h"
#include "net/netfetch/sender_record.h"

namespace qelora::netfetch {

/// Pings a sender, connects and receives, and starts over after every failure, until it is stopped.
void ClientDataThread(ServerConnectionInfo& sender, Publisher& publisher, const std::stop_token& stop);

}  // namespace qelora::netfetch
