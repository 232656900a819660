#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "analysis/bands/band_table.h"
#include "analysis/common/options.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::crossoctave {

inline constexpr double kShortestAveragingSeconds = 0.1;
inline constexpr double kLongestAveragingSeconds = 100;

/// What the chart's read-out calls the level. The numbers are the same for both.
enum class LevelKind : std::int32_t { kRms, kPeak };

/// Which floating windows are open: 1 or 0.
struct WindowFlags {
  /// Of the real part, the imaginary part, the phase and the coherence.
  std::array<std::int32_t, 4> graphs = {};
  /// Of the modulus, the real part, the imaginary part and the coherence.
  std::array<std::int32_t, 4> spectrograms = {};
  std::array<std::int32_t, 4> spectrograms_3d = {};
};

/// The block of the settings file and the launcher panel.
struct Settings {
  frame::AnsiHeader header = {};
  std::array<std::int32_t, 2> channels = {0, 0};
  std::array<std::int32_t, 2> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId};
  analysis::Integration integration = analysis::Integration::kNone;
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  analysis::YScale y_scale = analysis::YScale::kDecibel;
  std::int32_t reserved = 0;
  analysis::BandFraction fraction = analysis::BandFraction::kThird;
  LevelKind level_kind = LevelKind::kRms;
  std::array<std::int32_t, 4> reserved_words = {};
  WindowFlags open = {};
  double reserved_interval_s = 30;
  double averaging_s = 1;
  /// For result files.
  char16_t comment[600] = {};
  glchart::GraphBlock chart = {};
};
static_assert(sizeof(Settings) == 55'656 && sizeof(WindowFlags) == 48);
static_assert(offsetof(Settings, channels) == 304 && offsetof(Settings, integration) == 320);
static_assert(offsetof(Settings, fraction) == 336 && offsetof(Settings, open) == 360);
static_assert(offsetof(Settings, averaging_s) == 416 && offsetof(Settings, comment) == 424);
static_assert(offsetof(Settings, chart) == 1624);

/// A settings file reopens no window; a block from the panel does.
inline constexpr frame::ByteRange kClearedOnLoad[] = {{offsetof(Settings, open), sizeof(WindowFlags)}};

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), 2}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "crossoctave",
    .title = "Взаимный долеоктавный спектр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "crossoctave%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .copy_data_code = 3,
                 .cleared_on_load = kClearedOnLoad,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds.
void Validate(Settings& settings);

}  // namespace qelora::crossoctave
