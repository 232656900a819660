#include <gmock/gmock.h>

#include <limits>
#include <thread>

#include "dsp/fft.h"
#include "dsp/power.h"
#include "dsp/tests/judge.h"
#include "dsp/window.h"
#include "support/signals.h"

namespace qelora::dsp {
namespace {

using testing::ElementsAre;
using testing::FloatEq;
using testing::IsNan;

std::span<float> Parts(std::span<std::complex<float>> values) {
  return {reinterpret_cast<float*>(values.data()), 2 * values.size()};
}

TEST(Fft, AgreesWithNumpyAndInvertsItself) {
  for (const std::size_t length : {1, 1009, 2000, 2048, 125'000}) {
    SCOPED_TRACE(length);
    const double tolerance = 2e-6 * std::sqrt(length);
    const std::vector<float> samples = test::UniformNoise(length);
    RealFft real(length);
    std::ranges::copy(samples, real.Samples().begin());
    EXPECT_TRUE(AllNear(Parts(real.Forward()), Judge(samples, "results.append(np.fft.rfft(x))"), tolerance));
    std::ranges::fill(real.Samples(), 0);
    EXPECT_TRUE(AllNear(real.Inverse(), samples, 2e-6));

    const std::vector<float> pairs = test::UniformNoise(2 * length);
    ComplexFft complex(length);
    std::ranges::copy(pairs, Parts(complex.Samples()).begin());
    EXPECT_TRUE(
        AllNear(Parts(complex.Forward()), Judge(pairs, "results.append(np.fft.fft(x.view(complex)))"), tolerance));
    std::ranges::fill(complex.Samples(), 0);
    EXPECT_TRUE(AllNear(Parts(complex.Inverse()), pairs, 2e-6));
  }
}

TEST(Fft, IsPlannedInManyThreadsAtOnce) {
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([] {
      for (std::size_t length = 100; length < 140; ++length) {
        RealFft fft(length);
        std::ranges::fill(fft.Samples(), 1);
        EXPECT_NEAR(fft.Forward()[0].real(), length, 1e-3);
      }
    });
  }
}

TEST(Window, AgreesWithScipy) {
  using enum WindowKind;
  std::vector<float> actual;
  for (const std::size_t length : {7, 2000}) {
    for (const auto kind : {kRectangular, kHann, kHamming, kBlackmanOptimal, kBartlett, kBlackmanStandard, kKaiser}) {
      const Window window(kind, length);
      actual.resize(actual.size() + length, 4);
      window.Apply(std::span(actual).last(length), std::span(actual).last(length), 3);
      actual.push_back(window.Mean());
      actual.push_back(window.NoiseBandwidth());
    }
  }
  EXPECT_TRUE(AllNear(actual, Judge({}, R"(
from scipy.signal import windows as w
for n in 7, 2000:
    a = (np.sin(np.pi / (n - 1)) / np.sin(2 * np.pi / (n - 1))) ** 2
    optimal = w.general_cosine(n, [(1 - a) / 2, 0.5, a / 2])
    for v in w.boxcar(n), w.hann(n), w.hamming(n), optimal, w.bartlett(n), w.blackman(n), w.kaiser(n, np.pi):
        results += [v, np.array([v.mean(), (v * v).mean() / v.mean() ** 2])])"),
                      3e-7));
}

TEST(Window, IsRectangularWhereItCannotBeAnythingElse) {
  EXPECT_THAT(Window(WindowKind::kHann, 2).Weights(), ElementsAre(1, 1));
  EXPECT_EQ(Window(static_cast<WindowKind>(99), 64).NoiseBandwidth(), 1);
}

TEST(Power, GivesLevelsAndThePhaseByWhichTheFirstSignalLeads) {
  const std::vector<std::complex<float>> x{{3, 4}, {0, 2}, {3e30f, 4e30f}};
  std::vector<float> power(2);
  Power(x, power);
  EXPECT_THAT(power, ElementsAre(25, 4));
  std::vector<std::complex<float>> cross(2);
  CrossPower(x, std::vector<std::complex<float>>{{1, 2}, {1, 0}}, cross);
  EXPECT_THAT(cross, ElementsAre(std::complex(11.0f, -2.0f), std::complex(0.0f, 2.0f)));
}

TEST(Decibels, HaveFloatPrecisionOverTheWholeRange) {
  std::vector<float> power;
  for (double value = 2e-45; value < 3e38; value *= 1.001) power.push_back(static_cast<float>(value));
  std::vector<float> decibels(power.size());
  PowerToDecibels(power, decibels);
  for (std::size_t i = 0; i < power.size(); ++i) {
    const double exact = 10 * std::log10(static_cast<double>(power[i]));
    ASSERT_NEAR(decibels[i], exact, 3e-7 * std::abs(exact)) << power[i];
  }
}

TEST(Decibels, HonourReferenceFloorAndMissingData) {
  using Limits = std::numeric_limits<float>;
  std::vector<float> levels{1, 0, -1, Limits::infinity(), Limits::quiet_NaN()};
  PowerToDecibels(levels, levels, 0.001, 1e-20f);
  EXPECT_THAT(levels, ElementsAre(60, FloatEq(-140), FloatEq(-140), Limits::infinity(), IsNan()));
  std::vector<float> silence{0};
  PowerToDecibels(silence, silence);
  EXPECT_EQ(silence[0], -Limits::infinity());
}

}  // namespace
}  // namespace qelora::dsp
