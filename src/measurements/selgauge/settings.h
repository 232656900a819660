#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/block_reader.h"
#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "measurements/common/averaging.h"

namespace qelora::selgauge {

using measurements::Averaging;

struct Settings {
  frame::AnsiHeader header;
  Averaging averaging = Averaging::kSlow;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  /// 1 when centre and band follow the signal.
  std::int32_t automatic = 1;
  float centre_hz = 0;
  float band_hz = 0;
};
static_assert(sizeof(Settings) == 328);
static_assert(offsetof(Settings, averaging) == 304 && offsetof(Settings, automatic) == 316);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "selgauge",
    .title = "Селективный вольтметр переменного тока",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "sel%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 3,
                 .channels = kChannelFields},
    .refused_block_restarts = true,
};

void Validate(Settings& settings);

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz);

}  // namespace qelora::selgauge
