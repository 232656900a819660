#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "measurements/common/averaging.h"

namespace qelora::freqgauge {

using measurements::Averaging;

struct Settings {
  frame::Utf16Header header;
  Averaging averaging = Averaging::kSlow;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
};
static_assert(sizeof(Settings) == 616);
static_assert(offsetof(Settings, averaging) == 604 && offsetof(Settings, channel_id) == 612);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "freqgauge",
    .title = "Частотомер",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "fqg%02d.cfg",
                 .identity = frame::Identity::kUtf16,
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 3,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
    .refused_block_restarts = true,
};

void Validate(Settings& settings);

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

}  // namespace qelora::freqgauge
