#pragma once

// The two mappings through which mbbridge shows its boards, sensors and events: docs/formats/sensor-maps.md.
// They have no lock. Each field has one writing side, and the state words order the exchanges.

#include <QByteArrayView>
#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "formats/sensor_structures.h"

namespace qelora::formats {

inline constexpr char kSensorMapName[] = "MyDataVinto";
inline constexpr char kEventMapName[] = "MyEventChannelsVinto";
/// The mutex that mbbridge holds while it serves them.
inline constexpr char kSensorBridgeMutex[] = "MBBRIDGE";

/// Boards and gateways together.
inline constexpr int kMostInterfaces = 27;
inline constexpr int kSensorAreaBytes = 17'384;
/// What a gateway calls itself in its row.
inline constexpr char kGatewayDescription[] = "vintoaw";

enum class MapState : std::int32_t {
  kWriteRequested = -1,
  kIdle = 0,
  kReadRequested = 1,
  kReadingValues = 2,
  kReadingDescriptions = 3,
};

#pragma pack(push, 4)

struct BoardRow {
  char description[64];       ///< In lower case.
  std::uint32_t serial;       ///< 0 in a free row; of a gateway, the low word of its identifier.
  std::uint32_t serial_high;  ///< Only a gateway has it.
  std::int32_t baud;          ///< Only an RS-485 board has it.
  std::int32_t parity;        ///< 1 for odd.
  std::int32_t enabled;       ///< The other program's: a gateway is connected only while it is not 0.
};

struct IdentityEntry {
  SensorIdentity identity;
  std::int32_t interface;
  std::int32_t node;  ///< 0 in a free entry.
};

/// A write of registers that the other program wants sent as it is.
struct WriteSlot {
  std::int32_t pending;  ///< Set to 1 last; mbbridge clears it.
  alignas(4) std::int16_t node;
  alignas(4) std::int16_t byte_offset;
  alignas(4) std::int16_t byte_count;
  std::uint32_t board_serial;
  char data[200];
};

struct SensorMap {
  using Area = std::array<char, kSensorAreaBytes>;

  std::int32_t unused;
  std::int32_t channel;  ///< mbbridge's published channel whose sensor is meant; negative for `interface` and `node`.
  MapState state;        ///< Use `State`.
  std::int32_t channel_id;
  std::int32_t done;  ///< 1 when the areas hold what was asked for.
  std::int32_t interface;
  std::int32_t node;  ///< -1 for the board itself.
  std::int32_t value_bytes;
  std::int32_t description_bytes;
  Area values;
  Area descriptions;
  std::int32_t board_count;
  std::array<BoardRow, kMostInterfaces> boards;
  std::array<IdentityEntry, 1000> identities;
  double request_time_s;  ///< This and the next three tell of the last request of a read.
  std::int32_t request_start;
  std::int32_t request_count;
  std::int32_t request_function;
  std::int32_t unused_tree_count;
  std::int32_t retries;
  std::int32_t unused_tree_item;
  std::array<std::array<WriteSlot, 20>, kMostInterfaces> write_slots;

  /// Whoever changes the state does so after all else that goes with it.
  std::atomic_ref<MapState> State() { return std::atomic_ref(state); }
  QByteArrayView Values() const { return {values.data(), std::clamp(value_bytes, 0, kSensorAreaBytes)}; }
  QByteArrayView Descriptions() const {
    return {descriptions.data(), std::clamp(description_bytes, 0, kSensorAreaBytes)};
  }
};

/// The newest frames of one sensor's event stream.
struct EventChannel {
  static constexpr int kSlots = 20'000;

  std::int32_t interface;
  std::int32_t node;  ///< Of the stream, which is one above the sensor's; 0 in a free entry.
  std::int32_t channel_count;
  std::int32_t write_index;
  std::int64_t counter;  ///< The number of the next frame, from 1.
  char frames[kSlots][100];
  std::int64_t sequence[kSlots];  ///< A frame's number stands one slot after the frame.
  std::int32_t first_values[kSlots];
  double fractions_s[kSlots];  ///< A frame's second value, which counts microseconds.
  std::int32_t flag;
};

struct EventMap {
  std::array<EventChannel, 20> entries;
};

#pragma pack(pop)

/// Two words of time, a word for each channel, and the table CRC of those.
constexpr int EventFrameBytes(int channel_count) {
  return 4 * channel_count + 10;
}

static_assert(sizeof(BoardRow) == 84 && offsetof(BoardRow, enabled) == 80 && sizeof(IdentityEntry) == 32);
static_assert(sizeof(WriteSlot) == 220 && offsetof(WriteSlot, byte_offset) == 8 &&
              offsetof(WriteSlot, byte_count) == 12 && offsetof(WriteSlot, board_serial) == 16);
static_assert(sizeof(SensorMap) == 187'908 && offsetof(SensorMap, values) == 36);
static_assert(offsetof(SensorMap, descriptions) == 17'420 && offsetof(SensorMap, boards) == 34'808);
static_assert(offsetof(SensorMap, identities) == 37'076 && offsetof(SensorMap, request_time_s) == 69'076);
static_assert(offsetof(SensorMap, retries) == 69'100 && offsetof(SensorMap, write_slots) == 69'108);
static_assert(sizeof(EventMap) == 48'000'560 && offsetof(EventChannel, sequence) == 2'000'024);
static_assert(offsetof(EventChannel, first_values) == 2'160'024 && offsetof(EventChannel, fractions_s) == 2'240'024);

}  // namespace qelora::formats
