#include "server/acqserver/stray_clocks.h"

#include <cmath>

namespace qelora::acqserver {
namespace {

/// Modules that share a clock must not be told apart by the moment at which each was read.
constexpr double kLeastStrayS = 0.75;
/// The server leaves a module's two newest samples alone, and the next one is on its way.
constexpr double kUnreadSamples = 2.5;
/// A program's channel may be so far from the server's time, as when it reckons for long, and its times are true.
constexpr double kFarthestPublishedS = 90;
/// The same for another computer's input: a sample takes up to a second, and seconds may begin elsewhere there.
constexpr double kFarthestFetchedS = 2;
/// After a break of the line they come late for a while. The least lag of so many looks is the clock's.
constexpr int kLooksAtFetched = 30;

}  // namespace

void StrayClocks::Follow(const ChannelTable& table, double now_s) {
  const auto& listed = table.Listed();
  std::optional<int> common_s;
  for (int index = 0; index < std::ssize(listed); ++index) {
    const ChannelRings& rings = *listed[index];
    Seen& seen = seen_[index];
    if (const int number = ledger_.channel_numbers[index]; seen.number != number) {
      seen = {number, rings.Count()};
      ledger_.strayed_s[index] = 0;
      continue;
    }
    // One that stands still, as in a pause, has not strayed since.
    if (std::exchange(seen.count, rings.Count()) == rings.Count()) continue;

    const bool is_fetched = IsFetchedInput(rings.entry().Kind);
    double behind_s = now_s - rings.Time() - kUnreadSamples / rings.RateHz();
    if (is_fetched) {
      seen.least_behind_s = std::min(seen.least_behind_s, behind_s);
      if (++seen.looks < kLooksAtFetched) continue;
      behind_s = seen.least_behind_s;
      seen = {seen.number, seen.count};
    }
    const auto is_near = [&](int seconds) { return std::abs(behind_s - seconds) <= kLeastStrayS; };
    const int known_s = ledger_.strayed_s[index];
    int strayed_s = is_near(known_s) ? known_s : static_cast<int>(std::lround(behind_s));
    if (common_s && is_near(*common_s)) strayed_s = *common_s;
    const double farthest_s = is_fetched ? kFarthestFetchedS : kFarthestPublishedS;
    if (IsPublished(rings.entry().Kind) && std::abs(behind_s) < farthest_s) strayed_s = 0;
    ledger_.strayed_s[index] = strayed_s;
    if (!common_s) common_s = strayed_s;
  }
}

}  // namespace qelora::acqserver
