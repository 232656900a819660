#pragma once

#include <chrono>
#include <functional>

namespace qelora::test {

/// Long enough for a machine under heavy load; only a failing test waits so long.
inline constexpr std::chrono::milliseconds kPatience = std::chrono::seconds(60);

/// Runs the event loop until the condition holds. False when the time ran out first.
[[nodiscard]] bool WaitFor(const std::function<bool()>& condition, std::chrono::milliseconds timeout = kPatience);

/// Runs the event loop for a while: for showing that something does not happen, never for waiting until it does.
void RunEventsFor(std::chrono::milliseconds duration);

}  // namespace qelora::test
