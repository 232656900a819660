#include "simulator/time_keys.h"

#include <cmath>
#include <limits>

#include "platform/files.h"
#include "simulator/json_node.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {
namespace {

constexpr double kLargestClockOffset = 1e9;
constexpr double kLargestWanderM = 1000;
constexpr int kMostSatellitesInView = 36;
constexpr qint64 kMostRecordingBytes = 1 << 20;

double ReadClockOffset(const JsonNode& node) {
  return node.Number(-kLargestClockOffset, kLargestClockOffset, 0);
}

bool IsTrueOrMissing(const JsonNode& node) {
  return !node.Exists() || node.Flag();
}

GpsWander ReadWander(const JsonNode& node) {
  if (!node.Exists()) return {};
  node.CheckKeys({"rms", "seed"});
  return {.rms_m = node["rms"].Number(0, kLargestWanderM),
          .seed = static_cast<std::uint32_t>(node["seed"].Integer(0, std::numeric_limits<int>::max(), 0))};
}

std::optional<std::string> ReadGpsRecording(const JsonNode& node, const RigFolder& folder) {
  if (!node.Exists()) return std::nullopt;
  const auto bytes = platform::ReadWholeFile(folder.ReadPath(node), kMostRecordingBytes);
  if (!bytes) node.Refuse("не удаётся прочитать файл");
  return bytes->toStdString();
}

}  // namespace

std::optional<GpsSpec> ReadGps(const JsonNode& node, const RigFolder& folder) {
  if (!node.Exists()) return std::nullopt;
  node.CheckKeys(
      {"latitude", "longitude", "altitude", "wander", "offset", "satellites", "glonass", "fix", "baud", "file"});
  const GpsSpec usual;
  return GpsSpec{.latitude_deg = node["latitude"].Number(-90, 90, usual.latitude_deg),
                 .longitude_deg = node["longitude"].Number(-180, 180, usual.longitude_deg),
                 .altitude_m = node["altitude"].Number(-10'000, 100'000, usual.altitude_m),
                 .wander = ReadWander(node["wander"]),
                 .offset_s = ReadClockOffset(node["offset"]),
                 .satellites = node["satellites"].Integer(0, kMostSatellitesInView, usual.satellites),
                 .glonass = node["glonass"].Integer(0, kMostSatellitesInView, usual.glonass),
                 .fix = IsTrueOrMissing(node["fix"]),
                 .baud = node["baud"].Integer(300, 921'600, usual.baud),
                 .recording = ReadGpsRecording(node["file"], folder)};
}

std::optional<PtpSpec> ReadPtp(const JsonNode& node) {
  if (!node.Exists()) return std::nullopt;
  node.CheckKeys({"role", "synchronised", "offset", "offset_ns"});
  using qxadc::PtpRole;
  constexpr PtpRole kRoles[] = {PtpRole::kSlave, PtpRole::kMaster, PtpRole::kNone};
  return PtpSpec{.role = kRoles[node["role"].Choice({"slave", "master", "none"})],
                 .synchronised = IsTrueOrMissing(node["synchronised"]),
                 .offset_s = ReadClockOffset(node["offset"]),
                 .offset_ns = std::llround(ReadClockOffset(node["offset_ns"]))};
}

}  // namespace qelora::simulator
