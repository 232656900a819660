#pragma once

// The wizard's dealings with the Bluetooth slots. Each may take seconds, so none is for the window's thread.

#include <stop_token>
#include <vector>

#include "devices/common/list_files.h"

namespace qelora::btsetup {

struct FoundModule {
  int slot;
  int number;  ///< Its serial number.

  bool operator==(const FoundModule&) const = default;
};

/// Fills the type's slots with the modules in reach.
void Inquire(int type);

/// Asks the module of each slot for its number.
std::vector<FoundModule> ListModules(int type, const devices::BtSettings& timeouts, const std::stop_token& stop);

/// Makes the module that was found in `slot` that of slot 0, and opens it for the whole suite.
[[nodiscard]] bool ConnectModule(int type, int slot, const devices::SlotTimeouts& timeouts);
void DisconnectModule(int type, const devices::SlotTimeouts& timeouts);

}  // namespace qelora::btsetup
