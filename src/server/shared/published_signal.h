#pragma once

#include <cstdint>

namespace qelora::server {

/// A published channel that has had no value for longer gives no signal, since what it is made of is away. The modules'
/// pauses are shorter, and most filters have settled by then.
inline constexpr double kLongestValuelessS = 2;

/// Beside those of `ModifyReason`: the signal of a published channel has ended so, or is back.
inline constexpr std::int32_t kSignalChanged = 4;

}  // namespace qelora::server
