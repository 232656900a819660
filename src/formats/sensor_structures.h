#pragma once

// The structures whose chain makes up a smart sensor's registers: docs/formats/smart-sensors.md.

#include <array>
#include <cstddef>
#include <cstdint>

namespace qelora::formats {

/// The types that have a meaning of their own. A sensor has others too.
enum StructureType : int {
  kEventChannelStructure = 21,
  kChannelStructure = 208,
  kIdentityStructure = 396,
  kClockStructure = 852,
};

/// What a structure's status says while it is being written.
enum class StructureStatus : std::uint16_t { kWriting = 1, kCommit = 3 };

/// Opens every structure. One of size and type 0 separates sections.
struct StructureHeader {
  std::uint32_t size : 12 = 0;  ///< In bytes, with the header.
  std::uint32_t type : 10 = 0;
  std::uint32_t page_marker : 10 = 0;
  StructureStatus status = {};
  std::uint16_t crc = 0;
};
static_assert(sizeof(StructureHeader) == 8 && offsetof(StructureHeader, status) == 4);

struct ChannelStructure {
  StructureHeader header;
  float value = 0;  ///< Function 4 at this register gives the channel's samples.
  float rate_hz = 0;
  char unit[8] = {};
  char name[32] = {};
  float unused_first = 0;
  float max_level = 0;
  float reference = 0;
  float unused_second = 0;
  float min_level = 0;
};
static_assert(sizeof(ChannelStructure) == 76 && offsetof(ChannelStructure, name) == 24);
static_assert(offsetof(ChannelStructure, max_level) == 60 && offsetof(ChannelStructure, min_level) == 72);

struct SensorIdentity {
  std::uint32_t model;
  std::uint32_t serial_low;
  std::uint32_t serial_high;
  std::array<std::uint32_t, 3> others;

  std::uint64_t Serial() const { return std::uint64_t{serial_high} << 32 | serial_low; }
};

struct IdentityStructure {
  StructureHeader header;
  SensorIdentity identity = {};
  char text[32] = {};
  std::int32_t node = 0;
};
static_assert(offsetof(IdentityStructure, text) == 32 && offsetof(IdentityStructure, node) == 64);

struct ClockStructure {
  StructureHeader header;
  std::uint32_t time_s = 0;  ///< Since 1970.
  std::array<std::uint32_t, 4> others = {};
};
static_assert(sizeof(ClockStructure) == 28);

}  // namespace qelora::formats
