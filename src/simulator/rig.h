#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "qxadc/card_command.h"
#include "simulator/terms.h"
#include "simulator/time_keys.h"
#include "simulator/wire/card_keys.h"
#include "simulator/wire/wire.h"

/// What a rig file describes; docs/formats/rig.md has the details.
namespace qelora::simulator {

struct ConverterSpec {
  int channels = 0;
  double rate_hz = 100'000;
  int bits = 16;
  double range_v = 10;

  bool operator==(const ConverterSpec&) const = default;
};

/// How a module tells its time.
enum class ClockAccess { kCommand, kBlock, kNone };

/// The clock that tells a module's time codes.
struct TimeCodeClock {
  double offset_s = 0;   ///< By which it is ahead of the computer when the converters start.
  double drift_ppm = 0;  ///< By which it gains on the computer.

  bool operator==(const TimeCodeClock&) const = default;
};

/// The number of a module that takes the lowest one that is free when it is plugged in.
inline constexpr int kAnyNumber = -1;

/// What a module is. With any of it changed it is another module.
struct Hardware {
  int type = 0;
  int number = 0;
  int serial = 0;
  ConverterSpec adc;
  ConverterSpec dac;
  double speed = 1;  ///< Of the converters, by the computer's clock.
  bool digital_mode = false;
  bool network = false;
  bool has_gps = false;
  bool has_ptp = false;
  ClockAccess clock = ClockAccess::kCommand;
  std::optional<TimeCodeClock> time_codes;  ///< Empty for none.
  qxadc::SensorChannel sensor;
  std::vector<qxadc::SensorChannel> channels;  ///< The sensors at the first inputs.
  QString trace_path;                          ///< Absolute; empty for no trace.
  std::optional<Wire> wire;
  std::optional<CardSpec> card;

  bool operator==(const Hardware&) const = default;
};

/// What a module is connected to. It may change under a running stream.
struct Surroundings {
  std::vector<Input> inputs;
  std::uint32_t digital_input = 0;
  bool link_lost = false;
  std::optional<GpsSpec> gps;
  std::optional<PtpSpec> ptp;
  WireFaults wire_faults;
};

struct ModuleSpec {
  Hardware hardware;
  Surroundings surroundings;
};

using Rig = std::vector<ModuleSpec>;

}  // namespace qelora::simulator
