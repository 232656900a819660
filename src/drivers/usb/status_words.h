#pragma once

#include "drivers/common/driver.h"

namespace qelora::drivers::usb {

/// The status words of the USB drivers.
namespace status {

inline constexpr StatusWord kOk = 0;
inline constexpr StatusWord kNoSuchOperation = qxadc::kNotSupported;
inline constexpr StatusWord kAsleep = qxadc::kNotReady;

inline constexpr StatusWord kNotStarted = 0x10000;  ///< It runs already, has no channel, or its ring is too short.
inline constexpr StatusWord kOutOfRange = 0x30000;  ///< A ring's size, an ADC mask or a channel's number.
inline constexpr StatusWord kBadDacMask = 0x40000;
inline constexpr StatusWord kRefused = 0x50000;  ///< By the module.
inline constexpr StatusWord kNotSubmitted = 0xF0000;

/// Added to the code of a stream that did not start, and to that of settings that were not sent.
inline constexpr StatusWord kFailed = 0x100000;
/// Added to the code of a start command that was not sent.
inline constexpr StatusWord kStartFailed = 0x200000;

inline constexpr StatusWord kChannelBusy = 0x410000;
inline constexpr StatusWord kChannelBusyForCaller = 0x420000;
/// A failure is this plus `kStep`, and a short transfer plus two of them.
inline constexpr StatusWord kSendTimedOut = 0x440000;
inline constexpr StatusWord kWriteTimedOut = 0x450000;
inline constexpr StatusWord kReadTimedOut = 0x480000;
inline constexpr StatusWord kStep = 0x10000;

}  // namespace status

/// Why a stream ended: bits 16 to 23 of the block's status word.
enum class Finish : StatusWord {
  kStopped = 0,
  kNotRunning = 1,
  kDoesNotFit = 8,
  kTransferFailed = 9,
  kWrongLength = 10,
  kBlocksLost = 11,
  kNotSubmitted = 14,
};

}  // namespace qelora::drivers::usb
