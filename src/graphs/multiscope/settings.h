#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "graphs/multiscope/trigger.h"

namespace qelora::multiscope {

inline constexpr int kMostWindows = 8;

/// The first of `grid`'s line types that the user can choose: straight lines. A spline and the band-limited signal
/// follow.
inline constexpr int kStraightLines = 3;
inline constexpr std::uint8_t kNoAfterglow = 255;
inline constexpr std::uint8_t kAfterglow = 150;

struct Settings {
  frame::AnsiHeader header;
  std::int32_t combined = 0;
  std::int32_t window_count = 1;
  [[gnu::packed, gnu::aligned(4)]] double interval_s = 1;  ///< The block's size is no multiple of eight.
  std::int32_t decade = 0;
  std::int32_t channels[kMostWindows] = {};
  std::int32_t channel_ids[kMostWindows] = {-1, -1, -1, -1, -1, -1, -1, -1};
  std::int32_t update_index = 1;
  std::int32_t offset_percent = 0;  ///< Of the sweep, before the trigger.
  std::int32_t trigger_on = 0;
  std::int32_t trigger_window = 0;
  std::int32_t level_percent = 0;  ///< Of half the visible range, from its middle.
  Slope slope = Slope::kRising;
  /// The visible time, in intervals.
  float x_start = 0;
  float x_width = 1;
  float y_bottom[kMostWindows] = {};
  float y_height[kMostWindows] = {};  ///< With 0 the next sweep sets the range.
  std::int32_t line_type = kStraightLines;
  std::uint8_t luminescence = kNoAfterglow;
  std::uint8_t joint_y = 0;
  std::uint8_t point_markers = 1;

  std::span<const int> ShownChannels() const { return std::span(channels).first(window_count); }
};
static_assert(sizeof(Settings) == 492 && offsetof(Settings, interval_s) == 312);
static_assert(offsetof(Settings, update_index) == 388 && offsetof(Settings, luminescence) == 488);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), kMostWindows}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "multiscope",
    .title = "Многоканальный осциллограф",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "multiscope%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .channels = kChannelFields},
    .sizing = frame::Sizing::kOwn,
};

/// Leaves the longest interval to the caller, since that depends on the kinds of the channels.
void Validate(Settings& settings, const frame::ChannelList& channels, int most_windows);

/// Each window that appears gets the channel after that of the window above it. The result needs validating.
void SetWindowCount(Settings& settings, int count);
void ChooseChannel(Settings& settings, int window, int channel);

}  // namespace qelora::multiscope
