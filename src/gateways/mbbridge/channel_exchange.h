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

/// A read of a sensor's channel, as it is told to who decides where the samples lie in time.
struct SampleRead {
  enum class Kind {
    kValue,   ///< The present value of a sensor that keeps none.
    kPart,    ///< More samples may be waiting in the sensor.
    kRest,    ///< All that the sensor had.
    kLost,    ///< No sound reply has come, but one may have left with samples.
    kTaken,   ///< The one that was asked for then had so many.
    kStream,  ///< Samples that came unasked.
  };

  bool IsLoss() const { return kind == Kind::kLost || kind == Kind::kTaken; }

  Kind kind = Kind::kStream;
  Time time = {};  ///< When it was asked for; for a stream, when it came.
  std::size_t samples = 0;
};

/// What a channel has given since it was last asked.
struct SampleBatch {
  struct Mark {
    std::uint32_t time_s = 0;  ///< Since 1970.
    std::int64_t samples_after = 0;
  };

  std::int64_t lost = 0;  ///< Samples before these for which there was no room.
  std::vector<float> samples;
  std::vector<SampleRead> reads;  ///< What brought them.
  std::optional<Mark> mark;       ///< The newest behind which no reply got lost.
};

/// A channel's samples on their way to the data thread. It takes memory only as they come.
class SampleRing {
 public:
  /// It has room for ten seconds, and at least for 19,999 samples.
  explicit SampleRing(float rate_hz);

  /// When they do not fit, the unread ones are lost. True when that begins an overrun, which lasts until a batch has
  /// been taken whole.
  [[nodiscard]] bool Append(std::span<const float> samples, SampleRead::Kind kind, Time time);
  void NoteLostReply(Time asked);
  /// What the lost reply to that request had with it.
  void NoteTakenSamples(int count, Time asked);
  /// The next sample is the one of that second. A repeated mark does not count. Each block has one, so that of the
  /// first, or behind a lost reply, may stand in the middle of its second and does not count either.
  void Mark(std::uint32_t time_s, bool is_of_block);
  /// Replaces the batch, and keeps its memory for the next.
  void Take(SampleBatch& batch);
  /// While it is held there is nothing to take: the samples may be another sensor's.
  void Hold(bool is_held);

 private:
  const std::size_t most_samples_;
  std::mutex mutex_;
  SampleBatch unread_;
  std::uint32_t last_mark_ = 0;
  bool is_second_known_ = false;  ///< Of the sample before the next.
  bool is_overrun_ = false;
  bool is_held_ = false;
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
