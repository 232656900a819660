#pragma once

#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "analysis/common/block_length.h"
#include "analysis/narrowspec/spectrum.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::narrowspec {

inline constexpr double kShortestAveragingSeconds = 0.01;
inline constexpr double kLongestAveragingSeconds = 100;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  std::int32_t decade = 0;
  analysis::Integration integration = analysis::Integration::kNone;
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  analysis::YScale y_scale = analysis::YScale::kDecibel;
  analysis::Transform transform = analysis::Transform::kDiscrete;
  Representation representation = Representation::kRms;

  std::int32_t spectrogram = 0;
  std::int32_t colour_view = 1;
  std::int32_t frequency_section = 0;
  std::int32_t time_section = 0;
  std::int32_t spectrogram_3d = 0;
  std::int32_t cepstrum = 0;
  std::int32_t pass_through = 0;

  std::int32_t maximum_curve = 0;
  std::int32_t norm_curve = 0;
  std::int32_t average_curve = 0;
  std::int32_t median_filter = 0;

  dsp::WindowKind window = dsp::WindowKind::kHann;
  float averaging_s = 1;
  /// For how long the maximum and the average curve are collected.
  double interval_s = 100;
  /// Samples in a block; the spectrum has half as many lines.
  std::int32_t length = 2000;
  /// A power of two that follows from `length`. It is kept up for those who read the block; the engine needs none.
  std::int32_t padded_length = 4096;

  char16_t comment[200] = {};
  char16_t norm_path[400] = {};
  std::int32_t pass_through_length = 52'428;
  std::int32_t reserved = 0;
  glchart::GraphBlock graph = {};

  void ChooseChannel(int index) {
    channel = index;
    channel_id = frame::kUnknownChannelId;
  }
  analysis::LengthRules LengthRules() const { return {transform, analysis::LongestBlock(decade)}; }
};
static_assert(sizeof(Settings) == 55'648);
static_assert(offsetof(Settings, channel) == 304 && offsetof(Settings, representation) == 332);
static_assert(offsetof(Settings, spectrogram) == 336 && offsetof(Settings, pass_through) == 360);
static_assert(offsetof(Settings, maximum_curve) == 364 && offsetof(Settings, window) == 380);
static_assert(offsetof(Settings, interval_s) == 392 && offsetof(Settings, length) == 400);
static_assert(offsetof(Settings, comment) == 408 && offsetof(Settings, norm_path) == 808);
static_assert(offsetof(Settings, pass_through_length) == 1608 && offsetof(Settings, graph) == 1616);

/// No child window opens by itself at the start.
inline constexpr frame::ByteRange kWindowSwitches[] = {
    {offsetof(Settings, spectrogram), sizeof(Settings::spectrogram)},
    {offsetof(Settings, frequency_section), offsetof(Settings, maximum_curve) - offsetof(Settings, frequency_section)},
};

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "narrowspec",
    .title = "Узкополосный спектр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "narrowspec%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .copy_data_code = 3,
                 .cleared_on_load = kWindowSwitches,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. The chart checks its own block.
void Validate(Settings& settings);

/// Takes back a change of the block length or the window, and of the transform if the old length does not suit the new
/// one. Both blocks are valid. False when there is nothing to take back.
bool RestoreBand(Settings& settings, const Settings& previous);

}  // namespace qelora::narrowspec
