#include "frame/stored_channels.h"

#include <QFileInfo>

#include "platform/bytes.h"
#include "platform/files.h"
#include "server/shared/ring_layout.h"

namespace qelora::frame {
namespace {

QString PathBeside(const QString& settings_path) {
  const QFileInfo settings(settings_path);
  return settings.path() + "/" + settings.completeBaseName() + ".ids";
}

}  // namespace

std::vector<StoredChannel> LoadChannels(const QString& settings_path) {
  const auto bytes = platform::ReadWholeFile(PathBeside(settings_path), server::kMaxChannels * sizeof(StoredChannel));
  return bytes ? platform::VectorFromBytes<StoredChannel>(*bytes) : std::vector<StoredChannel>();
}

bool SaveChannels(const QString& settings_path, std::span<const StoredChannel> channels) {
  return platform::ReplaceFile(PathBeside(settings_path), platform::BytesOf(channels));
}

}  // namespace qelora::frame
