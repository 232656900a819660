#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "analysis/common/options.h"
#include "analysis/syncaverage/accumulator.h"
#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::syncaverage {

inline constexpr double kShortestAveragingSeconds = 0.1;
inline constexpr double kLongestAveragingSeconds = 10;
inline constexpr int kMostOrders = 255;
inline constexpr int kMostCurves = 10;
inline constexpr int kFewestSectionPoints = 5;
inline constexpr int kMostSectionPoints = 100'000;
inline constexpr int kMostGearTeeth = 99;
inline constexpr double kSmallestRatio = 0.001;
inline constexpr double kLargestRatio = 1000;

/// The places in `Settings::channels`.
enum Input { kSignal, kReference };

/// The teeth of three driving wheels, then those of the three that they drive.
using GearTeeth = std::array<std::int32_t, 6>;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  std::array<std::int32_t, 2> channels = {};
  std::array<std::int32_t, 2> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId};
  std::int32_t rising_edge = 1;
  analysis::Integration integration = analysis::Integration::kNone;
  std::int32_t decibels = 1;
  std::int32_t reserved = 0;
  double averaging_s = 1;
  std::int32_t spectrum = 0;
  std::int32_t spectrogram = 0;
  std::int32_t spectrogram_3d = 0;
  std::int32_t orders = 32;
  std::int32_t polar = 0;
  std::int32_t wheel = 0;
  std::int32_t wheel_teeth = 5;
  std::int32_t sections = 0;
  std::int32_t curves = 4;
  float section_points = 360;
  /// 0 for no curve.
  std::array<std::int32_t, kMostCurves> curve_orders = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  std::array<std::uint32_t, kMostCurves> curve_colors = {0x2716AC, 0x271684, 0x27165C, 0x271634, 0x27160C,
                                                         0x273EAC, 0x2766AC, 0x278EAC, 0x27B6AC, 0x27DEAC};
  std::int32_t subharmonic = 0;  ///< Only carried along.
  std::int32_t speed_graph = 0;
  char16_t comment[200] = {};
  char16_t result_name[200] = u"syncaverage_000.dtu";
  std::int32_t decade = 0;
  std::int32_t ratio_is_typed = 0;
  double typed_ratio = 0;
  GearTeeth gear_teeth = {1, 1, 1, 1, 1, 1};
  // What the main graph shows. An X span of 0 is the whole period, and a Y span of 0 one that the next period sets.
  float x_start = 0;
  float x_span = 0;
  float y_start = -50;
  float y_span = 100;
};
static_assert(sizeof(Settings) == 1328);
static_assert(offsetof(Settings, rising_edge) == 320 && offsetof(Settings, averaging_s) == 336);
static_assert(offsetof(Settings, orders) == 356 && offsetof(Settings, section_points) == 380);
static_assert(offsetof(Settings, subharmonic) == 464 && offsetof(Settings, result_name) == 872);
static_assert(offsetof(Settings, typed_ratio) == 1280 && offsetof(Settings, x_start) == 1312);

inline constexpr frame::ByteRange kWindowSwitches[] = {
    {offsetof(Settings, spectrum), 3 * sizeof(std::int32_t)},
    {offsetof(Settings, polar), sizeof(std::int32_t)},
    {offsetof(Settings, sections), sizeof(std::int32_t)},
};

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), 2}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "syncaverage",
    .title = "Синхронное накопление",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "order%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .cleared_on_load = kWindowSwitches,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds.
void Validate(Settings& settings);

GearRatio RatioOf(const GearTeeth& teeth);
/// It asks for one order more than the settings name: the 3-D spectrogram and the host get that one too.
AccumulationPlan AccumulationFor(const Settings& settings);
/// Ten times a second the last ten seconds, or what the rings hold of them.
frame::ReadPlan ReadingFor(const Settings& settings, float signal_rate_hz, float reference_rate_hz);

}  // namespace qelora::syncaverage
