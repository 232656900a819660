#include <gmock/gmock.h>

#include <numbers>

#include "generators/randshake/tests/random_stand.h"

namespace qelora::randshake {
namespace {

using test::IsInTolerance;

TEST(RandomLaw, AFixedToneSettlesAtItsAmplitudeAndStaysThere) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.setup.profile.tones = {{300, 300, 1, 0}};
  run.Start();
  run.For(80);
  for (int tens = 0; tens < 24; ++tens) {
    run.For(10);
    EXPECT_NEAR(Selective(run.Last(10), 300), 1, 0.1) << tens;
  }
  EXPECT_TRUE(IsInTolerance(run.Density(), 0.01, 285, 315));
}

TEST(RandomLaw, ASweptToneIsFollowedThroughTheNoise) {
  TestRun run(FlatProfile({kLongAbruptStage}), Table({}));
  run.setup.profile.tones = {{1200, 600, 4, 1}};
  const double level_s = run.ReachLevel();
  run.For(91);
  EXPECT_NEAR(run.Rms(10), std::sqrt(kFullRms * kFullRms + 4 * 4 / 2.0), 0.15);
  const std::vector<double> density = test::WelchDensity(run.stand.InputBetween(0, level_s + 90.4, level_s + 91));
  EXPECT_NEAR(static_cast<double>(std::ranges::max_element(density) - density.begin()) * test::kWelchSpacingHz, 849,
              10);
}

TEST(RandomLaw, ASweptToneKeepsItsAmplitudeThroughAResonance) {
  TestRun run({.points = {{20, 0.001}, {2000, 0.001}}, .tones = {{300, 800, 4, 1}}, .stages = {kLongAbruptStage}});
  const double level_s = run.ReachLevel();
  run.For(150);
  EXPECT_LT(run.Loudest(level_s), 1.3 * std::sqrt(1.41 * 1.41 + 4 * 4 / 2.0));
}

/// That of a tone in each second from then on, by the power between two frequencies.
std::vector<double> AmplitudesBetween(const TestRun& run, double from_s, int low_hz, int high_hz) {
  std::vector<double> amplitudes;
  for (; from_s + 1 <= run.stand.Now(); ++from_s) {
    const std::vector<float> second = run.stand.InputBetween(0, from_s, from_s + 1);
    const dsp::Window hann(dsp::WindowKind::kHann, second.size());
    dsp::RealFft fft(second.size());
    hann.Apply(second, fft.Samples());
    double power = 0;
    for (const std::complex<float> bin : fft.Forward().subspan(low_hz, high_hz - low_hz)) power += std::norm(bin);
    amplitudes.push_back(2 *
                         std::sqrt(power / (static_cast<double>(second.size()) * dsp::SumOfSquares(hann.Weights()))));
  }
  return amplitudes;
}

TEST(RandomLaw, ASweptToneKeepsItsAmplitudeThroughAResonanceThatNoNoiseShows) {
  for (const auto& [first_hz, second_hz] : {std::pair(30, 60), {60, 30}}) {
    TestRun run({.points = {{100, 0.001}, {2000, 0.001}},
                 .tones = {{static_cast<double>(first_hz), static_cast<double>(second_hz), 1, 1}},
                 .stages = {kLongAbruptStage}},
                Table({test::Resonance(45)}));
    const double level_s = run.ReachLevel();
    run.For(150);
    EXPECT_THAT(AmplitudesBetween(run, level_s + 50, 15, 80),
                testing::Each(testing::AllOf(testing::Ge(0.85), testing::Le(1.15))))
        << first_hz;
  }
}

TEST(RandomLaw, AToneThatIsLostInTheNoiseGetsWhatTheNoiseTakesThere) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.setup.profile.tones = {{800, 800, 0.3, 0}};
  run.ReachLevel();
  run.For(150);
  EXPECT_NEAR(Selective(run.Last(90), 800), 0.3, 0.045) << "of which the noise gives 0.01 g RMS";
}

TEST(RandomLaw, ASweptToneIsNotRaisedIntoANotchThatIsSoonOver) {
  TestRun run({.points = {{100, 0.001}, {2000, 0.001}}, .tones = {{30, 60, 1, 1}}, .stages = {kLongAbruptStage}},
              Table({test::Resonance(45, 0.2)}));
  const double level_s = run.ReachLevel();
  run.For(110);
  EXPECT_THAT(AmplitudesBetween(run, level_s + 50, 15, 80), testing::Each(testing::Le(1.5)));
}

TEST(RandomLaw, StrongTonesThatStandStillLeaveTheNoiseAndEachOtherAlone) {
  TestRun run({.points = {{20, 0.0005}, {2000, 0.0005}},
               .tones = {{1004, 1004, 10, 0}, {300, 300, 3, 0}, {325, 325, 3, 0}},
               .stages = {kLongAbruptStage}});
  run.ReachLevel();
  run.For(110);
  const std::vector<float> table = run.Last(20);
  EXPECT_NEAR(Selective(table, 1004), 10, 0.2);
  EXPECT_NEAR(Selective(table, 300), 3, 0.1);
  EXPECT_NEAR(Selective(table, 325), 3, 0.1);
  std::vector<double> density = test::WelchDensity(run.Last(60));
  // There the judge's own window lets the tones through.
  for (const double hz : {1004, 300, 325}) {
    for (long line = std::lround(hz / test::kWelchSpacingHz) - 8, end = line + 17; line < end; ++line)
      density[line] = 0.0005;
  }
  for (std::size_t line = 10; line < 320; ++line) {
    EXPECT_NEAR(10 * std::log10(density[line] / 0.0005), 0, 1) << line * test::kWelchSpacingHz;
  }
}

