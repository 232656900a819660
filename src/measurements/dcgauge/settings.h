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
  /// By which a stored block's channel is found again.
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

void LimitAveraging(Settings& settings, const frame::ChannelInfo& channel);

/// A new identity names the channel wherever it stands now, and stays while that is away; otherwise the index does.
void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels);

}  // namespace qelora::dcgauge
