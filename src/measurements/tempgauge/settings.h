#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::tempgauge {

struct Settings {
  frame::Utf16Header header;
  std::int32_t measured = 0;
  std::int32_t reference = 0;
  std::int32_t measured_id = frame::kUnknownChannelId;
  std::int32_t reference_id = frame::kUnknownChannelId;
  /// An index in `kSensors`.
  std::int32_t sensor = 0;
  float offset_deg = 0;
};
static_assert(sizeof(Settings) == 628);
static_assert(offsetof(Settings, measured) == 604 && offsetof(Settings, sensor) == 620);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, measured), offsetof(Settings, measured_id)},
    {offsetof(Settings, reference), offsetof(Settings, reference_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "tempgauge",
    .title = "Термометр ТС",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "temp%d.cfg",
                 .identity = frame::Identity::kUtf16,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
};

void Validate(Settings& settings);

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

}  // namespace qelora::tempgauge
