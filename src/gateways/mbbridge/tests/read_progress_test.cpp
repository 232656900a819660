#include "gateways/mbbridge/read_progress.h"

#include <gtest/gtest.h>

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;

ReadProgress::Time At(std::chrono::milliseconds time) {
  return ReadProgress::Time(1h + time);
}

TEST(ReadProgress, AValueStandsForTheTimeSinceTheLastHoweverThePollsComeButForNoBreak) {
  ReadProgress progress;
  std::int64_t samples = 0;
  for (const auto time : {0ms, 104ms, 208ms, 312ms, 416ms, 520ms, 900ms, 930ms}) {
    samples += progress.TakeValue(At(time), 10).copies;
    EXPECT_NEAR(static_cast<double>(samples - 1), time / 100.0ms, 0.5);
  }
  const auto [missing, copies] = progress.TakeValue(At(8900ms), 10);
  EXPECT_EQ(std::pair(missing, copies), std::pair(79l, 1l));
}

TEST(ReadProgress, ABlockMissesWhatWentWithALostReplyButNothingAfterALostRequest) {
  const struct {
    std::int64_t samples;
    std::int64_t missing;
  } cases[] = {{50, 100}, {150, 0}, {149, 1}, {0, 100}};
  for (const auto& [samples, missing] : cases) {
    ReadProgress progress;
    progress.NoteLostReply(At(-50ms));
    EXPECT_EQ(progress.TakeBlock(At(0ms), 7, 1000), 0);
    progress.NoteLostReply(At(50ms));
    progress.NoteLostReply(At(100ms));
    EXPECT_EQ(progress.TakeBlock(At(150ms), samples, 1000), missing);
    EXPECT_EQ(progress.TakeBlock(At(250ms), 50, 1000), 0);
  }
}

}  // namespace
}  // namespace qelora::mbbridge
