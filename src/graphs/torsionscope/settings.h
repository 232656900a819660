#pragma once

#include <cstddef>

#include "frame/program_info.h"
#include "measurements/encoder_common/parameters.h"

namespace qelora::torsionscope {

struct Settings {
  frame::Utf16Header header;
  encoder::Parameters parameters;
};
static_assert(sizeof(Settings) == 1068 && offsetof(Settings, parameters) == 604);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, parameters) + offsetof(encoder::Parameters, channels),
     offsetof(Settings, parameters) + offsetof(encoder::Parameters, channel_ids), encoder::kInputCount}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "torsionscope",
    .title = "Энкодер",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "tsc%02d.cfg",
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
};

}  // namespace qelora::torsionscope
