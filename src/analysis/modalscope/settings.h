#pragma once

#include <cstddef>
#include <cstdint>

#include "analysis/modalscope/pair.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::modalscope {

/// The journal has columns for the first 14 flags. The others are only kept.
inline constexpr int kJournalColumns = 14;
using JournalFlags = std::array<std::int32_t, 19>;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  Pair<std::int32_t> channels = {};
  Pair<std::int32_t> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId};
  /// What the charts' read-outs append to the unit: 0 to 4 for seconds to the power of -2 to 2.
  std::int32_t y_unit_mode = 2;
  std::int32_t spare_flag = 1;
  double spare_factor = 1;
  /// The length of a capture.
  double interval_s = 1;
  /// The third line of the result files.
  char16_t comment[200] = {};
  char16_t result_prefix[200] = u"modalscope_";
  std::int32_t decade = 0;

  /// The threshold is `levels`, or else `noise_factor` times the noise.
  std::int32_t absolute_threshold = 0;
  double noise_factor = 10;
  Pair<double> levels = {10, 10};
  /// Both are only kept.
  std::int32_t detect_mode = 0;
  std::int32_t detect_count = 10;

  std::int32_t normalise = 0;
  Pair<std::int32_t> invert = {};
  JournalFlags journal_flags = {};
  /// How much of the capture's end the spectra are taken from.
  double q_window_percent = 50;
  std::int32_t auto_start = 0;
  float auto_delay_s = 10;
  std::int32_t positive_only = 0;

  /// The charts' views; that of X in intervals. Levels without a height are nobody's choice.
  float x_width_ratio = 0;
  float x_start_ratio = 0;
  Pair<float> y_heights = {};
  Pair<float> y_bottoms = {};

  void ChooseChannel(Side side, int index) {
    channels[side] = index;
    channel_ids[side] = frame::kUnknownChannelId;
  }
};
static_assert(sizeof(Settings) == 1320);
static_assert(offsetof(Settings, channels) == 304 && offsetof(Settings, interval_s) == 336);
static_assert(offsetof(Settings, decade) == 1144 && offsetof(Settings, detect_mode) == 1176);
static_assert(offsetof(Settings, journal_flags) == 1196 && offsetof(Settings, q_window_percent) == 1272);
static_assert(offsetof(Settings, positive_only) == 1288 && offsetof(Settings, y_bottoms) == 1308);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), 2}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "modalscope",
    .title = "Модальный анализ",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "modalscope%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. A capture has at least 10 samples, and at most half the server's ring
/// at the full rate, also at that of a faster measured channel.
void Validate(Settings& settings, const frame::ChannelList& channels);

/// The sizes that valid settings come to, in samples of the decade.
struct Sizes {
  double rate_hz = 1;
  /// Of the running block in which shocks are looked for: the interval, but at least 0.2 s if the ring allows.
  int block = 0;
  int capture = 0;
  /// Whether the server keeps a faster measured channel for long enough. Otherwise there is never a capture.
  bool is_in_reach = true;

  double CaptureSeconds() const { return capture / rate_hz; }
  bool operator==(const Sizes&) const = default;
};

Sizes ConfigureBlock(const Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::modalscope