TEST(RandomLaw, AToneInAGapOfTheProfileLeavesTheNoiseUnderControl) {
  for (const auto& [is_logarithmic, gap, tone_g] : {std::tuple(false, 0.0, 1.0), {true, 1e-9, 10.0}}) {
    SCOPED_TRACE(gap);
    TestRun run({.is_logarithmic = is_logarithmic,
                 .points = {{20, 0.01}, {200, 0.01}, {201, gap}, {400, gap}, {401, 0.01}, {2000, 0.01}},
                 .tones = {{300, 300, tone_g, 0}},
                 .stages = {kLongAbruptStage}});
    run.ReachLevel();
    run.For(40);
    run.stand.Rewire(Table({test::Resonance(500)}, 20));
    run.For(60);
    EXPECT_TRUE(IsInTolerance(run.Density(), 0.01, 180, 420));
    EXPECT_NEAR(Selective(run.Last(10), 300), tone_g, 0.03 * tone_g);
  }
}

TEST(RandomLaw, AToneThatHidesTheWholeBandTellsHowLoudTheNoiseIs) {
  TestRun run({.points = {{50, 0.01}, {70, 0.01}}, .tones = {{60, 60, 1, 0}}, .stages = {kLongAbruptStage}}, Table({}));
  run.ReachLevel();
  run.For(80);
  run.stand.Rewire(Table({}, 30));
  run.For(60);
  EXPECT_NEAR(run.Rms(40), std::sqrt(0.01 * 20 + 1 / 2.0), 0.05);
}

TEST(RandomLaw, ASweptToneKeepsItsAmplitudeIntoAndOutOfAGap) {
  for (const double gap : {0.0, 1e-9}) {
    TestRun run({.is_logarithmic = gap > 0,
                 .points = {{20, 0.001}, {200, 0.001}, {201, gap}, {400, gap}, {401, 0.001}, {2000, 0.001}},
                 .tones = {{150, 450, 4, 2}},
                 .stages = {kLongAbruptStage}});
    const double level_s = run.ReachLevel();
    run.For(145);
    const double due = std::sqrt(0.001 * 1779 + 4 * 4 / 2.0);
    EXPECT_LT(run.Loudest(level_s), 1.35 * due) << gap;
    EXPECT_GT(run.Quietest(level_s + 50), 0.8 * due) << gap;
  }
}

TEST(RandomLaw, AToneOfFewPeriodsASecondHasItsAmplitudeToo) {
  for (const double hz : {0.5, 1.2}) {
    TestRun run({.points = {{20, 0.0005}, {2000, 0.0005}}, .tones = {{hz, hz, 0.5, 0}}, .stages = {kLongAbruptStage}},
                Table({}));
    run.ReachLevel();
    run.For(80);
    EXPECT_NEAR(Selective(run.Last(20), hz), 0.5, 0.02) << hz;
  }
}

TEST(RandomLaw, ASweptToneKeepsItsAmplitudeThroughHumThatHadTurnedTheNoiseDown) {
  test::RigModule module = Table({});
  module.inputs << test::Sum({module.inputs[0], test::Sine(50, 0.005)});
  module.channels.push_back({"Оснастка", "g", test::kShakerVoltsPerG});
  TestRun run({.points = {{20, 0.001}, {2000, 0.001}}, .tones = {{100, 30, 2, 1}}}, module);
  run.setup.profile.stages = {{60, 1, false}, {3000, 100, false}};
  run.setup.rows = {run.stand.Sensor(1, Role::kControl)};
  run.ReachLevel();
  const double full_s = run.Until("2-й этап") + 2;
  run.For(130);
  EXPECT_LT(run.Loudest(full_s), 1.3 * std::sqrt(1.41 * 1.41 + 2 * 2 / 2.0));
}

TEST(Tone, SweepsAtItsRateAndTurnsWithoutAPhaseJump) {
  constexpr double kRateHz = 100'000;
  Tone tone({100, 400, 1, 2});
  std::vector<float> signal(62 * 100'000);
  for (int second = 0; second < 62; ++second) {
    tone.AddTo(std::span(signal).subspan(second * 100'000, 100'000), second, 1, 1);
  }
  const double peak = test::PeakOf(signal);
  std::vector<double> rises(62);
  double sharpest = 0;
  for (std::size_t i = 2; i < signal.size(); ++i) {
    rises[i / 100'000] += signal[i - 1] <= 0 && signal[i] > 0;
    sharpest = std::max<double>(sharpest, std::abs(signal[i] - 2 * signal[i - 1] + signal[i - 2]));
  }
  EXPECT_LT(sharpest, 1.02 * peak * std::pow(2 * std::numbers::pi * 400 / kRateHz, 2));
  for (const int second : {0, 30, 59, 60, 61}) {
    EXPECT_NEAR(rises[second], 400 * std::exp2(-std::abs(second + 0.5 - 60) / 30), 1) << second;
  }
  EXPECT_EQ(Tone({100, 400, 1, 0}).FrequencyAt(50), 100);
}

}  // namespace
}  // namespace qelora::randshake
