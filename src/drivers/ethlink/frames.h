#pragma once

#include <cstddef>
#include <cstdint>

#include "qxadc/card_command.h"

/// What crosses the three connections of an Ethernet module; docs/formats/ethernet-protocol.md tells more.
namespace qelora::drivers::ethlink {

inline constexpr std::uint32_t kLongestGreeting = 2048;
inline constexpr std::size_t kMostAdcFrameWords = 504;
inline constexpr std::size_t kMostDacFrameWords = 512;

/// A request or an answer.
struct CommandFrame {
  qxadc::CardCommand command;
  std::uint8_t padding[512]{};
};
static_assert(sizeof(CommandFrame) == 1024);

struct AdcFrame {
  std::int16_t words[kMostAdcFrameWords];
  std::uint8_t reserved[8];
  std::uint64_t number;
};
static_assert(sizeof(AdcFrame) == 1024 && offsetof(AdcFrame, number) == 1016);

struct DacFrame {
  std::int16_t words[kMostDacFrameWords];
};
static_assert(sizeof(DacFrame) == 1024);

}  // namespace qelora::drivers::ethlink
