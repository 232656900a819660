#pragma once

#include <span>

#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// Moves the records in use to the front of `VirtChan`, in the order of the list, and returns them: first the MODBUS
/// master's channels, then the programs' by path and instance, last those from the network. Needs the ListLock.
std::span<VirtChanS> OrderVirtualChannels(const SharedState& state);

/// The list entry of the record at `position` among the published channels.
Channel PublishedChannel(const VirtChanS& record, int position);

}  // namespace qelora::acqserver
