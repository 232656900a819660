#pragma once

#include "simulator/json_node.h"
#include "simulator/rig.h"
#include "simulator/wire/model.h"

/// Reading the rig key `wire`. All faults are thrown as a `RigError`.
namespace qelora::simulator {

/// Empty when the module has no such key.
std::optional<Wire> ReadWire(const JsonNode& module, int type);
WireFaults ReadWireFaults(const JsonNode& module);

/// Refuses a number or a place on the bus that a module with `wire` cannot have.
void CheckLink(const JsonNode& module, const Hardware& hardware, const Rig& earlier);
/// Refuses what the family of a module that has been read cannot be.
void CheckAgainstModel(const JsonNode& module, const Hardware& hardware, const Model& model);

}  // namespace qelora::simulator
