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
  FollowList();
  const auto& listed = table.Listed();
  std::optional<int> common_s;
  for (int index = 0; index < std::ssize(listed); ++index) {
    const ChannelRings& rings = *listed[index];
    Seen& seen = seen_[index];
    // One that stands still, as in a pause, has not strayed since.
    const std::int64_t before = std::exchange(seen.count, rings.Count());
    if (before == Seen::kNever || before == seen.count) continue;

    const bool is_fetched = IsFetchedInput(rings.entry().Kind);
    double behind_s = now_s - rings.Time() - kUnreadSamples / rings.RateHz();
    if (is_fetched) {
      seen.least_behind_s = std::min(seen.least_behind_s, behind_s);
      if (++seen.looks < kLooksAtFetched) continue;
      behind_s = std::exchange(seen.least_behind_s, std::numeric_limits<double>::infinity());
      seen.looks = 0;
    }
    const auto is_near = [&](int seconds) { return std::abs(behind_s - seconds) <= kLeastStrayS; };
    if (!is_near(seen.strayed_s)) seen.strayed_s = static_cast<int>(std::lround(behind_s));
    if (common_s && is_near(*common_s)) seen.strayed_s = *common_s;
    const double farthest_s = is_fetched ? kFarthestFetchedS : kFarthestPublishedS;
    if (IsPublished(rings.entry().Kind) && std::abs(behind_s) < farthest_s) seen.strayed_s = 0;
    ledger_.strayed_s[index] = seen.strayed_s;
    if (!common_s) common_s = seen.strayed_s;
  }
}

void StrayClocks::FollowList() {
  const auto before = seen_;
  for (int index = 0; index < kMaxChannels; ++index) {
    const int number = ledger_.channel_numbers[index];
    if (seen_[index].number == number) continue;
    const auto known = std::ranges::find(before, number, &Seen::number);
    seen_[index] = known != before.end() ? *known : Seen{.number = number};
    ledger_.strayed_s[index] = seen_[index].strayed_s;
  }
}

}  // namespace qelora::acqserver
