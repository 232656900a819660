#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "support/rig.h"
#include "support/steady/hosted_copy.h"
#include "support/steady/signals.h"

namespace qelora::test {
namespace {

/// When the channel's last gap ended.
double ReturnTime(Client& client, const QString& name) {
  const int channel = client.WaitForChannel(name);
  const double now_s = client.CurrentTime(channel);
  const std::vector<float> samples = client.ReadAt(channel, now_s, 200'000);
  const auto gap = std::find_if(samples.rbegin(), samples.rend(), [](float x) { return std::isnan(x); });
  return now_s - (gap - samples.rbegin()) / client.Frequency(channel);
}

TEST(Chain, HasNoValueWhileTheModuleAtItsBeginningIsAway) {
  const Rig rig({FirstModule(), SecondModule()});
  Client client;
  const Row sum{.program = "chanmath",
                .inputs = {{0, "tone"}, {1, "tone"}},
                .has_title = false,
                .parameters = {{2, 0}},
                .published = {{"А+ ", {-2120, 2120}}}};
  const Row voltmeter{.program = "dcgauge", .inputs = {{0, "tone"}}, .readouts = {{"value", Near(1000, 0.05)}}};
  HostedCopy filter(FindRow("Filtration"), client);
  HostedCopy doubled(sum, client, "High ");
  HostedCopy meter(FindRow("freqgauge"), client, "А+ High ");
  HostedCopy last(voltmeter, client, "Частота А+ High ");
  const std::array links{&filter, &doubled, &meter, &last};
  const auto all = [&](auto is_so) {
    const bool came = WaitFor([&] {
      for (HostedCopy* link : links) link->Look();
      return std::ranges::all_of(links, [&](HostedCopy* link) { return (link->watch().*is_so)(); });
    });
    return came ? testing::AssertionSuccess()
                : testing::AssertionFailure() << qPrintable(meter.watch().Summary() + '\n' + last.watch().Summary());
  };
  ASSERT_TRUE(all(&Watch::IsRight));
  for (HostedCopy* link : links) link->watch().Judge();

  rig.Rewrite({SecondModule()});
  EXPECT_TRUE(all(&Watch::IsMissing));
  rig.Rewrite({FirstModule(), SecondModule()});
  EXPECT_TRUE(WaitFor([&] { return !client.IsAway(client.WaitForChannel("tone")); }));
  RemoteWindow(filter.ProcessId()).Hang(std::chrono::milliseconds(300));  // It learns late that its source is back.
  EXPECT_TRUE(WaitFor([&] {
    doubled.Look();
    return doubled.watch().IsRight();
  }));
  // The filter needs a whole block of a tenth of a second, and then 7 ms to settle.
  const double returned_s = std::ceil(10 * ReturnTime(client, "tone")) / 10;
  EXPECT_NEAR(ReturnTime(client, "High tone"), returned_s, 0.02);
  EXPECT_NEAR(ReturnTime(client, "А+ High tone"), returned_s, 0.02);
  EXPECT_TRUE(all(&Watch::IsRight));
  for (HostedCopy* link : links) EXPECT_THAT(link->watch().Faults(), testing::IsEmpty());
}

}  // namespace
}  // namespace qelora::test
