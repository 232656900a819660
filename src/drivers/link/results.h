#pragma once

#include "drivers/common/driver.h"

/// What the operations of a slot return.
namespace qelora::drivers::link::result {

inline constexpr StatusWord kOk = 0;
inline constexpr StatusWord kOutOfRange = 3;  ///< A ring's size, or a mask of the ADC.
inline constexpr StatusWord kBadDacMask = 4;
inline constexpr StatusWord kTooFewBytes = 5;
inline constexpr StatusWord kNoSuchSlot = 256;
inline constexpr StatusWord kNothingToStart = 257;
inline constexpr StatusWord kBadRing = 258;
inline constexpr StatusWord kWorkerEnded = 0x700;  ///< Plus the link status that it left.
inline constexpr StatusWord kNotReady = 2048;

/// An operation with a number of its own adds that and the `Fault` to this.
inline constexpr StatusWord kTimedOut = 0x80200;
inline constexpr StatusWord kNoTurn = kTimedOut + 1;
inline constexpr StatusWord kNotIdle = kTimedOut + 2;
inline constexpr StatusWord kNoAnswer = kTimedOut + 3;

}  // namespace qelora::drivers::link::result
