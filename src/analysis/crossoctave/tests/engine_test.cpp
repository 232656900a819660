#include "analysis/crossoctave/engine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace qelora::crossoctave {
namespace {

using namespace analysis;

constexpr double kRateHz = 25'000;
constexpr int kBandOfTone = 40;
constexpr double kToneOmega = 2 * std::numbers::pi * 1000;

/// An engine in thirds whose two channels are the same 1000 Hz tone of RMS 1.
struct ToneEngine {
  ToneEngine(Integration integration, Averaging averaging, double averaging_s)
      : engine(bank, integration, {averaging, averaging_s, kBandStepSeconds}) {
    for (int i = 0; float& sample : tone[0]) sample = std::numbers::sqrt2 * std::sin(kToneOmega * i++ / kRateHz);
  }
  bool Step() { return engine.ProcessCrossStep(tone, tone); }

  BandBank bank = BandBank::Build(BandFraction::kThird, kRateHz, BandUse::kCrossSpectrum).value();
  DecadeBlocks tone = bank.NewBlocks();
  Engine engine;
};

TEST(Engine, EachDerivativeMultipliesAllPowersByOmegaSquared) {
  for (const auto& [integration, exponent] : {std::pair{Integration::kSecondDerivative, 4},
                                              {Integration::kDerivative, 2},
                                              {Integration::kNone, 0},
                                              {Integration::kIntegral, -2},
                                              {Integration::kDoubleIntegral, -4}}) {
    ToneEngine tone(integration, Averaging::kLinear, 0.1);
    ASSERT_TRUE(tone.Step());
    const CrossBands& average = tone.engine.average();
    for (const auto* powers : {&average.magnitude, &average.first, &average.second, &average.real}) {
      EXPECT_NEAR(powers->at(kBandOfTone) / std::pow(kToneOmega, exponent), 1, 1e-3) << exponent;
    }
  }
}

TEST(Engine, ALinearAverageOfFourSecondsTakesFortyStepsEachTime) {
  ToneEngine tone(Integration::kNone, Averaging::kLinear, 4);
  for (int step = 1; step <= 80; ++step) ASSERT_EQ(tone.Step(), step % 40 == 0) << step;
  EXPECT_NEAR(tone.engine.average().first[kBandOfTone], 1, 1e-3);
}

TEST(Engine, AnExponentialAverageGoesOnAcrossAGapAndASampleThatIsNoNumber) {
  ToneEngine tone(Integration::kNone, Averaging::kExponential, 0.1);
  for (int step = 0; step < 5; ++step) ASSERT_TRUE(tone.Step());
  for (const float sample : {NAN, INFINITY}) {
    DecadeBlocks spoilt = tone.tone;
    spoilt[0][1000] = sample;
    ASSERT_TRUE(tone.engine.ProcessCrossStep(tone.tone, spoilt));
    EXPECT_NEAR(tone.engine.average().first[kBandOfTone], 1, 1e-3);
    ASSERT_TRUE(tone.Step());
    EXPECT_NEAR(tone.engine.average().second[kBandOfTone], 1, 1e-3);
  }
}

TEST(Engine, AnExponentialAverageReachesNineTenthsInItsTime) {
  ToneEngine tone(Integration::kNone, Averaging::kExponential, 1);
  for (int step = 0; step < 10; ++step) ASSERT_TRUE(tone.Step());
  EXPECT_NEAR(tone.engine.average().magnitude[kBandOfTone], 0.9, 1e-3);
}

}  // namespace
}  // namespace qelora::crossoctave
