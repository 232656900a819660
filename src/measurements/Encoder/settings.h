#pragma once

#include "frame/program_info.h"
#include "measurements/encoder_common/parameters.h"

namespace qelora::encoder {

struct Settings {
  frame::AnsiHeader header;
  Parameters parameters;
};
static_assert(sizeof(Settings) == 768 && offsetof(Settings, parameters) == 304);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, parameters) + offsetof(Parameters, channels),
     offsetof(Settings, parameters) + offsetof(Parameters, channel_ids), kInputCount}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "Encoder",
    .title = "Энкодер",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "enc%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
    .refused_block_restarts = true,
};

}  // namespace qelora::encoder
