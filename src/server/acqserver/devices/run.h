#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <ranges>
#include <vector>

#include "server/acqserver/devices/stream.h"
#include "server/acqserver/devices/timed_start.h"

namespace qelora::acqserver {

/// The state of a module's ADC or DAC between a start and a stop.
struct Run {
  using Clock = std::chrono::steady_clock;

  enum class Outcome { kRead, kInterrupted, kLost };

  std::unique_ptr<Stream> stream;  ///< Null without channels.
  FrameChannels channels;          ///< Where the stream writes.
  bool stands = false;             ///< Its inputs begin with this start.
  bool follows = false;            ///< Its module stands until those with a source of time have begun.
  double late_s = 0;               ///< By how much its samples are taken after their channels' time.
  RingPlace joined_at;             ///< Where it ran already.
  Clock::time_point read_at;
  Outcome outcome = Outcome::kRead;

  /// The channels for which the list has room.
  auto Listed() const {
    return channels | std::views::filter([](const ChannelRings* rings) { return rings != nullptr; });
  }
  /// Null when there is none.
  const ChannelRings* FirstListed() const;
  /// The time just after the newest sample of its channels.
  double ReachedTime() const;

  /// Its channels go on so much later.
  void SkipBy(double seconds);
  /// Takes back what was read since the last commit.
  void Retract();
};

/// Those of all open modules, in the order of `Modules`. Empty while they are stopped.
struct Runs {
  std::vector<Run> adc;
  std::vector<Run> dac;
  double prepared_s = 0;                       ///< When the modules were ready to be started, by `UptimeSeconds`.
  std::optional<TimedStart> timed_start = {};  ///< Until it has come.
};

/// When the channel's next sample is taken, by its time.
inline double UptimeOf(const ChannelRings& rings, const SharedState& state) {
  return rings.UncorrectedTime() + state.ledger().time_zero_uptime_s;
}

}  // namespace qelora::acqserver
