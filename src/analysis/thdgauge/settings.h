#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::thdgauge {

inline constexpr float kPeriodDegrees = 360;

/// The block that is saved and exchanged with the launcher panel. Switches are 0 or 1.
struct Settings {
  frame::AnsiHeader header = {};
  std::int32_t reserved_1 = 0;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  std::int32_t decibels = 0;
  std::int32_t reference_disabled = 0;  ///< Only carried along.
  std::int32_t reserved_2 = 0;
  double unused = 1;
  double interval_s = 1;
  std::int32_t polar = 0;
  char16_t description[400] = {};
  std::int32_t decade = 0;

  // What the graphs show. Y is the signal's, then the distortion's; one with a span of 0 is set by the next result.
  float x_span = kPeriodDegrees;
  float x_start = 0;
  std::array<float, 2> y_span = {};
  std::array<float, 2> y_start = {};
};
static_assert(sizeof(Settings) == 1176);
static_assert(offsetof(Settings, channel) == 308 && offsetof(Settings, interval_s) == 336);
static_assert(offsetof(Settings, description) == 348 && offsetof(Settings, decade) == 1148);
static_assert(offsetof(Settings, x_span) == 1152 && offsetof(Settings, y_start) == 1168);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "thdgauge",
    .title = "Анализ нелинейных искажений",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "thdgauge%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .channels = kChannelFields},
    .server = {.virtual_channels = 1},
    .panel_switch = "-z",
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// Makes every field valid, whatever it holds. The reader may still grant a shorter interval.
void Validate(Settings& settings, const frame::ChannelList& channels);

/// One block of the interval's length each second.
frame::ReadPlan PlanFor(const Settings& settings, double full_rate_hz);

}  // namespace qelora::thdgauge
