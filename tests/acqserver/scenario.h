#pragma once

#include <gmock/gmock.h>

#include <QSignalSpy>
#include <span>

#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::test {

using server::ChannelKind;

/// The process of the one running server.
qint64 ServerProcess();

/// Whether each sample of a simulated ramp is one count of `step` above the one before.
testing::AssertionResult IsRamp(std::span<const float> samples, float step);

/// Runs the event loop until the channel is of that kind.
[[nodiscard]] bool WaitForKind(const Client& client, int channel, ChannelKind kind);

}  // namespace qelora::test
