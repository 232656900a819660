#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "graphs/common/time_base.h"

namespace qelora::xyzscope {

/// X, Y and Z.
inline constexpr int kAxes = 3;

struct AxisRange {
  float bottom = -100;
  float span = 200;
};
/// Stored for an axis whose range the next sweep sets.
inline constexpr AxisRange kNoRange{.bottom = 0, .span = 0};

struct Settings {
  frame::AnsiHeader header;
  std::int32_t channels[kAxes] = {0, 1, 2};
  std::int32_t channel_ids[kAxes] = {frame::kUnknownChannelId, frame::kUnknownChannelId, frame::kUnknownChannelId};
  std::int32_t decade = 0;
  double interval_s = 1;
  std::int32_t view = 3;  ///< A row of `xychart::kPlanes`: XY.
  std::int32_t square_scale = 0;
  std::int32_t update_index = 1;
  AxisRange ranges[kAxes] = {kNoRange, kNoRange, kNoRange};
  std::int32_t reserved = 0;
};
static_assert(sizeof(Settings) == 384);
static_assert(offsetof(Settings, interval_s) == 336 && offsetof(Settings, ranges) == 356);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), kAxes}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "xyzscope",
    .title = "XYZ-Осциллограф",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "xyzscope%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .channels = kChannelFields},
    .sizing = frame::Sizing::kOwn,
};

graphs::TimeBase TimeBaseOf(const Settings& settings, const frame::ChannelList& channels);

void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::xyzscope
