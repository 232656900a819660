#pragma once

// reader.cfg and the launcher panel's block. See docs/programs/Reader.md.

#include <cstdint>

#include "frame/program_info.h"

namespace qelora::reader {

struct ReaderSettings {
  frame::AnsiHeader header;
  char folder[300] = {};  ///< Empty while none has been chosen.
  std::int32_t real_time = 0;
  std::int32_t continuous = 0;
  std::int32_t graph_channel = 0;  ///< Index in the record's list.
};
static_assert(sizeof(ReaderSettings) == 616);
static_assert(offsetof(ReaderSettings, folder) == 304 && offsetof(ReaderSettings, real_time) == 604);
static_assert(offsetof(ReaderSettings, continuous) == 608 && offsetof(ReaderSettings, graph_channel) == 612);

/// A folder that is no absolute path counts as none: the server would look for it elsewhere.
void Validate(ReaderSettings& settings);

inline constexpr frame::ProgramInfo kProgram{
    .name = "Reader",
    .title = "Воспроизведение сигналов",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "reader.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase},
    .sizing = frame::Sizing::kOwn,
    .complains_without_panel = false,
};

}  // namespace qelora::reader
