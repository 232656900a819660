#pragma once

#include <QString>
#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::waveletview {

/// The block that is saved and exchanged with the launcher panel.
struct Settings {
  frame::Utf16Header header = {};
  std::int32_t wavelet = 4;
  std::int32_t levels = 7;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  float colour_span = 0;  ///< 0 until somebody has chosen one, or the signal has set it.
  /// How much time the picture holds.
  float span_s = 10;

  /// Also the samples of one row.
  int Bands() const { return 1 << levels; }
  /// As many as come nearest to the span: 1 to 1000.
  int Rows(double rate_hz) const;
};
static_assert(sizeof(Settings) == 628);
static_assert(offsetof(Settings, wavelet) == 604 && offsetof(Settings, colour_span) == 620);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "waveletview",
    .title = "Вейвлет анализ",
    .identity = "WAVELETVIEW",
    .settings = {.file_pattern = "waveletview%02d.cfg", .copy_data_code = 2, .channels = kChannelFields},
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. A channel that has left the list gives way to the last one.
void Validate(Settings& settings);

/// Joined blocks of whole rows, about eight a second.
frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

QString WaveletText(int wavelet);

}  // namespace qelora::waveletview
