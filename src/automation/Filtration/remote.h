#pragma once

#include <optional>

#include "activex/unit/unit_messages.h"
#include "automation/Filtration/settings.h"

/// The commands of a unit host. See docs/programs/Filtration.md.
namespace qelora::filtration {

inline constexpr int kSetFilterCount = 0;

/// What a command's code addresses.
struct RemoteTarget {
  enum Field {
    kChannel,
    kMode,
    kHighPassOn,
    kHighPassHz,
    kLowPassOn,
    kLowPassHz,
    kEnvelopeOn,
    kEnvelopeMs,
    kAskIdentity,
    kName,
    kWeightingOn,
    kWeightingKind,
  };

  /// Empty for a code that addresses no filter.
  static std::optional<RemoteTarget> Of(int code);
  /// The result needs validating.
  void Write(const unit::UnitCommand& command, Settings& settings) const;

  int filter;
  Field field;
};

}  // namespace qelora::filtration
