#include <gmock/gmock.h>

#include <cmath>
#include <vector>

#include "analysis/common/averager.h"
#include "analysis/common/curve_holder.h"
#include "dsp/arithmetic.h"

namespace qelora::analysis {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;

/// The averages that complete while these values pass through.
std::vector<float> Completed(Averager& averager, const std::vector<float>& values) {
  std::vector<float> completed;
  float average = NAN;
  for (const float& value : values) {
    const AveragingStep step = averager.Next();
    step.Apply(std::span(&average, 1), std::span(&value, 1));
    if (step.completes) completed.push_back(average);
  }
  return completed;
}

TEST(Averager, ALinearAverageIsTheMeanOfItsOwnBlocksOnly) {
  Averager four(Averaging::kLinear, 0.4f, 0.1);
  EXPECT_THAT(Completed(four, {1, 2, 3, 6, 10, 10, 10, 10, 99}), ElementsAre(3, 10));
  four.Restart();
  EXPECT_THAT(Completed(four, {5, 5, 5, 5}), ElementsAre(5));

  Averager shorter_than_a_step(Averaging::kLinear, 0.01, 0.1);
  EXPECT_THAT(Completed(shorter_than_a_step, {1, 2}), ElementsAre(1, 2));
  EXPECT_DOUBLE_EQ(shorter_than_a_step.PeriodSeconds(), 0.1);
}

TEST(Averager, ALinearAverageStaysAMeanWhenItsTimeChanges) {
  Averager averager(Averaging::kLinear, 0.2, 0.1);
  float average = 0;
  const auto add = [&](float value) {
    const AveragingStep step = averager.Next();
    step.Apply(std::span(&average, 1), std::span(&value, 1));
    return step.completes;
  };
  EXPECT_FALSE(add(1));
  averager.SetTime(0.8);
  EXPECT_FALSE(add(2) || add(3));
  averager.SetTime(0.2);
  EXPECT_TRUE(add(10));
  EXPECT_FLOAT_EQ(average, 4);
}

TEST(Averager, ALinearAverageBeginsAnewWhenTheTimeIsSetBackWithinIt) {
  Averager averager(Averaging::kLinear, 40, 20);
  averager.MoveTo(30, 20);
  EXPECT_FALSE(averager.Next().completes);
  averager.MoveTo(20, 20);
  EXPECT_FALSE(averager.Next().completes);
  averager.MoveTo(40, 20);
  EXPECT_TRUE(averager.Next().completes);
}

TEST(Averager, AnExponentialAverageForgetsNineTenthsInTheAveragingTime) {
  Averager averager(Averaging::kExponential, 1, 0.1);
  std::vector<float> values(100, 1);
  values.resize(110, 0);
  const std::vector<float> averages = Completed(averager, values);
  ASSERT_EQ(averages.size(), values.size());
  EXPECT_NEAR(averages[9], 0.9, 1e-5);
  EXPECT_NEAR(averages[99], 1, 1e-5);
  EXPECT_NEAR(averages[109], 0.1, 1e-5);
}

TEST(CurveHolder, CollectsForTheIntervalAndAveragesPowers) {
  const auto root = [](std::span<float> curve) { dsp::SquareRoot(curve); };
  CurveHolder holder({.maximum = true, .minimum = true, .average = true, .interval_s = 2}, 1);
  for (const float level : {1.0f, 7.0f, 100.0f}) {
    holder.CountBlock(1);
    holder.AddToAverage(std::vector{level * level});
    holder.HoldExtremes(std::vector{level * level});
  }
  const HeldCurves curves = holder.Curves(root, root);
  EXPECT_THAT(curves.maximum, ElementsAre(7));
  EXPECT_THAT(curves.minimum, ElementsAre(1));
  EXPECT_THAT(curves.average, ElementsAre(FloatNear(5, 1e-6)));
  EXPECT_EQ(curves.elapsed_s, 2);
  holder.Replan({});
  EXPECT_EQ(holder.Curves(root, root).elapsed_s, 0) << "nothing is collected";

  const HeldCurves fresh = CurveHolder({.average = true, .interval_s = 2}, 1).Curves(root, root);
  EXPECT_THAT(fresh.maximum, IsEmpty());
  EXPECT_THAT(fresh.average, ElementsAre(0));
}

}  // namespace
}  // namespace qelora::analysis
