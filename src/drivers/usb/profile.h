#pragma once

#include <optional>

#include "drivers/common/rings.h"
#include "drivers/common/settings_layout.h"
#include "drivers/common/stream_sizes.h"

namespace qelora::drivers::usb {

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
  StreamSizes adc = {};
  StreamSizes dac = {};
  std::optional<Size> dac_buffer_words = {};
  GapRule gaps = {};
  unsigned operations = 0;
  /// The reply's presence words count, and that to a settings command is not read.
  bool is_plain = false;
  bool checks_masks = true;  ///< Else it drops the inputs that do not exist.
  bool evens_block_words = true;
  bool keeps_alive = true;
  bool stops_adc_alone = false;        ///< Else the DAC stops with it.
  bool spares_change_counter = false;  ///< For a caller whose own holds `kLeaveChangeCounter`.
  bool frames_streams = false;         ///< At full speed.
  bool begins_dac_silent = false;
  bool holds_back_dac = false;  ///< Where modules have long buffers of a fixed length. The ADC must stop it too.
  bool cycles_port = false;     ///< After a failed start-up.
};

inline constexpr std::uint16_t kLeaveChangeCounter = 0xFFFF;

}  // namespace qelora::drivers::usb
