#pragma once

#include <cstdint>

namespace qelora::server {

/// The window message that carries a notice: its first parameter is the Notice, its second the value.
inline constexpr std::uint32_t WM_SERVER_NOTIFY = 0x04A1;

enum class Notice : std::int32_t {
  kModify = 1,     ///< The value is a ModifyReason.
  kFileMode = 2,   ///< 1 on entering, 0 on leaving.
  kStartFile = 3,  ///< Always 0.
  kSetTime = 4,    ///< Milliseconds.
};

enum ModifyReason : std::int32_t {
  kListRebuilt = 0,
  kDacChanged = 1,
  kChannelDescribed = 2,
  kRebuiltBySeek = 3,
  kSignalChanged = 4,  ///< The signal of a published channel has ended, see `kLongestValuelessS`, or is back.
};

/// A client without a window finds the kind above these bits of its slot's `pending_notice`, and the value in them.
/// A larger value, such as the time of a seek, spills into the kind, and the notice is lost.
inline constexpr int kPendingValueBits = 8;
inline constexpr std::int32_t kPendingValueMask = (1 << kPendingValueBits) - 1;

}  // namespace qelora::server
