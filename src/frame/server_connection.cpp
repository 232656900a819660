#include "frame/server_connection.h"

#include <utility>

#include "server/dataport/dataport.h"
#include "server/shared/server_info.h"

namespace qelora::frame {

int ServerConnection::Connect(const ServerUse& use) {
  if (std::exchange(use_, use)) port_.DisconnectVrtCh();
  const int result = use.virtual_channels != 0 ? port_.ConnectVrtCh(use.virtual_channels)
                     : use.dac_channel         ? port_.ConnectDac(*use.dac_channel)
                                               : port_.Connect();
  server_ = port_.PointAllInfo().ServerWnd;
  return result;
}

void ServerConnection::Disconnect() {
  const std::optional<ServerUse> use = std::exchange(use_, std::nullopt);
  if (!use) return;
  if (use->virtual_channels != 0) {
    port_.DisconnectVrtCh();
  } else if (use->dac_channel) {
    port_.DisconnectDac(*use->dac_channel);
  } else {
    port_.Disconnect();
  }
}

bool ServerConnection::HasOtherServer() const {
  return use_ && port_.PointAllInfo().ServerWnd != server_;
}

}  // namespace qelora::frame
