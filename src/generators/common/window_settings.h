#pragma once

#include <QString>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "generators/common/control/channel_setup.h"

namespace qelora::shaker {

/// A program's settings file. In some programs it ends before the colours.
struct WindowSettings {
  std::uint8_t reserved[304];
  char16_t profile_path[500];
  Color row_colors[kMostChannelRows];
};
static_assert(sizeof(WindowSettings) == 1464);
static_assert(offsetof(WindowSettings, row_colors) == 1304);

/// The path of the profile that was loaded last, which may be empty; nothing when there is no such file.
std::optional<QString> ReadRememberedProfile(const QString& settings_path);
[[nodiscard]] bool WriteWindowSettings(const QString& settings_path, const QString& profile_path, bool with_colors);

}  // namespace qelora::shaker
