#pragma once

#include <QString>
#include <array>
#include <chrono>
#include <optional>
#include <vector>

#include "server/acqserver/played_record.h"

namespace qelora::acqserver {

/// The server in file mode: lists a record's channels in place of the live ones and carries out the player's commands.
/// It plays a block only when every reading client has asked for more; one that also publishes may keep it waiting for
/// a while, but not for ever.
class Playback {
 public:
  static constexpr std::chrono::milliseconds kCyclePeriod{2};

  Playback(const SharedState& state, ChannelTable& table) : state_(state), table_(table) {}

  /// One cycle; the first one enters file mode.
  void Serve();

 private:
  using Clock = std::chrono::steady_clock;

  void Enter();
  void ReadPlaybackHeaders();
  void Start();
  void Stop();
  void Seek();
  bool AllReadersAreReady() const;
  void PlayBlock(double length_s);
  /// The player's position, made safe to compute with.
  double RequestedPositionS() const;

  const SharedState& state_;
  ChannelTable& table_;
  QString folder_;
  std::optional<PlayedRecord> record_;  ///< Empty after a stop.
  std::vector<Channel> channels_;       ///< These stay listed after a stop.
  double position_s_ = 0;
  Clock::time_point played_at_;
  std::array<bool, server::kClientSlots> was_reading_ = {};  ///< The clients that had asked for the last block.
};

}  // namespace qelora::acqserver
