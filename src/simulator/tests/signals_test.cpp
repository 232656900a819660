#include "simulator/signals.h"

#include <gtest/gtest.h>

#include <numbers>

#include "platform/bytes.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::simulator {
namespace {

constexpr double kRateHz = 25'000;

std::vector<double> Render(const Input& input, std::int64_t first, int count) {
  std::vector<double> volts(count);
  RenderInput(input, {.rate_hz = kRateHz}, first, volts);
  return volts;
}

TEST(Signals, WavesKeepTheirPhaseAfterAYear) {
  constexpr std::int64_t kYear = 25'000LL * 86'400 * 365;  // Whole periods of both waves.
  for (const std::int64_t first : {std::int64_t{0}, kYear}) {
    const auto sine = Render({Sine{1000.5, 2, -30}, Dc{0.25}}, first, 1000);
    const auto square = Render({Square{50, 1, 90}}, first, 1000);
    for (int n = 0; n < 1000; ++n) {
      ASSERT_NEAR(sine[n], 0.25 + 2 * std::sin(std::numbers::pi * (2 * 1000.5 * n / kRateHz - 1.0 / 6)), 1e-7) << n;
      ASSERT_EQ(square[n], (n + 125) % 500 < 250 ? 1 : -1) << n;
    }
  }
}

Term WithGate(Term term, Gate gate) {
  term.gate = gate;
  return term;
}

TEST(Signals, AGateRepeatsItsTermFromTheExactMomentOfEachOpening) {
  constexpr std::int64_t kYearS = 86'400 * 365;
  const Input half_sine{WithGate(Sine{50, 1}, {.start_s = 0.1, .length_s = 0.01, .period_s = 1})};
  for (const std::int64_t second : {std::int64_t{0}, std::int64_t{1}, kYearS}) {
    const auto volts = Render(half_sine, second * 25'000, 25'000);
    for (int n = 0; n < 25'000; ++n) {
      const bool is_open = n >= 2500 && n < 2750;
      ASSERT_NEAR(volts[n], is_open ? std::sin(std::numbers::pi * (n - 2500) / 250) : 0, is_open ? 1e-9 : 0) << n;
    }
  }

  // It opens at the samples 0.25, 10.75, 21.25 and so on, each time for 4.5 samples.
  const auto between = Render({WithGate(Sine{1000, 1, 90}, {1e-5, 18e-5, 42e-5})}, 0, 1000);
  for (int n = 0; n < 1000; ++n) {
    const double own = std::fmod(n - 0.25 + 10.5, 10.5);
    ASSERT_NEAR(between[n], own < 4.5 ? std::cos(2 * std::numbers::pi * own / 25) : 0, 1e-9) << n;
  }

  // Neither 0.1 nor its multiples are exact numbers.
  const auto noise = Render({WithGate(Noise{1, 7}, {.period_s = 0.1})}, 0, 100'000);
  const auto plain = Render({Noise{1, 7}}, 0, 2500);
  for (int n = 0; n < 100'000; ++n) ASSERT_EQ(noise[n], plain[n % 2500]) << n;

  const auto once = Render({WithGate(Dc{1}, {.start_s = 0.3}), WithGate(Dc{2}, {0.1, 0.2})}, 0, 10'000);
  for (int n = 0; n < 10'000; ++n) ASSERT_EQ(once[n], n < 2500 ? 0 : n < 7500 ? 2 : 1) << n;
}

TEST(Signals, ADecayCountsFromTheStartOrFromEachOpening) {
  Term term = Dc{1};
  term.decay_s = 0.1;
  EXPECT_NEAR(Render({term}, 0, 5000)[2500], 0.367879, 1e-6);
  EXPECT_EQ(Render({term}, 25'000 * 3600, 1)[0], 0);
  const auto volts = Render({WithGate(term, {.start_s = 0.00001, .period_s = 1}), Dc{2}}, 25'000, 5000);
  EXPECT_NEAR(volts[0], 2 + std::exp(-9.9999), 1e-9);
  EXPECT_NEAR(volts[2501], 2 + std::exp(-1.0003), 1e-9);
}

TEST(Signals, NoiseIsWhiteGaussianAndFixedByItsSeed) {
  constexpr int kCount = 200'000;
  std::vector<double> both = Render({Noise{0.5, 7}}, 0, kCount);
  const auto delayed = Render({Noise{0.5, 7, 0.002}}, 1050, 100);
  EXPECT_TRUE(std::equal(delayed.begin(), delayed.end(), both.begin() + 1000));

  const auto other = Render({Noise{0.5, 8}}, 0, kCount);
  both.insert(both.end(), other.begin(), other.end());
  const QString file = test::WriteFile(test::ScratchPath("noise"), platform::BytesOf(both).toByteArray());
  const auto figures = test::PythonNumbers(R"(
import sys, numpy as np
a, b = np.fromfile(sys.argv[1]).reshape(2, -1)
def correlation(x, y): return np.abs(np.fft.irfft(np.fft.rfft(x) * np.fft.rfft(y).conj())) / (x @ x)
print(a.mean(), a.std(), (a**4).mean() / a.var()**2, correlation(a, a)[1:].max(), correlation(a, b).max())
)",
                                           {file});
  EXPECT_NEAR(figures[0], 0, 0.005);
  EXPECT_NEAR(figures[1], 0.5, 0.005);
  EXPECT_NEAR(figures[2], 3, 0.05);
  EXPECT_LT(figures[3], 0.015);
  EXPECT_LT(figures[4], 0.015);
}

}  // namespace
}  // namespace qelora::simulator
