#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "analysis/histview/distribution.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::histview {

inline constexpr std::array<float, 3> kAveragingSeconds = {0.1f, 1, 10};
inline constexpr float kLongestIntervalSeconds = 500;
inline constexpr int kMostDegreesOfFreedom = 15;
/// The unit of the code scale.
inline constexpr char kBitUnit[] = "бит";

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  std::int32_t channel_id = 0;
  std::uint8_t by_voltage = 0;
  YMode y_mode = YMode::kCounts;
  /// For how long a sample stays in the histogram.
  float interval_s = 100;
  /// From one result to the next.
  float averaging_s = 1;
  /// The width of a column: in the channel's unit when `by_voltage`, else in bits.
  float step = 1;
  std::uint8_t normal_law = 0;
  std::uint8_t chi_square_law = 0;
  std::uint8_t harmonic_law = 0;
  std::int32_t degrees_of_freedom = 2;
  glchart::GraphBlock graph = {};

  Axis AxisOn(const frame::ChannelInfo& channel) const;
  Laws ShownLaws() const;
  SlidingCounts NewCounts(const frame::ChannelInfo& channel) const;
  /// For settings in use: a step that has become too wide for the range of the channel gives way to the widest one.
  void LimitStep(const frame::ChannelInfo& channel);
};
static_assert(sizeof(Settings) == 54'368);
static_assert(offsetof(Settings, channel_id) == 304 && offsetof(Settings, y_mode) == 312);
static_assert(offsetof(Settings, step) == 324 && offsetof(Settings, harmonic_law) == 330);
static_assert(offsetof(Settings, degrees_of_freedom) == 332 && offsetof(Settings, graph) == 336);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {frame::ChannelFields::kNotInBlock, offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "histview",
    .title = "Гистограмма",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "histview%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .panel_check = frame::IdentityCheck::kExact,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 2},
    .panel_switch = "-z",
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. The chart checks its own block.
void Validate(Settings& settings, const frame::ChannelInfo& channel);

}  // namespace qelora::histview
