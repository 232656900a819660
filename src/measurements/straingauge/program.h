#pragma once

#include "frame/block_reader.h"
#include "frame/program_info.h"
#include "measurements/straingauge/settings.h"

/// What the shell and the reader are told. It stands apart from the settings because the engine includes those.
namespace qelora::straingauge {

inline constexpr frame::ProgramInfo kProgram{
    .name = "straingauge",
    .title = "Тензометр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "strain%d.cfg",
                 .identity = frame::Identity::kUtf16,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
};

/// The measured channel, and the reference only for a relative reading; in blocks as long as the smoothing time.
frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

}  // namespace qelora::straingauge
