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

}  // namespace

void StrayClocks::Follow(const ChannelTable& table, double now_s) {
  const auto& listed = table.Listed();
  std::optional<int> common_s;
  for (int index = 0; index < std::ssize(listed); ++index) {
    const ChannelRings& rings = *listed[index];
    const Seen seen{ledger_.channel_numbers[index], rings.Count()};
    const Seen before = std::exchange(seen_[index], seen);
    if (before.number != seen.number) ledger_.strayed_s[index] = 0;
    // One that stands still, as in a pause, has not strayed since.
    if (before.number != seen.number || before.count == seen.count) continue;

    const double behind_s = now_s - rings.Time() - kUnreadSamples / rings.RateHz();
    const auto is_near = [&](int seconds) { return std::abs(behind_s - seconds) <= kLeastStrayS; };
    const int known_s = ledger_.strayed_s[index];
    int strayed_s = is_near(known_s) ? known_s : static_cast<int>(std::lround(behind_s));
    if (common_s && is_near(*common_s)) strayed_s = *common_s;
    if (IsPublished(rings.entry().Kind) && std::abs(behind_s) < kFarthestPublishedS) strayed_s = 0;
    ledger_.strayed_s[index] = strayed_s;
    if (!common_s) common_s = strayed_s;
  }
}

}  // namespace qelora::acqserver
