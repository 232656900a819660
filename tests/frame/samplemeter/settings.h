#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/program_info.h"

namespace qelora::samplemeter {

enum class Averaging : std::int32_t { kFast, kSlow };

struct Settings {
  frame::Utf16Header header;
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  Averaging averaging = Averaging::kFast;

  void ChooseChannel(int index) {
    channel = index;
    channel_id = frame::kUnknownChannelId;
  }
  double StepSeconds() const { return averaging == Averaging::kFast ? 0.1 : 1; }
};
static_assert(sizeof(Settings) == 616);
static_assert(offsetof(Settings, channel) == 604 && offsetof(Settings, averaging) == 612);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {offsetof(Settings, channel), offsetof(Settings, channel_id)}};

inline constexpr frame::ProgramInfo kProgram{
    .name = "samplemeter",
    .title = "Вольтметр СКЗ",
    .family = frame::Family::kFrame,
    .settings = {.file_pattern = "sample%02d.cfg",
                 .identity = frame::Identity::kUtf16,
                 .copy_data_code = 3,
                 .channels = kChannelFields},
};

void Validate(Settings& settings);

}  // namespace qelora::samplemeter
