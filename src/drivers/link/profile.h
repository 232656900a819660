#pragma once

#include "drivers/common/rings.h"
#include "drivers/common/settings_layout.h"
#include "drivers/common/stream_sizes.h"

namespace qelora::drivers::link {

/// A link's blocks are its frames.
struct LinkSizes : StreamSizes {
  std::int32_t ring_words_least;
};

/// What sets a family apart, as far as that is data.
struct Profile {
  const char* version;
  qxadc::ConnectionKind connection;
  SettingsLayout layout;
  LinkSizes adc;
  LinkSizes dac;
  GapRule gaps;
  int drained_frames;     ///< After a stop, the most that are dropped in waiting for the zero frame.
  int stop_timeouts = 2;  ///< For so many a stream may go on after its stop.
  int set_inputs;         ///< Whose gains a caller sets.
  std::uint16_t set_transfer_frames_most = 0xFFFF;  ///< Where a caller gets fewer than the block says.
  bool sets_frame_words = false;
  double adc_resolution_v;  ///< For a module that tells none, as is the DAC's.
  double dac_resolution_v;
};

}  // namespace qelora::drivers::link
