#include "generators/common/window_settings.h"

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/text.h"

namespace qelora::shaker {

std::optional<QString> ReadRememberedProfile(const QString& settings_path) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(settings_path);
  if (!bytes) return std::nullopt;
  const auto settings = platform::FromBytes<WindowSettings>(*bytes);
  return platform::ReadField(settings.profile_path);
}

bool WriteWindowSettings(const QString& settings_path, const QString& profile_path, bool with_colors) {
  WindowSettings settings{};
  // A path that is cut would name another file.
  if (!platform::WriteField(settings.profile_path, profile_path)) platform::WriteField(settings.profile_path, {});
  for (std::size_t row = 0; row < kMostChannelRows; ++row) settings.row_colors[row] = RowColor(row);
  const std::size_t size = with_colors ? sizeof settings : offsetof(WindowSettings, row_colors);
  return platform::ReplaceFile(settings_path, platform::BytesOf(settings).first(size));
}

}  // namespace qelora::shaker
