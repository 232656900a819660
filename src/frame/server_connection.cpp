#include "frame/server_connection.h"

#include <utility>

#include "server/dataport/dataport.h"

namespace qelora::frame {

int ServerConnection::Connect(const ServerUse& use) {
  if (std::exchange(use_, use)) port_.DisconnectVrtCh();
  if (use.virtual_channels != 0) return port_.ConnectVrtCh(use.virtual_channels);
  return use.dac_channel ? port_.ConnectDac(*use.dac_channel) : port_.Connect();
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

}  // namespace qelora::frame
