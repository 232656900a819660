#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "activex/glchart/graph_block.h"
#include "analysis/common/options.h"
#include "dsp/window.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::crossspec {

inline constexpr double kShortestAveragingSeconds = 0.1;
inline constexpr double kLongestAveragingSeconds = 1000;

inline constexpr int kLongestFastBlock = 65'536;
/// The longest block of the discrete transform that the user or a host can ask for.
inline constexpr int kLongestChosenBlock = 25'000;

/// Which floating windows are open: 1 or 0.
struct WindowFlags {
  std::int32_t real_graph = 0;
  std::int32_t imaginary_graph = 0;
  std::int32_t phase_graph = 0;
  std::int32_t coherence_graph = 0;
  std::int32_t response_graph = 0;
  std::int32_t nyquist = 0;
  /// Of the modulus, the real part, the imaginary part and the coherence.
  std::array<std::int32_t, 4> spectrograms = {};
  std::array<std::int32_t, 4> spectrograms_3d = {};
  std::int32_t nyquist_3d = 0;
};

/// The block of the settings file and the launcher panel.
struct Settings {
  frame::AnsiHeader header = {};
  std::int32_t block_length = 2000;
  /// Follows from the length and the transform. Nothing here uses it.
  std::int32_t padded_length = 4096;
  std::array<std::int32_t, 2> channels = {0, 0};
  std::array<std::int32_t, 2> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId};
  std::int32_t decade = 0;
  dsp::WindowKind window = dsp::WindowKind::kHann;
  analysis::Integration integration = analysis::Integration::kNone;
  analysis::Averaging averaging = analysis::Averaging::kLinear;
  analysis::Transform transform = analysis::Transform::kDiscrete;
  WindowFlags open = {};
  double reserved = 30;
  float averaging_s = 1;
  /// These three tell of the Nyquist diagrams, which do not read them back.
  std::int32_t nyquist_first_line = 0;
  std::int32_t nyquist_line_count = 1000;
  std::int32_t nyquist_square_scale = 0;
  glchart::GraphBlock chart = {};
};
static_assert(sizeof(Settings) == 54'464 && sizeof(WindowFlags) == 60);
static_assert(offsetof(Settings, block_length) == 304 && offsetof(Settings, channels) == 312);
static_assert(offsetof(Settings, decade) == 328 && offsetof(Settings, open) == 348);
static_assert(offsetof(Settings, reserved) == 408 && offsetof(Settings, averaging_s) == 416);
static_assert(offsetof(Settings, nyquist_first_line) == 420 && offsetof(Settings, chart) == 432);

/// A settings file reopens no window; a block from the panel does.
inline constexpr frame::ByteRange kClearedOnLoad[] = {{offsetof(Settings, open), sizeof(WindowFlags)}};

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), 2}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "crossspec",
    .title = "Взаимный узкополосный спектр",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "crossspec%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .copy_data_code = 3,
                 .cleared_on_load = kClearedOnLoad,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// The longest block that the rings of both channels are sure to deliver: half of the shorter one. That of a faster
/// second channel may span less time than the first one's.
int LongestDeliveredBlock(const Settings& settings, const frame::ChannelList& channels);

/// Makes every field valid, whatever it holds.
void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::crossspec
