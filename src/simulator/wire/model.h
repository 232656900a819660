#pragma once

#include <optional>

#include "drivers/common/settings_layout.h"
#include "qxadc/rates.h"
#include "simulator/wire/wire.h"

namespace qelora::simulator {

/// A family's board and firmware. It is stated apart from the driver's profile, so that a slip in one shows.
struct Model {
  enum class Attenuator { kNone, kFactor, kRanges };
  enum class Calibration {
    kInReply,
    kWordInQuery,  ///< One word, which a state query also writes.
    kRecord,
    kTable,
  };

  qxadc::RateLaw rate_law;
  double dac_clock_hz = 0;
  double usual_dac_rate_hz = 0;
  int most_inputs = 0;
  int most_outputs = 0;
  int adc_bits = 16;
  int dac_bits = 16;
  /// Where the driver does not ask the module for them.
  std::optional<double> adc_range_v = {};
  std::optional<double> dac_range_v = {};
  int digital_lines = 8;
  bool has_output_enable = true;  ///< Else all lines drive.

  drivers::SwitchForm switches = drivers::SwitchForm::kFlagsAt184;
  int paired_up_to = 0;
  bool has_full_blocks = false;      ///< Whatever the settings say.
  std::size_t dac_buffer_words = 0;  ///< Where the settings do not say.
  std::uint64_t first_block_number = 1;
  bool frames_streams = false;  ///< At full speed.
  std::uint8_t first_adc_mode = 0;
  Attenuator attenuator = Attenuator::kNone;
  Calibration calibration = Calibration::kInReply;
  bool has_serial_port = false;

  // On the Ethernet.
  int adc_port_offset = 0;
  int dac_port_offset = 0;
  bool acknowledges_dac_frames = true;
  bool tells_switches_apart = false;  ///< Its reply has the last two as words, beside the flag word.
};

/// Empty for a type that has no family on that bus. The DAC's range may depend on the number of `outputs`.
std::optional<Model> ModelOf(int type, const Wire& wire, int outputs);

}  // namespace qelora::simulator
