#include <gmock/gmock.h>

#include <limits>

#include "analysis/modalscope/figures.h"
#include "analysis/modalscope/resonances.h"
#include "analysis/modalscope/result_files.h"
#include "analysis/modalscope/tests/fixture.h"
#include "analysis/modalscope/units.h"

namespace qelora::modalscope {
namespace {

using testing::ElementsAre;

TEST(Units, IntegralsAndRatiosFollowThePowersOfSeconds) {
  const std::pair<QString, QString> products[] = {{"g", "м/с"},     {"В", "В*c"}, {"м*c", "м*c^2"}, {"м*c^2", "м*c^3"},
                                                  {"м/c^2", "м/c"}, {"м/c", "м"}, {"м/c^3", "мg"}};
  for (const auto& [unit, product] : products) EXPECT_EQ(MultiplyUnit(unit, "c"), product);
  const std::array<QString, 3> ratios[] = {{"В", "В", ""},        {"м/с", "Н", "м/с/(Н)"}, {"Н", "В", "Н/В"},
                                           {"g", "c", "м/с^3"},   {"м/c^2", "c", "м/c^3"}, {"м/c", "c", "м/c^2"},
                                           {"м*c^2", "c", "м*c"}, {"м*c", "c", "м"}};
  for (const auto& [numerator, denominator, ratio] : ratios) EXPECT_EQ(DivideUnit(numerator, denominator), ratio);
}

TEST(ResultFiles, AChannelsNameStaysInItsColumn) {
  const Source source{.channels = {{{.name = "Стол\nверх", .unit = "g"}, {.name = "a\tb", .unit = "g"}}}};
  const QStringList lines = WaveformText(source, {.samples = {{{1}, {2}}}}).split('\n');
  EXPECT_EQ(lines.value(6), "Время\tСтол верх\ta b");
}

TEST(Sizes, StayBetweenTenSamplesAndHalfTheRing) {
  const struct {
    float rate_hz;
    int decade;
    double asked_s, interval_s;
    int block, capture;
  } cases[] = {
      {1000, 0, 0.1, 0.1, 200, 100},        {1000, 0, 0.001, 0.01, 200, 10}, {50'000, 0, 20, 2.5, 125'000, 125'000},
      {50'000, 1, 20, 2.5, 12'500, 12'500}, {25'000, 7, 1, 4, 10, 10},       {1e6, 0, 0.01, 0.01, 125'000, 10'000}};
  for (const auto& c : cases) {
    const frame::ChannelList channels({{.id = 1, .rate_hz = c.rate_hz}});
    Settings settings{.interval_s = c.asked_s, .decade = c.decade};
    Validate(settings, channels);
    EXPECT_DOUBLE_EQ(settings.interval_s, c.interval_s);
    EXPECT_EQ(ConfigureBlock(settings, channels).block, c.block);
    EXPECT_EQ(ConfigureBlock(settings, channels).capture, c.capture);
  }
}

TEST(Sizes, StayWithinHalfTheRingOfAFasterMeasuredChannel) {
  const frame::ChannelList channels({{.id = 1, .rate_hz = 50'000}, {.id = 2, .rate_hz = 250'000}});
  const std::tuple<int, double, int> cases[] = {{0, 0.5, 25'000}, {1, 1, 5000}};
  for (const auto& [decade, interval_s, capture] : cases) {
    Settings settings{.channels = {0, 1}, .interval_s = 20, .decade = decade};
    Validate(settings, channels);
    EXPECT_DOUBLE_EQ(settings.interval_s, interval_s);
    EXPECT_EQ(ConfigureBlock(settings, channels).capture, capture);
  }
}

TEST(Pulse, ATriangleOnAnOffsetGivesItsGeometry) {
  // It rises for 100 ms and falls for 200 ms, after a dip. The capture is a tenth of the channel's rate.
  std::vector<float> capture(2000, 5);
  capture[800] = 4;
  for (int i = 0; i < 100; ++i) capture[1000 + i] += 0.08 * i;
  for (int i = 0; i < 200; ++i) capture[1100 + i] += 8 - 0.04 * i;
  const PulseParameters pulse = ComputePulseParameters(capture, 5, {.rate_hz = 1000, .full_rate_hz = 10'000});
  EXPECT_EQ(pulse.amplitude, 8);
  EXPECT_EQ(pulse.dip, -1);
  EXPECT_NEAR(pulse.width50_ms, 151, 1);
  EXPECT_NEAR(pulse.width10_ms, 271, 1);
  EXPECT_NEAR(pulse.width0_ms, 300, 1);
  EXPECT_NEAR(pulse.rise_ms, 97, 1);
  EXPECT_NEAR(pulse.fall_ms, 194, 1);
  EXPECT_NEAR(pulse.integral, 1.2, 0.002);
  // The area times the way from its centroid to the end.
  EXPECT_NEAR(pulse.double_integral, 1.2 * (0.294 - 0.4 / 3), 0.002);
  // Half the square of the sum.
  EXPECT_NEAR(pulse.fs, 1200.0 * 1200 / 2 / 10'000, 0.5);

  const PulseParameters dead = ComputePulseParameters(std::vector<float>(100, 5), 6, {.min_level = 0.5});
  EXPECT_EQ(dead.amplitude, 0);
  EXPECT_EQ(dead.width50_ms, 0);
  EXPECT_EQ(dead.noise, 0.51);
}

/// Plays the reader: blocks of 1000 samples every 100, and the captures that the worker asks for.
std::optional<Snapshot> FirstCapture(Detection detection, const Pair<std::vector<float>>& both,
                                     std::int64_t first_end = 1000) {
  detection.sizes = {1000, 1000, 1000};
  Worker worker(detection);
  const auto process = [&](std::int64_t end) {
    return worker.Process({{&both[0][end - 1000], &both[0][end]}, {&both[1][end - 1000], &both[1][end]}}, end);
  };
  for (std::int64_t end = first_end; end < std::ssize(both[0]); end += 100) {
    process(end);
    if (const auto capture_end = worker.WantedCapture()) {
      if (std::optional<Snapshot> capture = process(*capture_end)) return capture;
    }
  }
  return std::nullopt;
}

TEST(Figures, KeepTheDigitsOfASmallShockAndGiveADeadChannelNoRatios) {
  Shock shock;
  shock.pulses[kMeasured].dip = -0.000123;
  shock.pulses[kMeasured].amplitude = shock.pulses[kMeasured].noise = shock.pulses[kReference].noise = 1;
  const Figures figures = FiguresOf(shock, {.rate_hz = 1000, .block = 200, .capture = 200}, {"g", "g"});
  EXPECT_EQ(figures[kDip][kMeasured].text, "-0.000123 g");
  EXPECT_EQ(figures[kSignalToNoise][kReference].text, "No Data");
  EXPECT_EQ(figures[kSignalToNoise][kMeasured].text, " 0.00 дБ");
  EXPECT_EQ(figures[kRatio][kReference].text, "No Data");
}

TEST(Detection, TriggersByTheRuleAndCentresTheCapture) {
  const std::vector<float> quiet = NoiseOf(6000, 0.01, 1);
  const auto spikes = [&](float first, float second) {
    std::vector<float> samples = quiet;
    samples[2030] = first;
    samples[4030] = second;
    return samples;
  };
  const struct {
    const char* what;
    TriggerRule rule;
    std::vector<float> measured;
    double trigger_s;
  } cases[] = {
      {"either sign", {}, spikes(-1, 1), 2.03},
      {"positive only", {.positive_only = true}, spikes(-1, 1), 4.03},
      {"just beyond the level", {.levels = Pair<double>{9, 1}}, spikes(0.9f, -1.1f), 4.03},
  };
  for (const auto& c : cases) {
    const std::optional<Snapshot> capture = FirstCapture({.rule = c.rule}, {quiet, c.measured});
    ASSERT_TRUE(capture && capture->shock) << c.what;
    EXPECT_DOUBLE_EQ(capture->shock->trigger_s[kMeasured], c.trigger_s) << c.what;
    EXPECT_EQ(capture->curves.samples[kMeasured][500], c.measured[std::lround(c.trigger_s * 1000)]) << c.what;
  }
}

TEST(Detection, DropsAShockWhoseCaptureIsNotFiniteAndCatchesTheNext) {
  std::vector<float> samples = NoiseOf(7000, 0.01, 1);
  samples[1550] = std::numeric_limits<float>::quiet_NaN();
  samples[2030] = samples[5030] = 1;
  // The blocks without the NaN begin after it, but the first capture does not.
  const std::optional<Snapshot> capture = FirstCapture({}, {samples, samples});
  ASSERT_TRUE(capture && capture->shock);
  EXPECT_DOUBLE_EQ(capture->shock->trigger_s[kReference], 5.03);
}

TEST(Detection, AHitWhileTheNoiseIsLearntIsCapturedAndDeafensNothing) {
  const std::vector<float> struck = WithHalfSine(NoiseOf(4000, 0.01, 1), 500, 10, 10);
  const std::optional<Snapshot> capture = FirstCapture({}, {struck, struck});
  ASSERT_TRUE(capture && capture->shock);
  EXPECT_NEAR(capture->shock->trigger_s[kReference], 0.501, 0.001);
  EXPECT_NEAR(capture->shock->noise[kReference].deviation, 0.01, 0.0005);

  std::vector<float> ringing = NoiseOf(4000, 0.01, 1);
  for (int i = 0; i < 2000; ++i) ringing[520 + i] += static_cast<float>(10 * std::exp(-i / 250.0) * std::cos(i));
  const std::optional<Snapshot> long_one = FirstCapture({}, {ringing, ringing});
  ASSERT_TRUE(long_one && long_one->shock) << "it rings for half the block";
  EXPECT_NEAR(long_one->shock->trigger_s[kReference], 0.52, 0.001);
}

TEST(Detection, OneStepOfAQuietConverterIsNoShockButTwoAre) {
  std::vector<float> samples(4000);
  samples[1500] = 0.01f;  // The mean is no longer a value of the converter.
  samples[2000] = -0.01f;
  EXPECT_FALSE(FirstCapture({.rule = {.min_levels = {0.01, 0.01}}}, {samples, samples}));
  samples[2500] = 0.02f;
  EXPECT_TRUE(FirstCapture({.rule = {.min_levels = {0.01, 0.01}}}, {samples, samples}));
}

TEST(Detection, FindsTheShockAfterADriftBeyondTheThreshold) {
  std::vector<float> samples = NoiseOf(12'000, 0.01, 1);
  for (int i = 0; i < 12'000; ++i) samples[i] += 2e-5 * i;
  samples = WithHalfSine(samples, 11'030, 10, 5);
  const std::optional<Snapshot> capture = FirstCapture({}, {samples, samples});
  ASSERT_TRUE(capture && capture->shock);
  EXPECT_NEAR(capture->shock->trigger_s[kReference], 11.031, 0.001);
  EXPECT_NEAR(capture->shock->pulses[kReference].amplitude, 5, 0.1);
}

TEST(Detection, ATapBelowTheThresholdChangesNoFigureOfTheNextShock) {
  std::vector<float> samples = WithHalfSine(NoiseOf(6000, 0.001, 1), 3700, 10, 9);
  samples = WithHalfSine(samples, 4030, 10, 50);
  const std::optional<Snapshot> capture = FirstCapture({.rule = {.levels = Pair<double>{10, 10}}}, {samples, samples});
  ASSERT_TRUE(capture && capture->shock);
  EXPECT_NEAR(capture->shock->pulses[kReference].amplitude, 50, 0.01);
}

TEST(Detection, LearnsTheNoiseAnewAfterAGap) {
  std::vector<float> samples = NoiseOf(7000, 0.01, 1);
  samples[2500] = std::numeric_limits<float>::quiet_NaN();
  const std::vector<float> louder = NoiseOf(4499, 0.1, 2);
  std::ranges::copy(louder, samples.begin() + 2501);
  samples[5030] = 5;
  const std::optional<Snapshot> capture = FirstCapture({}, {samples, samples});
  ASSERT_TRUE(capture && capture->shock);
  EXPECT_DOUBLE_EQ(capture->shock->trigger_s[kReference], 5.03);
}

TEST(Detection, TheDelayOfEqualPulsesIsThatOfTheirCrossingsWhereverABlockEnds) {
  const std::vector<float> quiet = NoiseOf(4000, 0.01, 1);
  for (int start = 2000; start < 2100; start += 10) {
    const std::optional<Snapshot> capture =
        FirstCapture({}, {WithHalfSine(quiet, start, 50, 10), WithHalfSine(quiet, start + 20, 50, 10)});
    ASSERT_TRUE(capture && capture->shock);
    const Pair<double>& trigger_s = capture->shock->trigger_s;
    EXPECT_NEAR(trigger_s[kMeasured] - trigger_s[kReference], 0.02, 0.0011) << start;
  }
}

TEST(Detection, TheDelayIsThatOfOneShockAlsoWhenItHadReachedAChannelBeforeTheNoiseWasLearnt) {
  for (const int apart : {800, 300}) {  // The next shock lies beyond the capture, or within it.
    Pair<std::vector<float>> both{NoiseOf(4000, 0.01, 1), NoiseOf(4000, 0.01, 2)};
    for (int start = 1090; start < 2000; start += apart) {
      both[kReference] = WithHalfSine(both[kReference], start, 5, 10);
      both[kMeasured] = WithHalfSine(both[kMeasured], start + 20, 5, 10);
    }
    // The first pulse lies in a part that is left out, and before the block.
    for (const int first_end : {2000, 2095}) {
      const std::optional<Snapshot> capture = FirstCapture({}, both, first_end);
      ASSERT_TRUE(capture && capture->shock);
      const Pair<double>& trigger_s = capture->shock->trigger_s;
      EXPECT_NEAR(trigger_s[kMeasured] - trigger_s[kReference], 0.02, 0.0011) << apart << ' ' << first_end;
    }
  }
}

TEST(Detection, AChannelThatNeverCrossesGivesItsExtremeInTheShockThatTriggered) {
  const struct {
    const char* what;
    std::vector<std::pair<int, double>> hits;
  } cases[] = {{"a harder one follows", {{2000, 5}, {2300, 8}}}, {"the hammer bounces", {{2000, 8}, {2060, 5}}}};
  for (const auto& c : cases) {
    Pair<std::vector<float>> both{NoiseOf(4000, 0.01, 1), NoiseOf(4000, 0.01, 2)};
    for (const auto& [start, peak] : c.hits) {
      both[kReference] = WithHalfSine(both[kReference], start, 5, peak);
      both[kMeasured] = WithHalfSine(both[kMeasured], start + 40, 5, -peak);
    }
    const std::optional<Snapshot> capture = FirstCapture({.rule = {.positive_only = true}}, both);
    ASSERT_TRUE(capture && capture->shock) << c.what;
    const Pair<double>& trigger_s = capture->shock->trigger_s;
    EXPECT_NEAR(trigger_s[kMeasured] - trigger_s[kReference], 0.041, 0.0021) << c.what;
  }
}

TEST(Detection, AChannelThatRingsWhenTheNoiseIsLearntTellsWhenItBegan) {
  const std::vector<float> quiet = NoiseOf(5000, 0.01, 1);
  // The long pulse is left out, and so is what the other channel does until its end.
  const std::optional<Snapshot> capture =
      FirstCapture({}, {WithHalfSine(quiet, 2000, 150, 10), WithRinging(quiet, 2020, 1000, 210, 10)}, 2910);
  ASSERT_TRUE(capture && capture->shock);
  const Pair<double>& trigger_s = capture->shock->trigger_s;
  EXPECT_NEAR(trigger_s[kMeasured] - trigger_s[kReference], 0.02, 0.0011);
}

TEST(Detection, AShockThatCrossesInOneChannelOnlyIsNotPairedWithItsNeighbour) {
  Pair<std::vector<float>> both{NoiseOf(4000, 0.01, 1), NoiseOf(4000, 0.01, 2)};
  for (const auto& [start, peak] : {std::pair(2000, 0.08), {2300, 5}}) {
    both[kReference] = WithHalfSine(both[kReference], start, 5, 10);
    both[kMeasured] = WithHalfSine(both[kMeasured], start + 20, 5, peak);
  }
  const std::optional<Snapshot> capture = FirstCapture({}, both);
  ASSERT_TRUE(capture && capture->shock);
  const Pair<double>& trigger_s = capture->shock->trigger_s;
  EXPECT_NEAR(trigger_s[kMeasured] - trigger_s[kReference], 0.021, 0.0021);
}

TEST(Detection, InvertsAndNormalisesOnlyAfterThePulseIsMeasured) {
  const std::vector<float> flat(4000, 3);
  const Detection detection{.invert = {false, true}, .normalise = true};
  const Snapshot both = *FirstCapture(detection, {WithHalfSine(flat, 2000, 10, 4), WithHalfSine(flat, 2000, 10, 2)});
  EXPECT_EQ(both.shock->pulses[kMeasured].amplitude, 2);
  EXPECT_EQ(both.curves.means[kMeasured], -3);
  EXPECT_EQ(std::ranges::min(both.curves.Shown(kMeasured)), -5.0 / 4);

  const Snapshot alone = *FirstCapture(detection, {flat, WithHalfSine(flat, 2000, 10, 2)});
  EXPECT_EQ(std::ranges::min(alone.curves.Shown(kMeasured)), -5);
}

TEST(Resonances, QIsPiTimesFrequencyTimesDecayTimeInAnyUnit) {
  for (const float unit : {1.0f, 1000.0f}) {
    const std::vector<float> noise = NoiseOf(1000, 0.001f * unit, 1);
    const std::vector<float> two = WithRinging(WithRinging(noise, 500, 1000, 100, unit), 500, 1000, 310, -unit / 2);
    const Analysis analysis = AnalyseResonances(
        {.capture = {1000, {WithRinging(noise, 500, 1000, 100, unit), two}}, .noise = {0.001 * unit, 0.001 * unit}});
    EXPECT_EQ(analysis.spectra[kReference].size(), 1024u);
    const Resonance& only = analysis.resonances[kReference].at(0);
    EXPECT_NEAR(only.frequency_hz, 100, 0.1);
    EXPECT_NEAR(only.q, std::numbers::pi * 10, 0.3);
    EXPECT_LT(only.q_spread_percent, 5);
    EXPECT_NEAR(only.phase_degrees, 0, 3);
    const Resonance& second = analysis.resonances[kMeasured].at(1);
    EXPECT_NEAR(second.frequency_hz, 310, 0.2);
    EXPECT_NEAR(second.q, std::numbers::pi * 31, 3);
    EXPECT_NEAR(std::abs(second.phase_degrees), 180, 5);
  }
}

TEST(Resonances, PeakSearchAndResponseBearTheEdges) {
  EXPECT_THAT(FindPeaks({0, 1, 3, 1, 0.5, 2, 5}), ElementsAre(6, 2));
  EXPECT_THAT(FindPeaks({0, 2, 2, 2, 0, 0}), ElementsAre(1.5));
  EXPECT_THAT(FindPeaks({9, 1, 3, 1}), ElementsAre());

  const std::vector<std::complex<float>> reference{0, 0, {0, 2}}, measured{0, 1, 1};
  const FrequencyResponse response = ComputeFrequencyResponse(reference, measured);
  EXPECT_THAT(response.amplitudes, ElementsAre(0, 1e6, 0.5));
  EXPECT_THAT(response.phases_degrees, ElementsAre(0, 0, 90));
}

TEST(Resonances, GravityDoesNotMoveAShockSpectrum) {
  const std::vector<float> pulse = WithHalfSine(std::vector<float>(1000), 500, 50, 1);
  std::vector<float> lifted = pulse;
  for (float& sample : lifted) sample += 1;
  const Analysis analysis =
      AnalyseResonances({.capture = {1000, {pulse, lifted}, {0, 1}}, .wants_shock_spectra = true});
  EXPECT_EQ(analysis.natural_frequencies_hz->size(), 1316);
  EXPECT_THAT(analysis.spectra[kMeasured], testing::Pointwise(testing::FloatNear(1e-4f), analysis.spectra[kReference]));
}

}  // namespace
}  // namespace qelora::modalscope
