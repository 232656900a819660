#pragma once

// What the engine's thread and the data thread hand each other.

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "gateways/mbbridge/channel_list.h"
#include "gateways/mbbridge/interface_entry.h"

namespace qelora::mbbridge {

/// What a channel has given since it was last asked.
struct SampleBatch {
  struct Mark {
    std::uint32_t time_s = 0;  ///< Since 1970.
    std::int64_t samples_after = 0;
  };

  std::int64_t lost = 0;  ///< Samples before these for which there was no room.
  std::vector<float> samples;
  std::optional<Mark> mark;  ///< The newest.
};

/// A channel's samples on their way to the data thread. It takes memory only as they come.
class SampleRing {
 public:
  static constexpr std::size_t kMostSamples = 19'999;

  /// When they do not fit, the unread ones are lost. True when that begins an overrun, which lasts until a batch has
  /// been taken whole.
  [[nodiscard]] bool Append(std::span<const float> samples);
  /// The next sample is the one of that second. A repeated mark does not count.
  void Mark(std::uint32_t time_s);
  /// Replaces the batch, and keeps its memory for the next.
  void Take(SampleBatch& batch);

 private:
  std::mutex mutex_;
  SampleBatch unread_;
  std::uint32_t last_mark_ = 0;
  bool is_overrun_ = false;
};

struct LiveChannel {
  ChannelRecord record;
  SensorAddress sensor;
  bool follows_server_clock = true;
  std::shared_ptr<SampleRing> ring;

  bool operator==(const LiveChannel&) const = default;
};

struct PublishedSensor {
  SensorAddress sensor;
  int channel_id = -1;
};

class ChannelExchange {
 public:
  using LiveChannels = std::shared_ptr<const std::vector<LiveChannel>>;

  void SetLive(std::vector<LiveChannel> channels);
  /// The same pointer until they change.
  LiveChannels Live() const;

  /// By position; empty for a channel whose sensor is away.
  void SetPublished(std::vector<std::optional<PublishedSensor>> published);
  std::optional<PublishedSensor> FindPublished(int position) const;

 private:
  mutable std::mutex mutex_;
  LiveChannels live_ = std::make_shared<std::vector<LiveChannel>>();
  std::vector<std::optional<PublishedSensor>> published_;
};

}  // namespace qelora::mbbridge
