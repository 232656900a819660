#pragma once

// What a stand-alone recorder keeps and hands out. See docs/formats/recorder-protocol.md.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <ctime>

#include "qxadc/card_command.h"

namespace qelora::qxadc {

/// The bit of a block's `device_code` that a stand-alone recorder sets.
inline constexpr std::uint16_t kHasRecorder = 0x8;

inline constexpr int kPayloadBytes = sizeof(CardCommand::payload);

template <typename Payload>
CardCommand Pack(CommandCode code, std::int32_t length, const Payload& payload) {
  static_assert(sizeof payload <= kPayloadBytes);
  CardCommand command{.code = code, .length = length};
  std::memcpy(command.payload, &payload, sizeof payload);
  return command;
}

template <typename Payload>
Payload Unpack(const CardCommand& command) {
  static_assert(sizeof(Payload) <= kPayloadBytes);
  Payload payload;
  std::memcpy(static_cast<void*>(&payload), command.payload, sizeof payload);
  return payload;
}

inline constexpr int kSensorGroups = 3;
inline constexpr int kSlotsInGroup = 5;

/// The texts are windows-1251.
struct SensorRecord {
  std::int32_t size = 188;
  char tag[16] = "SENSOR";
  std::int16_t preamplifier = 0;
  std::uint16_t markers[3] = {0x1234, 0x5678, 0x9ABC};
  char name[128] = {};
  char unit[16] = {};
  float sensitivity = 0.05f;
  float shift = 0;
  float reference = 2e-5f;
  float amplification = 1;
};
static_assert(sizeof(SensorRecord) == 188);
static_assert(offsetof(SensorRecord, name) == 28);
static_assert(offsetof(SensorRecord, sensitivity) == 172);

/// The payload of `kWriteSensorRecord`.
struct PlacedSensorRecord {
  SensorSelection place;
  SensorRecord record;
};
static_assert(offsetof(PlacedSensorRecord, record) == 4);

/// Each group has its chosen slot, and one group is chosen.
struct ActiveSensor {
  std::int16_t slots_by_group[kSensorGroups];
  std::int16_t group;

  /// A group that does not exist has the slot 0.
  SensorSelection Selection() const {
    return {group, group >= 0 && group < kSensorGroups ? slots_by_group[group] : std::int16_t{0}};
  }
  void Select(SensorSelection selection) {
    group = selection.channel;
    if (group >= 0 && group < kSensorGroups) slots_by_group[group] = selection.selector;
  }
};

/// All but the active sensor matters only to type 12, which has no config.par.
#pragma pack(push, 2)
struct ConfigBlock {
  ActiveSensor chosen;  ///< As the user has set it.
  std::uint8_t unused_8[14];
  std::uint16_t short_duration_s;
  std::int16_t start_threshold;  ///< 32767 is the input's full scale.
  std::uint8_t unused_26[6];
  std::uint16_t starts_by_event;
  std::uint8_t unused_34[4];
  std::uint16_t start_edge;
  std::uint8_t unused_40[2];
  std::uint16_t records_secondary;
  std::uint8_t unused_44[8];
  ActiveSensor reported;  ///< As the data server reads it.
  std::uint8_t unused_60[6];
  std::uint32_t duration_s;
  std::uint16_t delay_s;
};
#pragma pack(pop)
static_assert(sizeof(ConfigBlock) == 72);
static_assert(offsetof(ConfigBlock, short_duration_s) == 22);
static_assert(offsetof(ConfigBlock, records_secondary) == 42);
static_assert(offsetof(ConfigBlock, reported) == 52);
static_assert(offsetof(ConfigBlock, duration_s) == 66);

/// The status of the first reply to `kListCard`.
enum class CardStatus : std::uint16_t { kOk = 0, kAbsent = 1, kUnformatted = 2 };

/// That reply's payload is the card's size in sectors of 512 bytes, plus this.
inline constexpr std::uint32_t kReservedSectors = 128;

/// A date and time as FAT packs them.
struct FatTime {
  std::uint16_t time;
  std::uint16_t date;
};
FatTime ToFatTime(const std::tm& time);
std::tm FromFatTime(FatTime time);

struct CardDirectoryEntry {
  char name[16];
  std::uint32_t size;
  FatTime modified;
};
static_assert(sizeof(CardDirectoryEntry) == 24);

inline constexpr int kMostDirectoryBytes = 476 * kPayloadBytes;

}  // namespace qelora::qxadc
