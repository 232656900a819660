#pragma once

#include <functional>
#include <span>
#include <stop_token>

#include "devices/common/net_device.h"

namespace qelora::ethsetup {

/// How often the wizard pings an address before it gives up.
inline constexpr int kPingTries = 3;

/// Opens each module that answers under a free number, and closes them all at the end. `on_type` gets the index of an
/// entry and the type that its module turned out to have.
void Initialise(std::span<const devices::NetDeviceEntry> entries, const std::function<void(int, int)>& on_type,
                const std::stop_token& stop);

}  // namespace qelora::ethsetup
