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
