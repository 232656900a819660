#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "drivers/common/rings.h"
#include "drivers/common/settings_layout.h"

namespace qelora::drivers::usb {

/// A size as it starts, and what a caller may make of it.
struct Size {
  std::uint32_t start = 0;
  std::uint32_t least = 0;
  std::uint32_t most = 0;

  static constexpr Size Fixed(std::uint32_t value) { return {value, value, value}; }
  constexpr std::uint32_t Hold(std::uint32_t wanted) const { return std::clamp(wanted, least, most); }
};

/// One direction's ring and transfers.
struct SideProfile {
  std::int32_t ring_words = 0;  ///< 0 for a side that the family lacks.
  Size transfer_blocks;
  Size block_words;
};

/// The groups of operations that not every family has.
enum Operations : unsigned {
  kCalibration = 1 << 0,  ///< Those that take a block.
  kRecord = 1 << 1,
  kService = 1 << 2,  ///< Control, ping, setup and bytes.
  kRawExchange = 1 << 3,
};

/// How a family's driver differs from the others, as far as that is data.
struct Profile {
  int type = 0;
  const char* version = "Driver USB version 4.0.11 Mar  7 2013";
  SettingsLayout layout = {};
  SideProfile adc = {};
  SideProfile dac = {};
  std::optional<Size> dac_buffer_words = {};
  GapRule gaps = {};
  unsigned operations = 0;
  /// The reply's presence words count, and that to a settings command is not read.
  bool is_plain = false;
  bool checks_masks = true;  ///< Else it drops the inputs that do not exist.
  bool evens_block_words = true;
  bool keeps_alive = true;
  bool spares_change_counter = false;  ///< For a caller whose own holds `kLeaveChangeCounter`.
  bool frames_streams = false;         ///< At full speed.
  bool begins_dac_silent = false;
  bool holds_back_dac = false;  ///< Where modules have long buffers of a fixed length. The ADC must stop it too.
  bool cycles_port = false;     ///< After a failed start-up.
};

inline constexpr std::uint16_t kLeaveChangeCounter = 0xFFFF;

}  // namespace qelora::drivers::usb
