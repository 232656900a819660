#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "analysis/eventtrigger/limits.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::eventtrigger {

inline constexpr int kVectorComponents = 3;
/// One for each component, and the last for the detection function.
inline constexpr int kCharts = kVectorComponents + 1;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::Utf16Header header = {};
  /// X or the scalar signal, Y and Z.
  std::array<std::int32_t, kVectorComponents> channels = {};
  std::array<std::int32_t, kVectorComponents> channel_ids = {frame::kUnknownChannelId, frame::kUnknownChannelId,
                                                             frame::kUnknownChannelId};
  /// In samples. Both follow from the rate.
  std::int32_t history = 0;
  std::int32_t block = 0;
  std::int32_t components = 1;
  Band band = {};
  /// Both follow from `windows`.
  std::int32_t short_samples = 0;
  std::int32_t long_samples = 0;
  Windows windows = {};
  float threshold = 3;
  float reserved = 0.5;

  std::uint8_t keeps_log = 0;
  std::uint8_t publishes = 0;
  std::uint8_t saves_events = 0;
  std::uint8_t auto_scale = 0;
  std::uint8_t monitoring = 0;
  /// Samples in a point of the monitoring mode.
  std::int32_t compression = 1000;
  /// The rate for which the band and the windows were chosen.
  float rate_hz = 0;
  std::int32_t poll_ms = 0;
  std::array<double, kCharts> view_bottoms = {};
  std::array<double, kCharts> view_spans = {0, 0, 0, 7};  ///< 0 for a component that is still fitted to its signal.

  bool IsVector() const { return components == kVectorComponents; }
  void ChooseChannel(int component, int index) {
    channels[component] = index;
    channel_ids[component] = frame::kUnknownChannelId;
  }
};
static_assert(sizeof(Settings) == 760);
static_assert(offsetof(Settings, channels) == 604 && offsetof(Settings, history) == 628);
static_assert(offsetof(Settings, band) == 640 && offsetof(Settings, windows) == 656);
static_assert(offsetof(Settings, keeps_log) == 672 && offsetof(Settings, compression) == 680);
static_assert(offsetof(Settings, poll_ms) == 688 && offsetof(Settings, view_bottoms) == 696);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channels), offsetof(Settings, channel_ids), kVectorComponents}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "eventtrigger",
    .title = "Детектор STA/LTA",
    .settings = {.file_pattern = "eventtrigger%02d.cfg", .copy_data_code = 2, .channels = kChannelFields},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Whether the detector can run on that channel.
inline bool IsUsable(const frame::ChannelInfo& channel) {
  return IsUsableRate(channel.rate_hz) && !channel.own;
}

/// Makes every field valid, whatever it holds. When the signal's rate is not the block's, the band and the windows
/// become the defaults of the new rate. Channel X stays unusable only when Y and Z are so too.
void Validate(Settings& settings, const frame::ChannelList& channels);

}  // namespace qelora::eventtrigger
