#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "analysis/eventtrigger/settings.h"

namespace qelora::eventtrigger {

/// The codes of the unit host's commands. Those up to `kThreshold` are also the kinds under which the values are
/// reported, but for the components: they are reported as `kComponentsInUse`, and kind 0 is the event's state.
enum Code {
  kComponents = 0,
  kEventState = 0,
  kComponentsInUse = 1,
  kChannelX = 2,
  kChannelY = 3,
  kChannelZ = 4,
  kLowEdge = 6,
  kHighEdge = 7,
  kShortWindow = 8,
  kLongWindow = 9,
  kThreshold = 10,
  kPublish = 11,
  kSaveEvents = 12,
  kKeepLog = 14,
  kMonitoring = 15,
  kCompression = 16,
  kApply = 17,
};

/// Collects the host's commands until it asks to apply them.
class PendingSettings {
 public:
  /// For `kApply`, returns `present` with all changes that have come since the last one.
  std::optional<Settings> Take(const unit::UnitCommand& command, Settings present);

 private:
  /// The last of each code, in the order of their coming.
  std::vector<unit::UnitCommand> commands_;
};

/// Kinds and values.
std::vector<std::pair<Code, float>> ReportOf(const Settings& settings);

}  // namespace qelora::eventtrigger
