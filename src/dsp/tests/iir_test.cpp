#include <gmock/gmock.h>

#include <complex>
#include <numbers>

#include "dsp/iir/band.h"
#include "dsp/iir/calculus.h"
#include "dsp/iir/envelope.h"
#include "dsp/iir/octave.h"
#include "dsp/iir/onset.h"
#include "dsp/iir/weighting.h"
#include "dsp/statistics.h"
#include "dsp/tests/judge.h"
#include "support/signals.h"

namespace qelora::dsp {
namespace {

using enum FilterType;
using enum OctaveFraction;
using enum WeightingKind;
using std::numbers::pi;

template <typename Filter>
Filter At(const double& rate_hz) {
  Filter filter;
  filter.SetSampleFreq(&rate_hz);
  return filter;
}
template <typename Filter>
Filter At(const double&&) = delete;

template <typename Filter>
std::vector<double> Filtered(Filter& filter, std::vector<double> samples) {
  EXPECT_TRUE(filter.FilterInPlace(samples));
  return samples;
}

/// The steady gain at a frequency: the answers to a sine and to a cosine are its two components.
template <typename Filter>
double Gain(const Filter& filter, double hz, double rate_hz, double settling_s) {
  const auto answer = [&](double phase) {
    std::vector<double> tone(static_cast<std::size_t>(settling_s * rate_hz));
    for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = std::sin(2 * pi * hz * i / rate_hz + phase);
    Filter copy = filter;
    return Filtered(copy, tone).back();
  };
  return std::hypot(answer(0), answer(pi / 2));
}

template <typename Filter>
double GainDb(const Filter& filter, double hz, double rate_hz, double settling_s = 0.5) {
  return 20 * std::log10(Gain(filter, hz, rate_hz, settling_s));
}

/// Filters `input` in blocks of ever other lengths, and appends the output to `results`.
template <typename Filter>
void AppendFiltered(Filter& filter, const std::vector<float>& input, std::vector<double>& results) {
  results.insert(results.end(), input.begin(), input.end());
  std::span rest = std::span(results).last(input.size());
  for (std::size_t length = 0; !rest.empty(); length = 3 * length + 1) {
    const std::span block = rest.first(std::min(length, rest.size()));
    ASSERT_TRUE(filter.FilterInPlace(block));
    rest = rest.subspan(block.size());
  }
}

TEST(MemoryOf, IsWhenAnExponentialHasFallenToOnePercent) {
  constexpr double kPole = 0.9995;
  const Biquad low_pass{.b0 = 1 - kPole, .a1 = -kPole};
  const Biquad high_pass{.b0 = 1, .b1 = -1, .a1 = -kPole};
  const auto memory = [](std::vector<Biquad> sections) {
    return MemoryOf(
        [filter = Cascade(sections)](std::span<double> samples) mutable { filter.Process(samples, samples); });
  };
  const double expected = std::log(0.01) / std::log(kPole);
  EXPECT_NEAR(memory({low_pass}), expected, 0.03 * expected);
  // Half of the answer's sum is the impulse itself.
  EXPECT_NEAR(memory({high_pass}), std::log(0.02) / std::log(kPole), 0.03 * expected);
  EXPECT_EQ(memory({}), 0);
}

TEST(Butterworth, LowPassHasItsCornerAndSlope) {
  const double rate_hz = 25'000;
  auto filter = At<CIirFiltrInternalDouble>(rate_hz);
  ASSERT_TRUE(filter.Create(kLowPass, 1000));
  EXPECT_NEAR(GainDb(filter, 1000, rate_hz), -3.01, 0.005);
  EXPECT_NEAR(GainDb(filter, 2000, rate_hz), -49.3, 0.05);
}

TEST(Butterworth, AgreesWithScipyHoweverTheInputIsCut) {
  const double rate_hz = 50'000;
  const std::vector<float> input = test::UniformNoise(6000);
  std::vector<double> actual;
  auto filter = At<CIirFiltrInternalDouble>(rate_hz);
  for (const FilterType type : {kLowPass, kHighPass}) {
    for (const double cutoff_hz : {0.01, 10.0, 1000.0, 2000.0, 5000.0, 12'000.0, 24'000.0, 30'000.0}) {
      ASSERT_TRUE(filter.Create(type, cutoff_hz));
      AppendFiltered(filter, input, actual);
    }
  }
  auto band = At<CIirFiltrBandDouble>(rate_hz);
  for (const FilterType type : {kBandPass, kBandStop}) {
    for (const auto& [low_hz, high_hz] : {std::pair{1000, 5000}, {0, 5000}, {1000, 0}, {0, -1}}) {
      ASSERT_TRUE(band.SetBand(low_hz, high_hz, type));
      AppendFiltered(band, input, actual);
    }
  }
  band.set_joins_narrow_pass(true);
  for (const auto& [low_hz, high_hz] : {std::pair{1000, 5000}, {1000, 1100}, {10'000, 13'000}}) {
    ASSERT_TRUE(band.SetBand(low_hz, high_hz));
    AppendFiltered(band, input, actual);
  }
  EXPECT_TRUE(AllNear(actual, Judge(input, R"(
from scipy.signal import butter, sosfilt
orders = {0.1: 2, 10: 4, 1000: 6, 2000: 8, 5000: 10, 12000: 12, 24000: 8, 24999.9: 2}
def run(kind, hz, x=x): return sosfilt(butter(orders[hz], hz, kind, fs=50000, output='sos'), x)
results += [run(kind, hz) for kind in ('low', 'high') for hz in orders]
results += [run('low', 5000, run('high', 1000)), run('low', 5000), run('high', 1000), x]
stop = sosfilt(butter(6, [1000, 5000], 'stop', fs=50000, output='sos'), x)
results += [stop, run('high', 5000), run('low', 1000), x, run('low', 5000, run('high', 1000))]
results += [sosfilt(butter(order, edges, 'band', fs=50000, output='sos'), x)
            for order, edges in ((4, [1000, 1100]), (10, [10000, 13000]))])"),
                      1e-9));
}

TEST(Butterworth, SinglePrecisionHasItsOwnLimitsAndOrders) {
  const float rate_hz = 1000;
  CIirFiltrBand band;
  ASSERT_TRUE(band.SetSampleFreq(&rate_hz));
  EXPECT_FLOAT_EQ(band.ClampFrequency(1e-7f), 0.04f);
  EXPECT_FLOAT_EQ(band.ClampFrequency(1e7f), 499.96f);
  EXPECT_EQ(band.ClampFrequency(-1), 0);
  ASSERT_TRUE(band.SetBand(5, 150));
  const std::vector<float> input = test::UniformNoise(3000);
  std::vector<float> output(input.size());
  ASSERT_TRUE(band.Filter(input, output));
  EXPECT_TRUE(AllNear(output, Judge(input, R"(
from scipy.signal import butter, sosfilt
results.append(sosfilt(np.vstack([butter(2, 0.01, 'high', output='sos'), butter(8, 0.3, output='sos')]), x)))"),
                      3e-7));
}

TEST(Filter, ThatIsNotReadyLeavesSamplesAlone) {
  double rate_hz = 1000;
  auto filter = At<CIirFiltrInternalDouble>(rate_hz);
  EXPECT_FALSE(filter.ReCreate());
  for (const auto& [type, cutoff_hz] : {std::pair{kBandPass, 10.0}, {kLowPass, 0.0}, {kHighPass, std::nan("")}}) {
    ASSERT_TRUE(filter.Create(kLowPass, 10));
    EXPECT_FALSE(filter.Create(type, cutoff_hz));
    std::vector<double> samples{1};
    EXPECT_FALSE(filter.FilterInPlace(samples));
    EXPECT_EQ(samples[0], 1);
  }
  EXPECT_FALSE(At<CIirFiltrBandDouble>(rate_hz).SetBand(1, 10, kLowPass));
  EXPECT_FALSE(At<CIirFiltrSimpleDouble>(rate_hz).Create(kDcRemoval));
  EXPECT_FALSE(At<CIirFiltrNoDCDouble>(rate_hz).Create(kIntegral));
  EXPECT_FALSE(At<CIirFiltrSmartIntDouble>(rate_hz).SetMode(kIntegral));
  EXPECT_FALSE(At<CIirFreqCorrectionDouble>(rate_hz).SetKind(static_cast<WeightingKind>(16)));
  EXPECT_FALSE(At<CIirFreqCorrectionDouble>(rate_hz).SetKind(static_cast<WeightingKind>(-1)));
  EXPECT_FALSE(At<CIirOctaveDouble>(rate_hz).SetFraction(static_cast<OctaveFraction>(2), 100));
  rate_hz = 0;
  EXPECT_FALSE(filter.SetSampleFreq(&rate_hz));
  EXPECT_FALSE(At<CIirFiltrSimpleDouble>(rate_hz).Create(kIntegral));
}

TEST(Filter, ReCreateForgetsNanAndFollowsTheRate) {
  double rate_hz = 50'000;
  auto band = At<CIirFiltrBandDouble>(rate_hz);
  ASSERT_TRUE(band.SetBand(0, 1000));
  Filtered(band, {std::nan("")});
  rate_hz = 10'000;
  ASSERT_TRUE(band.ReCreate());
  EXPECT_NEAR(GainDb(band, 1000, rate_hz), -3.01, 0.005);
  rate_hz = 1000;
  ASSERT_TRUE(band.ReCreate());
  EXPECT_DOUBLE_EQ(band.low_pass().frequency(), 499.998);
}

TEST(Filter, DecaysToZeroAndNotToDenormals) {
  const double rate_hz = 25'000;
  auto band = At<CIirFiltrBandDouble>(rate_hz);
  ASSERT_TRUE(band.SetBand(100, 1000));
  Filtered(band, {1});
  const std::vector<double> tail = Filtered(band, std::vector<double>(500'000));
  EXPECT_EQ(MinMax(std::span(tail).last(250'000)).Peak(), 0);
}

TEST(Envelope, FollowsTheRmsAndNeverTurnsIntoNan) {
  const double rate_hz = 1000;
  auto envelope = At<CIirFiltrEnvelopeDouble>(rate_hz);
  ASSERT_TRUE(envelope.SetTimeConstant(0.1));
  EXPECT_NEAR(Filtered(envelope, std::vector<double>(2000, 9)).back(), 3, 1e-9);
  EXPECT_THAT(Filtered(envelope, std::vector<double>(500)), testing::Each(testing::Ge(0)));
  // Two second-order sections are 6 dB down at 10 Hz, so a swing of 0.2 in the square becomes 0.1.
  std::vector<double> squares(3000);
  for (std::size_t i = 0; i < squares.size(); ++i) squares[i] = 1 + 0.2 * std::cos(2 * pi * 10 * i / rate_hz);
  const std::vector<double> swing = Filtered(envelope, squares);
  EXPECT_NEAR(MinMax(std::span(swing).last(100)).max, std::sqrt(1.1), 1e-6);

  EXPECT_DOUBLE_EQ(envelope.ClampTimeConstant(4e6), 500);
  EXPECT_DOUBLE_EQ(envelope.ClampTimeConstant(0), 1 / 499.998);
  EXPECT_TRUE(std::isinf(envelope.ClampTimeConstant(-1)));
  EXPECT_TRUE(envelope.SetTimeConstant(0));
  EXPECT_FALSE(envelope.enabled());
}

TEST(Calculus, SimpleSectionsDifferentiateAndIntegrate) {
  const double rate_hz = 100;
  const double g = 9807.000160217285;
  const struct {
    FilterType type;
    std::vector<double> input, expected;
  } cases[] = {
      {kPassThrough, {1, 2, 3}, {1, 2, 3}},
      {kFirstDerivative, {0, 1, 2, 3}, {0, 50, 100, 100}},
      {kSecondDerivative, {0, 1, 4, 9}, {0, 1e4, 2e4, 2e4}},
      {kIntegral, {1, 1, 1}, {0.005, 0.015, 0.025}},
      {kIntegralOfG, {1, 1}, {0.005 * g, 0.015 * g}},
      {kIntegralOfMetres, {1, 1}, {5, 15}},
  };
  auto filter = At<CIirFiltrSimpleDouble>(rate_hz);
  for (const auto& [type, input, expected] : cases) {
    ASSERT_TRUE(filter.Create(type));
    EXPECT_TRUE(AllNear(Filtered(filter, input), expected, 1e-10)) << static_cast<int>(type);
  }
}

TEST(Calculus, DcRemovalHasItsCornerAtEveryRate) {
  for (const auto& [rate_hz, corner_hz] : {std::pair{100.0, 1.0 / 30}, {10'000.0, 0.1}, {100'000.0, 0.25}}) {
    auto filter = At<CIirFiltrNoDCDouble>(rate_hz);
    ASSERT_TRUE(filter.Create(kDcRemoval));
    EXPECT_NEAR(Gain(filter, corner_hz, rate_hz, 4 / corner_hz), 0.5, 1e-5);
  }
}

TEST(Calculus, ChainsIntegrateWithoutDrift) {
  const double rate_hz = 5000;
  const double omega = 2 * pi * 10;
  const std::pair<FilterType, double> cases[] = {
      {kSingleChain, 1 / omega},
      {kSingleChainOfG, 9807 / omega},
      {kSingleChainOfMetres, 1000 / omega},
      {kDoubleChain, 1 / omega / omega},
      {kDoubleChainOfG, 9807 / omega / omega},
      {kDoubleChainOfMetres, 1000 / omega / omega},
  };
  std::vector<double> biased_tone(900'000);
  for (std::size_t i = 0; i < biased_tone.size(); ++i) biased_tone[i] = 0.1 + std::sin(omega * i / rate_hz);
  auto chain = At<CIirFiltrSmartIntDouble>(rate_hz);
  for (const auto& [type, amplitude] : cases) {
    ASSERT_TRUE(chain.SetMode(type));
    const std::vector<double> output = Filtered(chain, biased_tone);
    EXPECT_NEAR(MinMax(std::span(output).last(500)).Peak() / amplitude, 1, 1e-3) << static_cast<int>(type);
  }
}

TEST(Weighting, VibrationMatchesTheTablesOfIso8041) {
  const struct {
    WeightingKind kind;
    double rate_hz, hz, factor;
  } cases[] = {
      {kWb, 2500, 1, 0.3853},    {kWb, 2500, 6.31, 1.054},   {kWc, 2500, 10, 0.7776}, {kWd, 2500, 1, 1.011},
      {kWd, 2500, 10, 0.2017},   {kWe, 2500, 1, 0.8798},     {kWf, 100, 0.1, 0.6951}, {kWf, 100, 0.3981, 0.3843},
      {kWh, 10'000, 10, 0.9514}, {kWh, 10'000, 100, 0.1602}, {kWj, 2500, 1, 0.4844},  {kWk, 2500, 1, 0.4825},
      {kWk, 2500, 6.31, 1.054},  {kWm, 2500, 1, 0.8329},     {kWm, 2500, 10, 0.4941}, {kFh, 10'000, 6.31, 0.7071},
      {kFk, 2500, 100, 0.7071},  {kFm, 2500, 0.8, 0.7071},
  };
  for (const auto& [kind, rate_hz, hz, factor] : cases) {
    auto filter = At<CIirFreqCorrectionDouble>(rate_hz);
    ASSERT_TRUE(filter.SetKind(kind));
    const double settling_s = kind == kWf ? 100 : 10;
    EXPECT_NEAR(Gain(filter, hz, rate_hz, settling_s) / factor, 1, kind == kWf ? 0.007 : 0.002)
        << static_cast<int>(kind) << " at " << hz;
  }
}

/// The gain at many frequencies, from the answer to an impulse.
std::vector<double> GainsDb(CIirFreqCorrectionDouble& filter, double rate_hz, std::span<const double> frequencies_hz) {
  std::vector<double> impulse(static_cast<std::size_t>(rate_hz));
  impulse[0] = 1;
  const std::vector<double> answer = Filtered(filter, std::move(impulse));
  std::vector<double> gains;
  for (const double hz : frequencies_hz) {
    const std::complex<double> turn = std::polar(1.0, -2 * pi * hz / rate_hz);
    std::complex<double> sum, phase = 1;
    for (const double sample : answer) {
      sum += sample * phase;
      phase *= turn;
    }
    gains.push_back(20 * std::log10(std::abs(sum)));
  }
  return gains;
}

TEST(Weighting, FollowsTheStandardsUpToFourTenthsOfAnyRate) {
  // The poles in Hz that IEC 61672 gives for A and C, those of B and D, and the corners that ISO 8041 gives for Wh.
  const std::vector<double> answer = Judge({}, R"(
third_octaves = 1000 * 10 ** (np.arange(-20, 14) / 10)
s = 1j * third_octaves
c = s**2 / (s + 20.598997)**2 / (s + 12194.217)**2
a = c * s**2 / (s + 107.65265) / (s + 737.86223)
b = c * s / (s + 158.48932)
d = s * (s**2 + 1039.6 * s + 1037918.48) / (s**2 + 3424 * s + 9837328) / (s + 282.7) / (s + 1160)
low, high, step = s / 10**0.8, s / 10**3.1, s / (100 / 2 / np.pi)
wh = low**2 / (1 + 2**0.5 * low + low**2) / (1 + 2**0.5 * high + high**2) * (1 + step) / (1 + step / 0.64 + step**2)
results = [third_octaves] + [20 * np.log10(np.abs(curve / curve[20])) for curve in (a, b, c, d)]
results.append(20 * np.log10(np.abs(wh))))");
  constexpr std::size_t kCount = 34;
  for (const double rate_hz : {8000.0, 10'000.0, 25'000.0, 33'333.0, 48'000.0, 58'125.0, 100'000.0}) {
    auto filter = At<CIirFreqCorrectionDouble>(rate_hz);
    const auto count =
        std::ranges::count_if(std::span(answer).first(kCount), [&](double hz) { return hz <= 0.4 * rate_hz; });
    const std::span frequencies_hz(answer.data(), count);
    for (const auto& [kind, row] : {std::pair{kA, 1}, {kB, 2}, {kC, 3}, {kD, 4}, {kWh, 5}}) {
      ASSERT_TRUE(filter.SetKind(kind));
      const std::span expected_db(answer.data() + row * kCount, count);
      EXPECT_TRUE(AllNear(GainsDb(filter, rate_hz, frequencies_hz), expected_db, 0.2)) << row << " at " << rate_hz;
    }
  }
}

TEST(Weighting, RefusesACornerAboveNyquistUnlessItIsALowPass) {
  double rate_hz = 500;
  auto filter = At<CIirFreqCorrectionDouble>(rate_hz);
  EXPECT_FALSE(filter.SetKind(kA));
  EXPECT_TRUE(filter.SetKind(kC));
  rate_hz = 25;
  EXPECT_FALSE(filter.SetKind(kWk));
  EXPECT_TRUE(filter.SetKind(kWd));
}

TEST(Weighting, EveryKindIsStableOrRefusedAtEveryRate) {
  const std::vector<float> noise = test::UniformNoise(100'000);
  for (const double rate_hz :
       {1.0, 10.0, 25.0, 100.0, 200.0, 2500.0, 5000.0, 20'000.0, 24'400.0, 25'000.0, 500'000.0}) {
    for (int kind = 0; kind <= static_cast<int>(kD); ++kind) {
      auto filter = At<CIirFreqCorrectionDouble>(rate_hz);
      if (!filter.SetKind(static_cast<WeightingKind>(kind))) {
        EXPECT_LT(rate_hz, 20'000) << kind;
        continue;
      }
      // The noise has a mean square of 1/3, and no weighting amplifies by more than 12 dB.
      EXPECT_LT(SumOfSquares(Filtered(filter, {noise.begin(), noise.end()})) / noise.size(), 16.0 / 3)
          << kind << " at " << rate_hz;
    }
  }
}

TEST(Octave, SnapsToANominalCentreThatTheRateAllows) {
  const struct {
    double rate_hz;
    OctaveFraction fraction;
    double asked_hz, centre_hz;
  } cases[] = {
      {50'000, kOctave, 1000, 1000},
      {50'000, kOctave, 300, 1000},
      {50'000, kOctave, 20'000, 16'000},
      {50'000, kThirdOctave, 100, 630},
      {50'000, kThirdOctave, 30'000, 20'000},
      {25'000, kThirdOctave, 315, 315},
      {45'000, kThirdOctave, 20'000, 16'000},
      {100, kOctave, 5, 4},
      {100, kThirdOctave, 5, 5},
      {100, kOctave, 0, 0},
      {2, kOctave, 1, 0},
  };
  for (const auto& [rate_hz, fraction, asked_hz, centre_hz] : cases) {
    auto filter = At<CIirOctaveDouble>(rate_hz);
    EXPECT_EQ(filter.SetFraction(fraction, asked_hz), centre_hz > 0);
    EXPECT_EQ(filter.centre(), centre_hz) << asked_hz << " at " << rate_hz;
  }
}

TEST(Octave, AgreesWithScipysEllipticFilters) {
  const double rate_hz = 50'000;
  const std::vector<float> input = test::UniformNoise(6000);
  std::vector<double> actual;
  auto filter = At<CIirOctaveDouble>(rate_hz);
  for (const auto& [fraction, hz] : {std::pair{kOctave, 1000}, {kOctave, 16'000}, {kThirdOctave, 630}}) {
    ASSERT_TRUE(filter.SetFraction(fraction, hz));
    AppendFiltered(filter, input, actual);
  }
  EXPECT_TRUE(AllNear(actual, Judge(input, R"(
from scipy.signal import ellip, sosfilt
for r, db, hz in (2 ** 0.5, 70, 1000), (2 ** 0.5, 70, 16000), (2 ** (1 / 6), 80, 630):
    edges = (hz * r, 'low'), (hz / r, 'high')
    results.append(sosfilt(np.vstack([ellip(8, 0.1, db, *e, fs=50000, output='sos') for e in edges]), x)))"),
                      1e-6));

  ASSERT_TRUE(filter.SetFraction(kThirdOctave, 1000));
  EXPECT_LT(GainDb(filter, 500, rate_hz), -80);
  EXPECT_LT(GainDb(filter, 2000, rate_hz), -80);
}

TEST(Cascade, ChannelsTogetherGiveWhatEachGivesAlone) {
  // Whole groups, part of one, a lone channel, and more sections than the lanes take at once.
  std::vector<Cascade> together;
  for (const auto& [channels, sections] : {std::pair{13, 3}, {1, 2}, {4, 19}, {3, 0}}) {
    for (int i = 0; i < channels; ++i) {
      together.emplace_back(std::vector(sections, Biquad{0.3, 0.2, 0.1 + 0.01 * i, -0.9, 0.5}));
    }
  }
  std::vector<Cascade> alone = together;
  const std::vector<float> noise = test::GaussianNoise(2000);
  for (const std::size_t length : {1, 0, 1027, 6}) {
    std::vector<std::vector<double>> blocks;
    std::vector<Cascade::Channel> channels;
    for (std::size_t i = 0; i < together.size(); ++i) {
      blocks.emplace_back(noise.begin() + 7 * i, noise.begin() + 7 * i + length + (i == 9));
      channels.push_back({&together[i], blocks.back()});
    }
    std::vector<std::vector<double>> expected = blocks;
    Cascade::ProcessTogether(channels);
    for (std::size_t i = 0; i < alone.size(); ++i) {
      alone[i].Process(expected[i], expected[i]);
      EXPECT_TRUE(AllNear(blocks[i], expected[i], 0)) << "channel " << i << ", length " << length;
    }
  }
}

}  // namespace
}  // namespace qelora::dsp
