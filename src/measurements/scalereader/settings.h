#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "frame/program_info.h"

namespace qelora::scalereader {

/// What the launcher panel gets and may send back. No field of it has an effect.
struct Settings {
  frame::AnsiHeader header;
  std::int32_t unused[3] = {};
  char16_t port_name[6] = {};
  std::int32_t panel_echo = -1;
};
static_assert(sizeof(Settings) == 332);
static_assert(offsetof(Settings, port_name) == 316 && offsetof(Settings, panel_echo) == 328);

inline constexpr frame::ProgramInfo kProgram{
    .name = "scalereader",
    .title = "Весы RS-232",
    .family = frame::Family::kOlder,
    .settings = {.identity = frame::Identity::kAnsi, .panel_check = frame::IdentityCheck::kExact, .copy_data_code = 3},
    .server = {.virtual_channels = 1},
    .panel_switch = nullptr,
    .escape = frame::Escape::kCloses,
    .closing_notice = frame::ClosingNotice::kNone,
};

/// The content of the program's file, which it only carries from one run to the next.
using Record = std::array<std::int32_t, 13>;

QString RecordFilePath();
/// The words of the file that are kept, and zeros for the others; all zeros when it is missing or short.
Record LoadRecordFile();
[[nodiscard]] bool SaveRecordFile(const Record& record);

}  // namespace qelora::scalereader
