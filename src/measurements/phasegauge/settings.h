#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "measurements/common/averaging.h"

namespace qelora::phasegauge {

using measurements::Averaging;

struct Settings {
  frame::Utf16Header header;
  std::int32_t reference = 0;
  std::int32_t measured = 0;
  Averaging averaging = Averaging::kSlow;
  std::int32_t reference_id = frame::kUnknownChannelId;
  std::int32_t measured_id = frame::kUnknownChannelId;
};
static_assert(sizeof(Settings) == 624);
static_assert(offsetof(Settings, reference) == 604 && offsetof(Settings, averaging) == 612);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, reference), offsetof(Settings, reference_id)},
    {offsetof(Settings, measured), offsetof(Settings, measured_id)},
};

inline constexpr frame::ProgramInfo kProgram{
    .name = "phasegauge",
    .title = "Фазометр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "phg%02d.cfg",
                 .identity = frame::Identity::kUtf16,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
};

void Validate(Settings& settings);

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

}  // namespace qelora::phasegauge
