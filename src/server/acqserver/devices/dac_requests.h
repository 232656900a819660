#pragma once

#include <span>
#include <vector>

#include "server/acqserver/devices/module.h"
#include "server/acqserver/server_block.h"

namespace qelora::acqserver {

/// A DAC channel that clients have taken.
struct HeldOutput {
  int request = 0;  ///< Its record in `DacReq`.
  int module = -1;  ///< Among the DAC modules; -1 when that is gone.
  int output = 0;
  std::int32_t id = 0;
};

/// Gives every output of the modules its request record, the one it had if any, and returns the channels that are
/// taken, in the order of their records. The modules must stand.
std::vector<HeldOutput> AssignDacRequests(const SharedState& state, std::span<const Module> dac_modules);

/// Switches on the outputs that are held, and all others off.
void SwitchOutputs(std::span<const Module> dac_modules, std::span<const HeldOutput> held);

/// Tells the writers of a DAC module that it has gone, and that its buffer will be another if it returns.
void OrphanDacRequests(const SharedState& state, int dac_module);

}  // namespace qelora::acqserver
