#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "qxadc/card_command.h"

/// What crosses the connection of a Bluetooth module; docs/formats/bluetooth-protocol.md tells more.
namespace qelora::drivers::btlink {

inline constexpr std::size_t kFrameWords = 252;
/// In the place of a sample frame's number, with two zero words at the start, this marks an answer.
inline constexpr std::uint32_t kAnswerMark = 0x00020001;
inline constexpr std::uint16_t kDacFrameMark = 0xFFFE;

/// Any frame from the module, seen as a sample frame.
struct BthFrame {
  std::int16_t words[kFrameWords];
  std::uint64_t number;

  bool LooksLikeAnswer() const {
    return words[0] == 0 && words[1] == 0 && static_cast<std::uint32_t>(number) == kAnswerMark;
  }
  bool LooksLikeSamples() const { return static_cast<std::uint32_t>(number) != 0; }
  bool operator==(const BthFrame&) const = default;
};
static_assert(sizeof(BthFrame) == sizeof(qxadc::CardCommand) && offsetof(BthFrame, number) == 504);

struct DacFrame {
  std::uint16_t mark = kDacFrameMark;
  std::uint16_t reserved_2 = 0;
  std::uint16_t sequence = 0;
  std::uint16_t reserved_6 = 0;
  std::int16_t words[kFrameWords]{};
};
static_assert(sizeof(DacFrame) == sizeof(qxadc::CardCommand));

inline bool IsDacFrame(const qxadc::CardCommand& frame) {
  return std::bit_cast<DacFrame>(frame).mark == kDacFrameMark;
}

}  // namespace qelora::drivers::btlink
