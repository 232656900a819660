#include "dsp/resample.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace qelora::dsp {
namespace {

TEST(Resample, TakesATonesValueBetweenTheSamplesAndLeavesNoAlias) {
  const struct {
    double step;
    double share;  ///< The tone's frequency as a share of the lower rate.
    double gain;
    double tolerance;
  } cases[] = {{0.1, 0.1, 1, 1e-4},   {0.1, 0.35, 1, 1e-3},   {0.7, 0.4, 1, 5e-3}, {1, 0.3, 1, 1e-3},
               {2.325, 0.3, 1, 1e-3}, {2.325, 0.6, 0, 0.004}, {9.9, 0.8, 0, 0.001}};
  for (const auto& [step, share, gain, tolerance] : cases) {
    const double omega = 2 * std::numbers::pi * share / std::max(step, 1.0);
    std::vector<float> signal(4000);
    for (std::size_t n = 0; n < signal.size(); ++n) signal[n] = static_cast<float>(std::sin(omega * n));
    const double offset = ResampleReach(step) - 1 + 0.37;
    std::vector<float> samples((signal.size() - 2 * ResampleReach(step)) / step);
    Resample(signal, offset, step, samples);
    for (std::size_t i = 0; i < samples.size(); ++i) {
      ASSERT_NEAR(samples[i], gain * std::sin(omega * (offset + i * step)), tolerance) << step << ' ' << share;
    }
  }
}

TEST(Resample, ReadsNothingBeyondTheSignalForAPlaceOnASample) {
  const int reach = ResampleReach(2);
  std::vector<float> memory(2 * reach, 1);
  memory.back() = NAN;
  float sample = 0;
  Resample(std::span(memory).first(2 * reach - 1), reach - 1, 2, {&sample, 1});
  EXPECT_FLOAT_EQ(sample, 1);
}

}  // namespace
}  // namespace qelora::dsp
