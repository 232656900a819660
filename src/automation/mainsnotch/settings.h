#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "automation/mainsnotch/notch.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::mainsnotch {

/// What the two lists of lengths offer.
inline constexpr std::array<std::size_t, 4> kFrequencySteps{10, 20, 50, 100};
inline constexpr std::array<double, 7> kAveragingSeconds{0.1, 0.2, 0.5, 1, 2, 5, 10};

struct Settings {
  Lengths lengths() const { return {kFrequencySteps[frequency_length], kAveragingSeconds[averaging_length]}; }

  frame::Utf16Header header;
  /// The samples read at each step; it follows from the channel's rate.
  std::int32_t block_size = 1000;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  /// Indexes in the two lists.
  std::int32_t frequency_length = 1;
  std::int32_t averaging_length = 1;
};
static_assert(sizeof(Settings) == 624);
static_assert(offsetof(Settings, block_size) == 604 && offsetof(Settings, frequency_length) == 616);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "mainsnotch",
    .title = "Адаптивный фильтр 50 Гц",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "mainsnotch%02d.cfg",
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .copy_data_code = 1,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
    .sizing = frame::Sizing::kOwn,
};

/// The indexes of the channels that are fast enough to hold the mains, without the program's own.
std::vector<int> CleanableChannels(const frame::ChannelList& channels);

void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::mainsnotch
