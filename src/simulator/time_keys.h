#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "qxadc/device_info.h"

/// The keys `gps` and `ptp` of a rig file.
namespace qelora::simulator {

class JsonNode;
class RigFolder;

/// How a receiver's fixes stray although it stands still.
struct GpsWander {
  double rms_m = 0;  ///< To the north, to the east and in height, each.
  std::uint32_t seed = 0;
};

struct GpsSpec {
  double latitude_deg = 55;
  double longitude_deg = 37;
  double altitude_m = 200;
  GpsWander wander = {};
  double offset_s = 0;  ///< By how much the receiver is ahead of the computer.
  int satellites = 8;
  int glonass = 0;
  bool fix = true;
  int baud = 9600;
  std::optional<std::string> recording = {};  ///< Sent once, in place of the sentences.
};

struct PtpSpec {
  qxadc::PtpRole role = qxadc::PtpRole::kSlave;
  bool synchronised = true;
  double offset_s = 0;         ///< By how much the clock is ahead of the computer.
  std::int64_t offset_ns = 0;  ///< What the module reports as its distance from the master.
};

/// Each is empty when the key is missing. A recording is read at once.
std::optional<GpsSpec> ReadGps(const JsonNode& node, const RigFolder& folder);
std::optional<PtpSpec> ReadPtp(const JsonNode& node);

}  // namespace qelora::simulator
