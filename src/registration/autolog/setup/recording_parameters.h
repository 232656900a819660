#pragma once

// config.par: what a recorder does on its own. See docs/formats/recorder-files.md.

#include <QByteArray>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace qelora::autolog {

enum class StartKind : std::uint16_t { kDigital, kAnalog, kTimer };

/// The bits of `data_options`.
enum DataOption : std::uint16_t {
  kWaitsForUsb = 1 << 0,
  kWaitsForEthernet = 1 << 1,
  kSplitsByDay = 1 << 8,
  kReplacesOldFiles = 1 << 9,
  kRecordsContinuously = 1 << 10,
  kSplitsByHour = 1 << 11,
};

#pragma pack(push, 2)
struct RecordingParameters {
  std::uint16_t size = 80;
  std::uint16_t short_duration_s = 10;
  std::int16_t level_twentieths = 1;
  std::uint16_t one_6 = 1;
  std::uint16_t unused_8 = 0;
  std::uint32_t one_10 = 1;
  std::uint16_t starts_by_event = 0;
  StartKind start_kind = StartKind::kDigital;
  std::uint16_t start_source = 0;
  std::uint16_t start_edge = 0;
  std::uint16_t watches_level = 0;
  std::int16_t watch_output_bit = 0;
  std::uint16_t watch_channel = 0;
  std::uint16_t watches_below = 0;
  std::int16_t watch_threshold = 0;  ///< 32767 is the channel's full scale.
  std::uint16_t watch_active_level = 0;
  std::int32_t start_threshold = 1;  ///< In counts.
  std::uint32_t duration_s = 10;
  std::uint16_t generates = 0;
  float zero_44 = 0;
  float generator_hz = 0;
  float generator_rms_mv = 0;
  float generator_offset_mv = 0;
  float zero_60 = 0;
  std::int64_t start_s = 0;  ///< Since 1970, UTC.
  std::int16_t tunes_by_gps = -1;
  std::uint16_t data_options = 0;
  std::uint16_t repeats = 0;
  std::uint16_t unused_78 = 0;
};
#pragma pack(pop)
static_assert(sizeof(RecordingParameters) == 80);
static_assert(offsetof(RecordingParameters, start_threshold) == 34);
static_assert(offsetof(RecordingParameters, generator_hz) == 48);
static_assert(offsetof(RecordingParameters, start_s) == 64);
static_assert(offsetof(RecordingParameters, data_options) == 74);

/// What a missing or short file lacks keeps its default.
RecordingParameters ParseRecordingParameters(int type, const std::optional<QByteArray>& file);

}  // namespace qelora::autolog
