#include "generators/randshake/coherence.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace qelora::randshake {
namespace {

TEST(Coherence, AWeakAnswerInStrongNoiseIsFoundWhereTheClocksOfTwoModulesAreApart) {
  constexpr int kRateHz = 25'000;
  constexpr int kMostLate = 7500;  // 0.3 s.
  std::mt19937 random(5);
  std::normal_distribution<float> noise;
  std::vector<float> drive(kRateHz + 2 * kMostLate);
  for (float& sample : drive) sample = noise(random);
  const auto lacks_answer = [&](float gain, int late) {
    std::vector<float> heard(kRateHz);
    for (int i = 0; i < kRateHz; ++i) heard[i] = gain * drive[kMostLate + i - late] + noise(random);
    return LacksAnswer(std::span(drive).subspan(kMostLate, kRateHz), heard, 20, 2000, 0.25);
  };
  for (const int late : {-kMostLate, -250, 0, 50, 1000, 2500, kMostLate})
    EXPECT_FALSE(lacks_answer(0.25, late)) << late;
  EXPECT_TRUE(lacks_answer(0, 0));
}

}  // namespace
}  // namespace qelora::randshake
