#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "measurements/common/averaging.h"

namespace qelora::dcgauge {

using measurements::Averaging;

struct Settings {
  frame::Utf16Header header;
  Averaging averaging = Averaging::kFast;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
};
static_assert(sizeof(Settings) == 616);
static_assert(offsetof(Settings, averaging) == 604 && offsetof(Settings, channel_id) == 612);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "dcgauge",
    .title = "Вольтметр постоянного тока",
    .settings = {.file_pattern = "dcg%02d.cfg", .copy_data_code = 3, .channels = kChannelFields},
};

/// Whether the channel comes in blocks of a second, and not of a tenth.
bool IsSlow(const frame::ChannelInfo& channel);

void LimitAveraging(Settings& settings, const frame::ChannelInfo& channel);

}  // namespace qelora::dcgauge
