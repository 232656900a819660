#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/settings_block.h"

namespace qelora::straingauge {

enum class SensorKind : std::int32_t {
  kGauge,       ///< a bare strain gauge, known by its calibration table
  kTransducer,  ///< a load cell or the like, known by its rated output and range
};

struct Settings {
  frame::Utf16Header header;
  std::int32_t measured = 0;   ///< the bridge's output
  std::int32_t reference = 0;  ///< its excitation
  std::int32_t measured_id = frame::kUnknownChannelId;
  std::int32_t reference_id = frame::kUnknownChannelId;
  std::int32_t use_table = 0;
  SensorKind sensor_kind = SensorKind::kTransducer;
  float sensitivity_mv_per_v = 1;
  float range = 10;
  char16_t calibration_file[200] = {};  ///< a name in the configuration folder
  char16_t unit[200] = u"кг";
  std::int32_t relative = 0;
  std::int32_t alternating_current = 0;
  std::int32_t invert = 0;
  std::int32_t reserved = 0;
  float reset_target = 0;
  float smoothing_ms = 10;
};
static_assert(sizeof(Settings) == 1460);
static_assert(offsetof(Settings, use_table) == 620 && offsetof(Settings, calibration_file) == 636);
static_assert(offsetof(Settings, relative) == 1436 && offsetof(Settings, smoothing_ms) == 1456);

/// The time from one block to the next.
inline constexpr double kStepMs = 100;

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, measured), offsetof(Settings, measured_id)},
    {offsetof(Settings, reference), offsetof(Settings, reference_id)}};

void Validate(Settings& settings);

}  // namespace qelora::straingauge
