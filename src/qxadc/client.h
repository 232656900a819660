#pragma once

#include <functional>
#include <optional>

#include "qxadc/protocol.h"

/// The few operations of which the library's calls are made, and all that it keeps in the calling process.
namespace qelora::qxadc::client {

Status Open(Address address);
enum class Closing { kOneOpen, kAllOpens };
Status Close(Address address, Closing closing);
/// Whether this process holds an open from before the module in this state was plugged in.
bool HoldsOutdatedOpen(const ModuleState& state);

/// The module's state, also while its link is down. Empty when it is absent.
std::optional<ModuleState> Find(Address address);
/// The state of a module that can be used.
std::optional<ModuleState> State(Address address);

/// Has the host do something. For an absent module it is not even asked.
Reply Call(const Request& request, platform::FileDescriptor* descriptor = nullptr);

/// What the process has switched on goes off when it ends, also in order. An "off" may not reach the module in time.
void LeaveNothingOn();

/// Changes the block and hands it to `operation`; starts over when another caller wrote in between.
Status Edit(Address address, Operation operation, const std::function<Status(DeviceInfoBlock&)>& change);

/// Has the host do something with a link, and waits for the outcome without keeping other threads from the host.
LinkReply CallLink(Address slot, const LinkRequest& link, const DeviceInfoBlock& block = {});
/// What the table says of an Ethernet slot, or of a simulated module that stands for one.
LinkRecord EthernetLink(Address slot);
LinkState BluetoothLink(Address slot);

/// See `ModuleTable::GiveSignOfLife`.
Status GiveSignOfLife(Address address);

Status MapRing(Address address, Side side, std::int16_t** ring, int* size_words);
Status UnmapRing(const std::int16_t* ring);

/// Stores what `read` finds in the block.
template <typename Value, typename Read>
Status Get(Address address, Value* value, Read read) {
  const auto state = State(address);
  if (!state) return kNotReady;
  const std::optional<Value> found = read(state->block);
  if (!found) return kBadArgument;
  *value = *found;
  return kOk;
}

/// Stores a field of the block.
template <typename Value, typename Field>
Status GetField(Address address, Value* value, Field DeviceInfoBlock::*field) {
  return Get(address, value, [field](const DeviceInfoBlock& block) { return static_cast<Value>(block.*field); });
}

/// Stores a value that is known without the block, provided that the module is there.
template <typename Value>
Status GetConstant(Address address, Value* value, Value constant) {
  return Get(address, value, [constant](const DeviceInfoBlock&) { return constant; });
}

}  // namespace qelora::qxadc::client
