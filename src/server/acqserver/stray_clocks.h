#pragma once

#include <array>
#include <limits>

#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// Tells clients which channels have strayed from the server's time. A module's clock may be off by 100 ppm, so that
/// its channels lose or gain 8 s a day until the next pause. They keep their own time, and are labelled by this.
class StrayClocks {
 public:
  explicit StrayClocks(const SharedState& state) : ledger_(state.ledger()) {}

  /// Once a second, and when the list has changed or the modules have started.
  void Follow(const ChannelTable& table, double now_s);

 private:
  struct Seen {
    static constexpr std::int64_t kNever = -1;

    int number = 0;  ///< The channel's own, wherever it stands in the list.
    int strayed_s = 0;
    std::int64_t count = kNever;
    int looks = 0;  ///< At a fetched channel since it was last judged, and the least that it was behind.
    double least_behind_s = std::numeric_limits<double>::infinity();
  };

  void FollowList();

  ClientLedger& ledger_;
  std::array<Seen, kMaxChannels> seen_{};
};

}  // namespace qelora::acqserver
