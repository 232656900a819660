#pragma once

#include <cstdint>

#include "frame/program_info.h"

namespace qelora::psucontrol {

/// What the launcher panel keeps for the program. It says nothing of the supply.
struct Settings {
  frame::AnsiHeader header;
  std::int32_t unused[6] = {1};
};
static_assert(sizeof(Settings) == 328);

inline constexpr frame::ProgramInfo kProgram{
    .name = "psucontrol",
    .title = "Источник питания",
    .family = frame::Family::kOlder,
    .settings = {.identity = frame::Identity::kAnsi, .panel_check = frame::IdentityCheck::kExact, .copy_data_code = 3},
    .server = {.connect = false},
    .panel_switch = nullptr,
    .escape = frame::Escape::kCloses,
};

}  // namespace qelora::psucontrol
