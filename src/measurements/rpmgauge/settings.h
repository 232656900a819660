#pragma once

#include <QStringList>
#include <array>
#include <cstddef>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::rpmgauge {

enum class Units : std::int32_t { kPerMinute, kPerSecond };

struct GearPair {
  std::int32_t driving_teeth = 1;
  std::int32_t driven_teeth = 1;
};

inline constexpr int kGearPairs = 3;
inline constexpr std::array kMultipliers{1, 10, 100, 1000, 10'000, 100'000};
inline constexpr int kDefaultMultiplier = 10;

struct Settings {
  frame::Utf16Header header;
  GearPair gears[kGearPairs];
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  std::int32_t auto_threshold = 0;
  float upper_threshold = 0;
  float lower_threshold = 0;
  std::int32_t multiplier = kDefaultMultiplier;
  Units units = Units::kPerMinute;
  /// Whether the revolutions are published too.
  std::int32_t count_channel = 0;

  // The rest only tells the panel how the measurement stands.
  std::int32_t block_size = 0;
  double speed = 0;
  double ratio = 1;
  double revolutions = 0;
};
static_assert(sizeof(Settings) == 688);
static_assert(offsetof(Settings, channel) == 628 && offsetof(Settings, multiplier) == 648 &&
              offsetof(Settings, speed) == 664);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "rpmgauge",
    .title = "Тахометр",
    .settings = {.file_pattern = "rpg%02d.cfg", .copy_data_code = 3, .channels = kChannelFields},
    .server = {.virtual_channels = 1},
};

/// `working` are the settings in use: their thresholds, which may have been measured, are not limited.
void Validate(Settings& settings, const Settings& working, const frame::ChannelList& channels);

/// The journal's lines for what has changed.
QStringList DescribeChanges(const Settings& before, const Settings& after, const frame::ChannelList& channels);

}  // namespace qelora::rpmgauge
