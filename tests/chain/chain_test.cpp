#include <gmock/gmock.h>

#include <algorithm>
#include <array>

#include "support/rig.h"
#include "support/steady/hosted_copy.h"
#include "support/steady/signals.h"

namespace qelora::test {
namespace {

TEST(Chain, HasNoValueWhileTheModuleAtItsBeginningIsAway) {
  const Rig rig({FirstModule(), SecondModule()});
  Client client;
  const Row voltmeter{.program = "dcgauge", .inputs = {{0, "tone"}}, .readouts = {{"value", Near(1000, 0.05)}}};
  HostedCopy filter(FindRow("Filtration"), client);
  HostedCopy meter(FindRow("freqgauge"), client, "High ");
  HostedCopy last(voltmeter, client, "Частота High ");
  const std::array links{&filter, &meter, &last};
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
  EXPECT_TRUE(all(&Watch::IsRight));
  for (HostedCopy* link : links) EXPECT_THAT(link->watch().Faults(), testing::IsEmpty());
}

}  // namespace
}  // namespace qelora::test
