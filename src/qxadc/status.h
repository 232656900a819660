#pragma once

namespace qelora::qxadc {

/// What a call returns. Callers hand these on as plain numbers, so this is no `enum class`.
enum Status : int {
  kOk = 0,
  kBadArgument = 3,       ///< No such channel, output or list entry, or a value out of range.
  kNotSupported = 7,      ///< The module has no such part.
  kNothingToStart = 257,  ///< No channel of that side is enabled.
  kNoMapping = 769,       ///< A ring could not be mapped.
  kNoReply = 1280,        ///< `QxReceiveCommand` without a command before it.
  kStillDue = 1281,       ///< From a module to its host only: the reply has not come yet.
  kNotReady = 2048,       ///< The module is absent or was unplugged, or the host process is gone.
  kTimeOut = 0x80203,     ///< The host process did not answer.
  kBusy = 0x800000,       ///< Another process has exclusive access.
};

/// What `QxnetGetReady` and `QxbthGetReady` return.
enum LinkState : int {
  kLinkReady = 0,
  kLinkNotOpen = 1,
  kLinkConnecting = 2,
  kLinkInitialising = 3,
  kLinkCommandLost = 4,
  kLinkAdcLost = 5,
  kLinkDacLost = 6,
  kLinkReconnecting = 7,    ///< Bluetooth: the link is back, but not yet the settings and the stream.
  kLinkWrongIdentity = 14,  ///< From this to 255: the type code of another module that answers at the address.
  kLinkNoSuchSlot = 256,    ///< This and above: the type has no network modules with this number or a higher one.
};

}  // namespace qelora::qxadc
