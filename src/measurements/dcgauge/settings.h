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
  /// Need not exist: the meter then shows nothing.
  std::int32_t channel = 0;
  /// Only stored; the channel is not looked up by it.
  std::int32_t channel_id = frame::kUnknownChannelId;
};
static_assert(sizeof(Settings) == 616);
static_assert(offsetof(Settings, averaging) == 604 && offsetof(Settings, channel_id) == 612);

inline constexpr frame::ProgramInfo kProgram{
    .name = "dcgauge",
    .title = "Вольтметр постоянного тока",
    .settings = {.file_pattern = "dcg%02d.cfg", .copy_data_code = 3},
};

/// Whether the channel comes in blocks of a second, and not of a tenth.
bool IsSlow(const frame::ChannelInfo& channel);

void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::dcgauge
