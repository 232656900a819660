#pragma once

#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "analysis/bands/band_table.h"
#include "analysis/common/curve_holder.h"
#include "analysis/common/options.h"
#include "analysis/octavespec/weighting.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::octavespec {

inline constexpr double kShortestAveragingSeconds = 0.1;
inline constexpr double kLongestAveragingSeconds = 100;

/// What the levels of the bands are.
enum class Representation : std::int32_t { kRms, kPeak };

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  analysis::Integration integration = analysis::Integration::kNone;
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  analysis::YScale y_scale = analysis::YScale::kDecibel;
  Weighting weighting = Weighting::kLinear;
  std::int32_t integral_levels = 0;
  analysis::BandFraction fraction = analysis::BandFraction::kThird;
  Representation representation = Representation::kRms;

  std::int32_t spectrogram = 0;
  std::int32_t colour_view = 1;
  float spectrogram_interval_s = 100;
  float spectrogram_3d_interval_s = 100;
  std::int32_t frequency_section = 0;
  std::int32_t time_section = 0;
  std::int32_t spectrogram_3d = 0;
  std::int32_t pass_through = 0;
  std::int32_t pass_through_length = 0;

  std::int32_t maximum_curve = 0;
  std::int32_t minimum_curve = 0;
  std::int32_t norm_curve = 0;
  std::int32_t average_curve = 0;
  /// For how long the maximum, minimum and average curves are collected.
  double interval_s = 30;
  double averaging_s = 1;

  char16_t comment[200] = {};
  char16_t norm_path[400] = {};
  glchart::GraphBlock graph = {};
  std::int64_t reserved = 0;

  void ChooseChannel(int index) {
    channel = index;
    channel_id = frame::kUnknownChannelId;
  }
  bool InDecibels() const { return y_scale == analysis::YScale::kDecibel; }
  analysis::HoldPlan Holding() const {
    return {maximum_curve != 0, minimum_curve != 0, average_curve != 0, interval_s};
  }
};
static_assert(sizeof(Settings) == 55'648);
static_assert(offsetof(Settings, channel) == 304 && offsetof(Settings, weighting) == 324);
static_assert(offsetof(Settings, fraction) == 332 && offsetof(Settings, spectrogram) == 340);
static_assert(offsetof(Settings, frequency_section) == 356 && offsetof(Settings, pass_through_length) == 372);
static_assert(offsetof(Settings, norm_curve) == 384 && offsetof(Settings, interval_s) == 392);
static_assert(offsetof(Settings, comment) == 408 && offsetof(Settings, graph) == 1608);

/// The switches of the child windows, which a stored block does not open.
inline constexpr frame::ByteRange kWindowSwitches[] = {
    {offsetof(Settings, spectrogram), sizeof(std::int32_t)},
    {offsetof(Settings, frequency_section), 4 * sizeof(std::int32_t)},
};

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "octavespec",
    .title = "Долеоктавный спектр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "octavespec%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .cleared_on_load = kWindowSwitches,
                 .channels = kChannelFields},
    .sizing = frame::Sizing::kOwn,
    .complains_without_panel = false,
};

/// Makes every field valid. The chart checks its own block, and the spectrograms their intervals.
void Validate(Settings& settings);

}  // namespace qelora::octavespec
