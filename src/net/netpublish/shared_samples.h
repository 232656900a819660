#pragma once

#include <QByteArray>
#include <mutex>
#include <optional>

#include "server/dataport/channel_ref.h"

namespace qelora::netpublish {

/// A stretch of a channel as the messages that carry it.
struct PackedSamples {
  std::int64_t begin = 0;
  std::int64_t end = 0;
  QByteArray messages = {};
  qsizetype raw_size = 0;
  bool tells_gap = false;  ///< of a loss that one receiver alone has had
};

/// What was last packed of the channel at one place of the description. The first receiver of a round packs for all
/// that have had what lies before; any other is brought as far by itself, and shares from then on.
struct SharedSamples {
  std::mutex mutex;
  std::optional<dataport::ChannelRef> channel;
  int time_epoch = 0;
  PackedSamples newest;
};

}  // namespace qelora::netpublish
