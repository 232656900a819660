#pragma once

#include <chrono>
#include <optional>

#include "server/dataport/connection.h"
#include "server/shared/listed_module.h"

namespace qelora::dataport {

/// The clock and the scale of an output, as its echo channel has them.
struct DacEcho {
  double started_s;  ///< When frame 0 of the output buffer was played.
  double now_s;
  double millivolts_per_count;
  double full_scale_counts;
};

/// Where the server has placed a DAC channel.
struct DacOutput {
  int module_index;
  int type;
  int dsp;
  int serial;
  int number;  ///< Within the module.
  int list_index;
  std::optional<DacEcho> echo;  ///< Empty until the server has listed the output.

  server::ListedModule Module() const { return {type, dsp, serial}; }
};

/// Code::kOk, Code::kIndexNegative or DacCode::kNoSuchChannel.
int CheckDacIndex(const server::ServerInfoS& info, int dac_channel);

/// Sets `output`, which is empty while the channel has no module. False when the slot's lock could not be had.
[[nodiscard]] bool FindDacOutput(const Connection& connection, int dac_channel, std::optional<DacOutput>& output);

/// The output for getters, which take no lock.
std::optional<DacOutput> PeekDacOutput(const Connection& connection, int dac_channel);

/// Counts the connection among the channel's holders. False when the server did not answer in time.
bool TakeDacChannel(const Connection& connection, int dac_channel, std::chrono::milliseconds timeout);

/// Undoes one TakeDacChannel. What other clients hold is not this one's to give back.
void GiveBackDacChannel(const Connection& connection, int dac_channel, std::chrono::milliseconds timeout);

}  // namespace qelora::dataport
