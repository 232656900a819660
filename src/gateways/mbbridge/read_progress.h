#pragma once

#include <cstdint>
#include <optional>

#include "platform/clock.h"

namespace qelora::mbbridge {

/// How far a polled channel has been read. Polls may be late and replies get lost, but the samples must keep their
/// times. Each poll goes by the time at which it was sent.
class ReadProgress {
 public:
  using Time = platform::Clock::SteadyTime;

  void NoteLostReply(Time poll) { lost_until_ = poll; }
  /// What the answer of a channel without a memory makes of the time since the last one: it stands for all of it, but
  /// after a long break only for itself.
  struct Value {
    std::int64_t missing = 0;
    std::int64_t copies = 1;
  };
  Value TakeValue(Time poll, double rate_hz);
  /// How many samples are missing before a block of so many. When only a request got lost, the next block has them all.
  std::int64_t TakeBlock(Time poll, std::int64_t samples, double rate_hz);

 private:
  std::int64_t SamplesUntil(Time time, double rate_hz) const;

  std::optional<Time> read_until_;
  std::optional<Time> lost_until_;
};

}  // namespace qelora::mbbridge
