#include "automation/common/block_clock.h"

#include <gtest/gtest.h>

namespace qelora::automation {
namespace {

TEST(BlockClock, FirstBlockEndsOnTheGridAndAtLeastHalfAStepAhead) {
  const struct {
    Step step;
    double now_s, start_s, end_s;
  } cases[] = {{Step::kTenth, 30, 30, 30.1}, {Step::kTenth, 7.26, 7.3, 7.4}, {Step::kTenth, -101, 0, 0.1},
               {Step::kSecond, 7.9, 8, 9},   {Step::kSecond, 0, 1, 2},       {Step::kTenSeconds, 7.2, 8, 18}};
  for (const auto& [step, now_s, start_s, end_s] : cases) {
    EXPECT_EQ(BlockClock(step, now_s).StartTime(), start_s) << now_s;
    EXPECT_EQ(BlockClock(step, now_s).EndTime(), end_s) << now_s;
  }
}

TEST(BlockClock, BlocksJoinForADayAtARateThatIsNoMultipleOfTen) {
  BlockClock clock;
  std::int64_t samples = 0;
  for (; clock.StartTime() < 86'400; clock.Advance()) samples += clock.Count(7265.625f);
  EXPECT_EQ(samples, 627'750'000);
}

}  // namespace
}  // namespace qelora::automation
