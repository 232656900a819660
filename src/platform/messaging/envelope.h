#pragma once

#include <cstdint>

namespace qelora::platform {

/// Each message travels on a connection of its own to the window's socket: this header, then its data. The result of a
/// sent message comes back on it as an int64. The socket's backlog is thus the window's queue, and a sender sees the
/// receiver's end at once.
struct Envelope {
  static constexpr std::uint32_t kPosted = 0x54534F50;  // "POST"
  static constexpr std::uint32_t kSent = 0x544E4553;    // "SENT"

  std::uint32_t kind;
  std::uint32_t id;
  std::int64_t wparam;
  std::int64_t lparam;
  std::int64_t data_bytes;
};
static_assert(sizeof(Envelope) == 32);

}  // namespace qelora::platform
