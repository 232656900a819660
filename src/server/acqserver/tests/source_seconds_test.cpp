#include "server/acqserver/source_seconds.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace qelora::acqserver {
namespace {

TEST(SourceSeconds, FollowTheDriftOfAClockThatTellsWholeSecondsAlone) {
  constexpr double kLongestAnswerS = 0.004;
  for (const double gains : {-100e-6, 0.0, 50e-6}) {
    std::mt19937 random(1);
    const auto chance = [&] { return static_cast<double>(random()) / static_cast<double>(random.max()); };
    SourceSeconds seconds;
    double set_s = 0;
    const auto run_until = [&](double end_s, double& now_s) {
      while ((now_s = seconds.NextQuestion(now_s) + 0.001 * chance()) < end_s) {
        const double took_s = kLongestAnswerS * chance();
        const double source_s = 1.7e9 + set_s + (now_s + took_s * chance()) * (1 + gains);
        seconds.Note(now_s, now_s + took_s, static_cast<std::uint8_t>(static_cast<std::int64_t>(source_s)));
        now_s += took_s;
      }
    };
    double now_s = 0.3;
    run_until(20'000, now_s);
    EXPECT_NEAR(seconds.Gained(), 20'000 * gains, 0.008) << gains;
    set_s = 4;
    run_until(40'000, now_s);
    EXPECT_NEAR(seconds.Gained(), 40'000 * gains, 0.016) << "by more than a clock drifts it was set";
    EXPECT_NEAR(seconds.Set(), 4, 0.02);
  }
}

}  // namespace
}  // namespace qelora::acqserver
