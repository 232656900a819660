#include "automation/common/source.h"

#include <gmock/gmock.h>

#include "support/client/client.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::automation {
namespace {

using test::Publisher;

TEST(Source, KeepsToItsChannelWhenTheListShiftsUnderATwin) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  auto above = std::make_unique<Publisher>("above", 100);
  Publisher twin("twin", 100), chosen("chosen", 100);
  for (Publisher* publisher : {&twin, &chosen}) ASSERT_EQ(publisher->SetID(0, 77), 0);
  Source source = Source::Of(frame::ChannelList::Read(client), client.WaitForChannel("chosen"));
  twin.Append(std::vector<float>(100, 2));
  chosen.Append(std::vector<float>(100, 1));
  above.reset();
  client.WaitForNoChannel("above");

  std::vector<float> samples;
  EXPECT_TRUE(source.Follow(client));
  ASSERT_TRUE(test::WaitFor([&] { return source.HasReached(client, 1); }));
  EXPECT_EQ(source.Read(client, 1, 100, samples), Reading::kRead);
  EXPECT_THAT(samples, testing::Each(1));
}

}  // namespace
}  // namespace qelora::automation
