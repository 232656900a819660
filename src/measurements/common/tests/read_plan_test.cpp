#include "measurements/common/read_plan.h"

#include <gtest/gtest.h>

namespace qelora::measurements {
namespace {

TEST(Averaging, SetsTheLengthOfABlock) {
  const struct {
    Averaging averaging;
    double rate_hz;
    int length;
  } cases[] = {{Averaging::kFast, 25'000, 7500},
               {Averaging::kSlow, 25'000, 25'000},
               {Averaging::kVerySlow, 1e6, 250'000},
               {Averaging::kFast, 5, 5},
               {Averaging::kSlow, 0.5, 1}};
  for (const auto& [averaging, rate_hz, length] : cases) {
    EXPECT_EQ(PlanReading({0}, rate_hz, BlocksFor(averaging, 250'000)).length, length) << rate_hz;
  }
}

}  // namespace
}  // namespace qelora::measurements
