#pragma once

#include <QString>
#include <cstdint>
#include <span>
#include <vector>

#include "frame/channel_list.h"

/// For a settings block that has room for a channel's index only: the identity that belongs to it goes into a file
/// beside the block's. A block that comes without that file, or with other indexes, means the indexes.
namespace qelora::frame {

struct StoredChannel {
  std::int32_t index = -1;
  std::int32_t id = kUnknownChannelId;
};

std::vector<StoredChannel> LoadChannels(const QString& settings_path);
bool SaveChannels(const QString& settings_path, std::span<const StoredChannel> channels);

}  // namespace qelora::frame
