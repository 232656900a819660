#pragma once

#include <optional>

#include "devices/common/module_access.h"
#include "devices/common/net_device.h"
#include "devices/common/status.h"
#include "platform/clock.h"

namespace qelora::ethsetup {

using Moment = platform::Clock::SteadyTime;

inline constexpr char kNoLinkText[] = "Подключения нет";

/// What the wizard has learnt of one entry.
struct RowState {
  devices::RowStatus status{.text = kNoLinkText};
  bool checked_ok = false;
  /// Until then the row shows its check, and not its link.
  Moment check_shown_until{};
  std::optional<Moment> connecting_since;
  /// The module has told its type, and no link under that type has been seen yet.
  bool has_told_type = false;
};

/// `what`, and the whole seconds that are left.
QString CountdownText(const QString& what, platform::Clock::Duration left);
QString ConnectedText(const std::optional<devices::ModuleLabel>& label);

/// Lets the row follow the state of its link, and the entry the type that the module tells. True when the row has just
/// become connected, and wants its `ConnectedText`.
bool FollowLink(RowState& row, devices::NetDeviceEntry& entry, int link_state, Moment now);

}  // namespace qelora::ethsetup
