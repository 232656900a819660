#pragma once

#include <cstddef>
#include <cstdint>

#include "automation/chanmath/arithmetic.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::chanmath {

struct Settings {
  Formula formula() const { return {operation, static_cast<float>(multiplier), static_cast<float>(offset)}; }

  frame::Utf16Header header;
  std::int32_t channel_a = 0;
  std::int32_t channel_b = 0;
  /// The identity of channel 0 at the first start; never read.
  std::int32_t first_channel_ids[2] = {};
  Operation operation = Operation::kAdd;
  double offset = 0;
  double multiplier = 1;
};
static_assert(sizeof(Settings) == 640);
static_assert(offsetof(Settings, channel_a) == 604 && offsetof(Settings, operation) == 620);
static_assert(offsetof(Settings, offset) == 624 && offsetof(Settings, multiplier) == 632);

inline constexpr frame::ChannelFields kChannelFields[] = {{offsetof(Settings, channel_a)},
                                                          {offsetof(Settings, channel_b)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "chanmath",
    .title = "Арифметические операции с сигналами",
    .identity = "ChanMath",
    .settings = {.file_pattern = "chmath%02d.cfg", .copy_data_code = 0, .channels = kChannelFields},
    .server = {.virtual_channels = 1},
};

void Validate(Settings& settings);

}  // namespace qelora::chanmath
