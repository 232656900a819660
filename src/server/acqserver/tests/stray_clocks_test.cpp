#include "server/acqserver/stray_clocks.h"

#include <gtest/gtest.h>

namespace qelora::acqserver {
namespace {

TEST(StrayClocks, AnotherComputersInputsDriftAndAProgramsChannelsAreLate) {
  constexpr double kRateHz = 100;
  const auto state = SharedState::Open();
  const auto mapping =
      platform::NamedMapping::Open(kRingMappingName, kRingMappingBytes, {}, platform::NamedMapping::Room::kOnRequest);
  ChannelTable table(*state, *mapping);
  const struct {
    ChannelKind kind;
    double behind_s;
    int strayed_s;
  } cases[] = {
      {FetchedKind(0), 43, 43}, {FetchedKind(0), 1.6, 0}, {FetchedKind(2), 43, 0}, {ChannelKind::kVirtual, 43, 0}};
  std::vector<Channel> channels;
  for (const auto& [kind, behind_s, strayed_s] : cases) {
    Channel& channel = channels.emplace_back(Source::kPublisher);
    channel.entry.Kind = kind;
    channel.entry.Freq = kRateHz;
    channel.entry.ChanId = static_cast<int>(channels.size());
  }
  table.Build(channels);

  StrayClocks clocks(*state);
  for (int second = 100; second < 200; ++second) {
    // For a while the line is broken, and what has waited comes late.
    const double late_s = std::clamp(150 - second, 0, 20);
    for (int index = 0; index < std::ssize(cases); ++index) {
      ChannelRings& rings = *table.Listed()[index];
      rings.MoveTo(rings.SampleAt(second - cases[index].behind_s - late_s));
    }
    clocks.Follow(table, second);
  }
  for (int index = 0; index < std::ssize(cases); ++index) {
    EXPECT_EQ(state->ledger().strayed_s[index], cases[index].strayed_s) << index;
  }

  channels.front().entry.Kind = ChannelKind::kCutOff;
  std::ranges::reverse(channels);
  table.Build(channels);
  ChannelRings& cut_off = *table.Listed()[3];
  cut_off.MoveTo(cut_off.SampleAt(200 - 43));
  clocks.Follow(table, 200);
  EXPECT_EQ(state->ledger().strayed_s[0], 0);
  EXPECT_EQ(state->ledger().strayed_s[3], 43) << "it has only moved in the list, and its line is broken";
}

}  // namespace
}  // namespace qelora::acqserver
