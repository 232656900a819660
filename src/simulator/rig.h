#pragma once

#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "qxadc/card_command.h"

/// What a rig file describes; docs/formats/rig.md has the details.
namespace qelora::simulator {

struct Sine {
  double hz = 0;
  double peak_v = 0;
  double degrees = 0;
};

struct Square {
  double hz = 0;
  double peak_v = 0;
  double degrees = 0;
};

/// White and Gaussian. Terms with one seed are one and the same noise.
struct Noise {
  double rms_v = 0;
  std::uint64_t seed = 0;
  double delay_s = 0;
};

struct Dc {
  double volts = 0;
};

/// The converter's count n mod 32768 at sample n.
struct Ramp {};

/// A DAC output of the same module.
struct Loop {
  int output = 0;
  double gain = 1;
  double delay_s = 0;
};

inline constexpr double kLongestDelayS = 2;

using Term = std::variant<Sine, Square, Noise, Dc, Ramp, Loop>;
/// The sum of its terms.
using Input = std::vector<Term>;

struct ConverterSpec {
  int channels = 0;
  double rate_hz = 100'000;
  int bits = 16;
  double range_v = 10;

  bool operator==(const ConverterSpec&) const = default;
};

/// How a module tells its time.
enum class ClockAccess { kCommand, kBlock, kNone };

/// What a module is. With any of it changed it is another module.
struct Hardware {
  int type = 0;
  int number = 0;
  int serial = 0;
  ConverterSpec adc;
  ConverterSpec dac;
  bool digital_mode = false;
  bool network = false;
  ClockAccess clock = ClockAccess::kCommand;
  std::optional<double> time_code_offset_s;  ///< By how much the time codes are ahead of the computer; empty for none.
  qxadc::SensorChannel sensor;

  bool operator==(const Hardware&) const = default;
};

/// What a module is connected to. It may change under a running stream.
struct Surroundings {
  std::vector<Input> inputs;
  std::uint32_t digital_input = 0;
  bool link_lost = false;
};

struct ModuleSpec {
  Hardware hardware;
  Surroundings surroundings;
};

using Rig = std::vector<ModuleSpec>;

}  // namespace qelora::simulator
