#include "analysis/crossspec/engine.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <cmath>
#include <numbers>
#include <random>

#include "platform/files.h"
#include "support/process.h"
#include "support/signals.h"

namespace qelora::crossspec {
namespace {

using analysis::CrossPoint;
using analysis::Integration;
using std::numbers::pi;

constexpr double kRateHz = 25'000;
constexpr int kLength = 2000;
constexpr int kLineOfTone = 80;

std::vector<float> Tone(double peak, double degrees, double offset = 0) {
  return test::SineBlock(kLength, 1000.0 / kRateHz, peak, degrees, offset);
}

CrossPoint MeasureTones(dsp::WindowKind window, Integration integration, double peak = 1) {
  Engine engine({.block_length = kLength, .rate_hz = kRateHz, .window = window, .integration = integration}, 1);
  for (int block = 1; block <= 10; ++block) {
    EXPECT_EQ(engine.ProcessBlockPair(Tone(peak, 0, 3), Tone(peak / 2, -60)), block == 10);
  }
  return engine.spectrum()[kLineOfTone];
}

TEST(Engine, ALaggingHalfToneReadsAlikeWithEveryWindow) {
  for (int code = 0; code <= 6; ++code) {
    SCOPED_TRACE(code);
    const CrossPoint point = MeasureTones(dsp::WindowKind{code}, Integration::kNone);
    EXPECT_NEAR(point.s11, 0.5, 1e-4);
    EXPECT_NEAR(point.s22, 0.125, 1e-4);
    EXPECT_NEAR(point.Modulus(), 0.25, 1e-4);
    EXPECT_NEAR(point.PhaseDegrees(), 60, 0.01);
  }
}

TEST(Engine, EachDerivativeScalesTheProductsByOmegaSquared) {
  constexpr double kPeak = 10'000;  // A whole range in millivolts: S11 · S22 then outgrows a float.
  const double omega = 2 * pi * 1000;
  for (int code = 0; code <= 4; ++code) {
    SCOPED_TRACE(code);
    const CrossPoint point = MeasureTones(dsp::WindowKind::kHann, Integration{code}, kPeak);
    EXPECT_NEAR(point.s11 / (kPeak * kPeak / 2 * std::pow(omega, 4 - 2 * code)), 1, 1e-4);
    EXPECT_NEAR(point.Coherence(), 1, 1e-5);
    EXPECT_NEAR(point.ResponseModulus(), 0.5, 1e-5);
  }
}

TEST(Engine, ASampleWithoutAFinitePowerLeavesNoTrace) {
  Engine engine({.block_length = kLength, .rate_hz = kRateHz, .averaging = analysis::Averaging::kExponential}, 0.1);
  const std::vector<float> tone = Tone(1, 0);
  std::vector<float> spoiled = tone;
  for (const float bad : {NAN, INFINITY, 1e25f}) {
    spoiled[700] = bad;
    EXPECT_FALSE(engine.ProcessBlockPair(spoiled, tone)) << bad;
    EXPECT_FALSE(engine.ProcessBlockPair(tone, spoiled)) << bad;
  }
  for (int block = 0; block < 10; ++block) engine.ProcessBlockPair(tone, tone);
  EXPECT_NEAR(engine.spectrum()[kLineOfTone].Modulus(), 0.5, 1e-4);
}

TEST(Engine, OwnNoiseIsThatOfEachSensorHoweverMuchTheyShare) {
  constexpr int kBlocks = 10;
  constexpr double kHannNoiseBins = 1.5;
  const double in_a_line = std::sqrt(kHannNoiseBins * 2 / kLength);
  // What the channels have in common by chance is taken for shared.
  const double expected = in_a_line * std::sqrt(1 - 1.0 / kBlocks);
  for (const float shared : {10.0f, 1000.0f}) {
    std::mt19937 random(1);
    std::normal_distribution<float> noise;
    Engine engine({.block_length = kLength, .rate_hz = kRateHz}, 0.1 * kBlocks);
    std::vector<float> x(kLength), y(kLength);
    for (int block = 0; block < kBlocks; ++block) {
      for (int i = 0; i < kLength; ++i) {
        const float common = shared * noise(random);
        x[i] = common + noise(random);
        y[i] = common + noise(random);
      }
      engine.ProcessBlockPair(x, y);
    }
    double power = 0;
    for (const float level : engine.spectrum().Curve(&CrossPoint::OwnNoise)) power += level * level / (kLength / 2);
    EXPECT_NEAR(std::sqrt(power) / expected, 1, 0.03) << shared;
  }
}

constexpr char kScipyJudge[] = R"(
import sys, numpy, scipy.signal
x, y = numpy.fromfile(sys.argv[1], 'f4').astype(float).reshape(2, -1)
window = scipy.signal.windows.hann(int(sys.argv[2]), sym=True)
csd = lambda a, b: scipy.signal.csd(a, b, window=window, nperseg=len(window), noverlap=0, scaling='spectrum')[1]
for s12, s11, s22 in zip(csd(x, y).conj(), csd(x, x).real, csd(y, y).real): print(s12.real, s12.imag, s11, s22)
)";

TEST(Engine, EqualsTheConjugateOfScipysCrossSpectrum) {
  constexpr int kBlocks = 4;
  for (const int length : {1024, 1333}) {
    std::mt19937 random(length);
    std::normal_distribution<float> noise;
    std::vector<float> samples(2 * kBlocks * length);
    const std::span x = std::span(samples).first(kBlocks * length), y = std::span(samples).last(kBlocks * length);
    for (std::size_t i = 0; i < x.size(); ++i) {
      x[i] = 1 + noise(random);
      y[i] = (i >= 3 ? x[i - 3] : 0) + noise(random);
    }
    Engine engine({.block_length = length, .rate_hz = kRateHz}, 0.1 * kBlocks);
    for (int i = 0; i < kBlocks; ++i) {
      engine.ProcessBlockPair(x.subspan(i * length, length), y.subspan(i * length, length));
    }

    const QTemporaryDir folder;
    const QString path = folder.filePath("samples");
    ASSERT_TRUE(platform::ReplaceFile(path, std::as_bytes(std::span(samples))));
    const std::vector<double> judge = test::PythonNumbers(kScipyJudge, {path, QString::number(length)});

    ASSERT_EQ(engine.spectrum().Points(), length / 2);
    ASSERT_GE(judge.size(), 4 * (length / 2));
    const double tolerance = 1e-4 / length;
    for (int line = 1; line < length / 2; ++line) {
      const CrossPoint point = engine.spectrum()[line];
      const double ours[] = {point.Real(), point.Imaginary(), point.s11, point.s22};
      for (int i = 0; i < 4; ++i) ASSERT_NEAR(ours[i], judge[4 * line + i], tolerance) << length << " " << line;
    }
  }
}

}  // namespace
}  // namespace qelora::crossspec
