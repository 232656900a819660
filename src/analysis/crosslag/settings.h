#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::crosslag {

inline constexpr double kShortestAveragingSeconds = 0.1;
inline constexpr double kLongestAveragingSeconds = 100;
inline constexpr double kShortestIntervalSeconds = 10;
inline constexpr double kLongestIntervalSeconds = 1000;
inline constexpr int kShortestBlock = 128;
inline constexpr int kLongestBlock = 524'288;
inline constexpr float kSlowestSound = 1;
/// In m/s and in metres.
inline constexpr float kFastestSound = 30'000;
inline constexpr float kLargestOffset = 30'000;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  std::array<std::int32_t, 2> channels = {};
  std::array<std::int32_t, 2> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId};
  std::int32_t decade = 0;
  std::int32_t reserved = 0;
  double averaging_s = 1;
  /// For how long the maximum and the mean are collected.
  double interval_s = 30;
  std::int32_t correlogram = 0;
  std::int32_t correlogram_3d = 0;
  std::int32_t maximum = 0;
  std::int32_t mean = 0;
  std::int32_t envelope = 0;
  char16_t comment[200] = {};
  std::int32_t band_filter = 0;
  float upper_edge_hz = 0;
  float lower_edge_hz = 0;
  std::int32_t distance = 0;
  float sound_speed = 330;
  float zero_offset_m = 0;
  std::int32_t length = 8192;
  std::int32_t inversion = 0;
  std::int32_t windows_show_envelope = 0;
  std::int32_t compensation = 0;
  std::int32_t line_filter = 0;
  glchart::GraphBlock graph = {};
};
static_assert(sizeof(Settings) == 54'840);
static_assert(offsetof(Settings, averaging_s) == 328 && offsetof(Settings, comment) == 364);
static_assert(offsetof(Settings, band_filter) == 764 && offsetof(Settings, length) == 788);
static_assert(offsetof(Settings, graph) == 808);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), 2}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "crosslag",
    .title = "Корреляционная функция",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "crosslag%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. N comes down to a power of two.
void Validate(Settings& settings);

}  // namespace qelora::crosslag
