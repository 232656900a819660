#include <gmock/gmock.h>

#include <numbers>

#include "dsp/statistics.h"
#include "generators/Shock/pulse.h"
#include "generators/Shock/shock_law.h"
#include "support/shaker/series_run.h"

namespace qelora::shock {
namespace {

using shaker::Stage;
using test::PeakOf;
using ShockRun = test::SeriesRun<ShockLaw, SHOCKPROFILE>;

constexpr char kLinkLost[] = "Обрыв связи по каналу!";

/// Ten compensated half-sines of 10 g.
SHOCKPROFILE TenG(float duration_ms = 3) {
  return {.amplitude = 10, .duration_ms = duration_ms, .noise_duration_s = 20};
}

/// Those above half the amplitude in the true motion of the table.
std::vector<test::FoundPulse> MainPulses(const ShockRun& run) {
  return test::FindPulses(run.Table(), run.profile.amplitude / 2, 2500);
}

/// All that the table has had since then, whatever came between them.
std::size_t ShocksSince(const ShockRun& run, double from_s) {
  const std::vector<float> table = run.stand.InputBetween(0, from_s, run.stand.Now());
  return test::FindPulses(table, run.profile.amplitude / 2, 2500).size();
}

/// A table on springs, with this decay. Input 1 gives its true place in m.
test::RigModule SuspendedShaker(double hz, double damping) {
  const double angular = 2 * std::numbers::pi * hz;
  const std::vector<double> springs{1, 2 * damping * angular, angular * angular};
  test::RigModule module = test::StandardShaker();
  for (const auto& [input, response] : {std::pair(0, std::vector<double>{1, 0, 0}), {1, {shaker::kStandardGravity}}}) {
    module.inputs[input] =
        test::Loop(0, 10 * test::kShakerVoltsPerG, 0.002, {{response, springs}, test::Resonance(500)});
  }
  return module;
}

/// From rest shortly before a main pulse, by its true acceleration in g, until the table has settled.
shaker::PeakMotion TrueMotion(const ShockRun& run, const test::FoundPulse& pulse) {
  const double pulse_s = run.stage_began_s + pulse.StartSeconds(run.kRateHz);
  shaker::PeakMotion motion;
  double velocity = 0;
  double displacement = 0;
  for (const float acceleration : run.stand.InputBetween(0, pulse_s - 0.1, pulse_s + 0.6)) {
    velocity += acceleration * 9810 / run.kRateHz;
    displacement += velocity / run.kRateHz;
    motion.velocity_mm_s = std::max<float>(motion.velocity_mm_s, std::abs(velocity));
    motion.displacement_mm = std::max<float>(motion.displacement_mm, std::abs(displacement));
  }
  return motion;
}

TEST(ShockLaw, TenPulsesFollowTheRequiredOneThroughTheResonance) {
  ShockRun run(TenG());
  run.law();
  run.stand.Pass(10);  // A busy computer takes long between making a law and its first step.
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  const double noise_end_s = run.stand.Now() + 2.5;
  ASSERT_TRUE(run.UntilStage(Stage::kMain));
  EXPECT_EQ(test::FindPulses(run.stand.InputBetween(0, noise_end_s, run.stand.Now()), 0.5, 2500).size(), 5);
  ASSERT_TRUE(run.UntilEnd());

  const std::vector<float> table = run.Table();
  const std::vector<test::FoundPulse> pulses = MainPulses(run);
  ASSERT_EQ(pulses.size(), 10);
  EXPECT_EQ(run.results.table.size(), 10);
  EXPECT_NEAR(pulses[0].StartSeconds(run.kRateHz), 5, 0.2) << "four periods of rest";
  for (int index = 0; const test::FoundPulse& pulse : pulses) {
    EXPECT_NEAR(pulse.peak, 10, 0.5);
    EXPECT_NEAR(pulse.first - pulses[0].first, 25'000 * index++, 2);
    const test::PulseMatch match = test::MatchPulse(table, pulse, BuildShockPulse(run.profile, run.kRateHz));
    EXPECT_LT(match.largest_error, 0.6);
    EXPECT_NEAR(match.velocity_ratio, 1, 0.05);
  }
  EXPECT_NEAR(run.results.status.elapsed_s, 9, 0.1);
  EXPECT_EQ(run.stand.CountInJournal(kLinkLost), 0);
}

TEST(ShockLaw, RowsAndSpectrumOfTenMillisecondsAreThoseOfTheoryFromTheFirstPulseOnWithoutPreliminaryShocks) {
  SHOCKPROFILE profile = TenG(10);
  profile.preliminary = false;
  ShockRun run(profile);
  ASSERT_TRUE(run.UntilEnd());
  const std::vector<test::FoundPulse> pulses = MainPulses(run);
  ASSERT_EQ(pulses.size(), 10);
  ASSERT_EQ(run.results.table.size(), 10);
  for (const test::FoundPulse& pulse : pulses) EXPECT_NEAR(pulse.peak, 10, 0.2);

  const shaker::ShockRow& row = run.results.table.back();
  EXPECT_NEAR(row.duration_ms, 10, 0.2);
  EXPECT_NEAR(row.motion.velocity_mm_s, 312, 312 * 0.05);
  EXPECT_NEAR(row.motion.displacement_mm, 5.7, 5.7 * 0.03);
  EXPECT_NEAR(run.results.status.drive_peak_mv, 1000, 50);
  EXPECT_NEAR(run.results.status.coefficient, 10, 0.5);

  dsp::Srs srs(run.kRateHz, 2, run.kRateHz / 4, 0.05);
  const auto spectrum_of = [&](const std::vector<float>& record) {
    srs.Compute(std::vector<double>(record.begin(), record.end()));
    return std::vector<float>(srs.spectrum().begin(), srs.spectrum().end());
  };
  const std::vector<float> required = spectrum_of(BuildShockPulse(profile, run.kRateHz));
  const std::vector<float> measured = spectrum_of(run.results.control.last);
  EXPECT_NEAR(dsp::Maximum(required).value, 16.9, 0.169);
  EXPECT_NEAR(srs.frequencies()[dsp::Maximum(required).index], 78, 4);
  for (std::size_t point = 0; srs.frequencies()[point] < 2000; ++point) {
    if (srs.frequencies()[point] < 10) continue;
    ASSERT_NEAR(measured[point] / required[point], 1, 0.05) << srs.frequencies()[point];
  }
}

TEST(ShockLaw, WithoutCompensationTheRowsTellTheTrueMotionAndAStrokeBeyondTheShakerIsNeverPlayed) {
  SHOCKPROFILE profile = TenG(5);
  profile.amplitude = 40;
  profile.preliminary_amplitude = 4;
  profile.compensation = false;
  profile.shock_count = 3;
  ShockRun run(profile, SuspendedShaker(15, 0.5));
  run.setup.shaker.displacement_up_mm = 6.5;
  EXPECT_EQ(run.UntilAlarm().clause, 33);
  EXPECT_EQ(run.results.status.stage, Stage::kMain);
  EXPECT_TRUE(MainPulses(run).empty());

  profile.amplitude = 30;
  ShockRun weaker(profile, SuspendedShaker(15, 0.5));
  ASSERT_TRUE(weaker.UntilShocks(2));
  // An offset that comes with the warmth of a long test, and hum.
  test::RigModule warm = SuspendedShaker(15, 0.5);
  warm.inputs[0] = test::Sum(
      {warm.inputs[0], test::Dc(0.005 * test::kShakerVoltsPerG), test::Sine(50, 0.05 * test::kShakerVoltsPerG)});
  const shaker::PeakMotion motion = TrueMotion(weaker, MainPulses(weaker).at(0));
  weaker.stand.Rewire(warm);
  ASSERT_TRUE(weaker.UntilEnd());
  EXPECT_NEAR(motion.displacement_mm, 5.5, 0.3);
  for (const shaker::ShockRow& row : weaker.results.table) {
    EXPECT_NEAR(row.motion.velocity_mm_s, motion.velocity_mm_s, 0.02 * motion.velocity_mm_s);
    EXPECT_NEAR(row.motion.displacement_mm, motion.displacement_mm, 0.02 * motion.displacement_mm);
  }
}

TEST(ShockLaw, ATableThatNothingHoldsKeepsTheVelocityOfAPulseWithoutCompensation) {
  SHOCKPROFILE profile = TenG(10);
  profile.compensation = false;
  profile.preliminary = false;
  ShockRun run(profile);
  EXPECT_EQ(run.UntilAlarm().clause, 33);
  EXPECT_NEAR(run.results.table.at(0).motion.velocity_mm_s / run.results.table[0].acceleration, 60, 1.5);
}

TEST(ShockLaw, ALongPulseIsPlayedWithinItsBandOnATableWhoseSuspensionShortensTheStrokeAndNotOnAFreeOne) {
  SHOCKPROFILE profile = TenG(30);
  profile.amplitude = 2.5;
  profile.shocks_per_minute = 40;
  profile.shock_count = 3;
  ShockRun free(profile);
  EXPECT_EQ(free.UntilAlarm().clause, 33);
  EXPECT_EQ(free.results.status.stage, Stage::kMain);
  EXPECT_TRUE(MainPulses(free).empty());

  for (const double damping : {0.1, 0.5}) {
    ShockRun run(profile, SuspendedShaker(15, damping));
    ASSERT_TRUE(run.UntilEnd()) << damping;
    const std::vector<test::FoundPulse> pulses = MainPulses(run);
    ASSERT_EQ(pulses.size(), 3);
    EXPECT_LT(test::MatchPulse(run.Table(), pulses[1], BuildShockPulse(profile, run.kRateHz)).largest_error,
              0.12 * profile.amplitude);
  }
}

TEST(ShockLaw, AStrokeThatASuspensionLengthensBeyondTheShakersIsNeverPlayedAndOneThatFitsIs) {
  const struct {
    PulseType type;
    float duration_ms;
    Direction direction;
    bool seismic;
  } cases[] = {{PulseType::kHalfSine, 11, Direction::kUp, false},
               {PulseType::kHalfSine, 6, Direction::kDown, false},
               {PulseType::kRectangle, 6, Direction::kUp, false},
               {PulseType::kSawTooth, 11, Direction::kDown, false},
               {PulseType::kHalfSine, 18, Direction::kUp, true}};
  for (const auto& [type, duration_ms, direction, seismic] : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(type) << ' ' << duration_ms);
    SHOCKPROFILE profile = TenG(duration_ms);
    profile.type = type;
    profile.fall_ms = 1;
    profile.direction = direction;
    profile.seismic = seismic;
    profile.shock_count = 1;
    profile.noise_mv = 20;
    profile.noise_duration_s = 10;
    const test::RigModule module = SuspendedShaker(6, 0.4);
    ShockRun wide(profile, module);
    ASSERT_TRUE(wide.UntilEnd());
    const double stroke_mm = 1000 * PeakOf(wide.stand.InputBetween(1, wide.stage_began_s, wide.stand.Now()));

    ShockRun narrow(profile, module);
    narrow.setup.shaker.displacement_up_mm = static_cast<float>(0.94 * stroke_mm);
    EXPECT_EQ(narrow.UntilAlarm().clause, 33);
    EXPECT_EQ(narrow.results.status.stage, Stage::kMain);
    EXPECT_TRUE(MainPulses(narrow).empty());

    ShockRun fitting(profile, module);
    fitting.setup.shaker.displacement_up_mm = static_cast<float>(1.06 * stroke_mm);
    EXPECT_TRUE(fitting.UntilEnd());
    EXPECT_EQ(MainPulses(fitting).size(), 1);
  }
}

TEST(ShockLaw, SlowNoiseOfTheSensorIsNoStroke) {
  test::RigModule module = SuspendedShaker(12, 0.4);
  module.inputs[0] = test::Sum({module.inputs[0], test::Sine(1.3, 0.007 * test::kShakerVoltsPerG)});
  SHOCKPROFILE profile = TenG();
  profile.shock_count = 1;
  ShockRun run(profile, module);
  EXPECT_TRUE(run.UntilEnd()) << run.stand.Events().back().entry.text.toStdString();
}

TEST(ShockLaw, ASensorThatWandersUnderPreliminaryPulsesOfASixtiethOfTheMainOnesIsNoStroke) {
  test::RigModule module = test::StandardShaker(40);
  SHOCKPROFILE profile = TenG();
  profile.amplitude = 60;
  profile.shock_count = 3;
  profile.noise_mv = 10;
  ShockRun run(profile, module);
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  run.For(5);  // The noise before the first of them has been heard.
  module.inputs[0] = test::Sum({module.inputs[0], test::Sine(1.3, 0.003 * test::kShakerVoltsPerG)});
  run.stand.Rewire(module);
  EXPECT_TRUE(run.UntilEnd()) << run.stand.Events().back().entry.text.toStdString();
  EXPECT_EQ(run.results.table.size(), 3);
}

TEST(ShockLaw, WithoutPreliminaryShocksTheFirstOneHasItsLevelAtEveryRate) {
  SHOCKPROFILE profile = TenG();
  profile.preliminary = false;
  for (const double rate_hz : {5'000.0, 12'500.0, 100'000 / 3.0, 50'000.0}) {
    test::RigModule module = test::StandardShaker();
    module.rate_hz = rate_hz;
    module.dac_rate_hz = 4 * rate_hz;
    ShockRun run(profile, module);
    ASSERT_TRUE(run.UntilShocks(1));
    EXPECT_NEAR(run.results.table[0].acceleration, 10, 0.2) << rate_hz;
  }
}

TEST(ShockLaw, PulsesOfAFewSamplesHaveTheirPeakFromTheFirstOneOn) {
  const struct {
    double rate_hz;
    float duration_ms;
    PulseType type;
    bool seismic;
  } cases[] = {{10'000, 0.5f, PulseType::kHalfSine, true},
               {25'000, 0.2f, PulseType::kTriangle, true},
               {25'000, 0.3f, PulseType::kHalfSine, true},
               {25'000, 1, PulseType::kRectangle, true},
               {25'000, 0.1f, PulseType::kHalfSine, false}};
  for (const auto& [rate_hz, duration_ms, type, seismic] : cases) {
    for (const bool preliminary : {true, false}) {
      SHOCKPROFILE profile = TenG(duration_ms);
      profile.type = type;
      profile.seismic = seismic;
      profile.compensation = false;
      profile.preliminary = preliminary;
      profile.shock_count = 3;
      test::RigModule module = test::StandardShaker();
      module.rate_hz = rate_hz;
      module.dac_rate_hz = 4 * rate_hz;
      ShockRun run(profile, module);
      run.setup.shaker.displacement_up_mm = run.setup.shaker.displacement_down_mm = 25;
      SCOPED_TRACE(testing::Message() << rate_hz << ' ' << duration_ms << ' ' << preliminary);
      ASSERT_TRUE(run.UntilEnd());
      EXPECT_EQ(run.results.table.size(), 3);
      const dsp::Extremes<float> lobes = dsp::MinMax(run.Table());
      EXPECT_NEAR(lobes.max, 10, 1);
      if (seismic) {
        EXPECT_NEAR(lobes.min, -10, 1);
      }
    }
  }
}

TEST(ShockLaw, DownwardSeismicAndFastSeriesAreCounted) {
  const struct {
    Direction direction;
    bool seismic;
    int per_minute;
    float duration_ms;
  } cases[] = {{Direction::kDown, false, 60, 6},
               {Direction::kUp, true, 60, 6},
               {Direction::kDown, true, 90, 6},
               {Direction::kUp, false, 120, 12.5}};
  for (const auto& [direction, seismic, per_minute, duration_ms] : cases) {
    SHOCKPROFILE profile = TenG(duration_ms);
    profile.direction = direction;
    profile.seismic = seismic;
    profile.shocks_per_minute = per_minute;
    SCOPED_TRACE(testing::Message() << profile.Sign() << ' ' << seismic << ' ' << per_minute);
    ShockRun run(profile);
    ASSERT_TRUE(run.UntilEnd());
    const std::vector<test::FoundPulse> pulses = MainPulses(run);
    ASSERT_EQ(pulses.size(), 10);
    ASSERT_EQ(run.results.table.size(), 10);
    EXPECT_NEAR(pulses[9].StartSeconds(run.kRateHz) - pulses[0].StartSeconds(run.kRateHz), 9 * 60.0 / per_minute,
                0.001);
    EXPECT_GT(run.Table()[pulses[9].first] * profile.Sign(), 0);
    EXPECT_NEAR(std::abs(pulses[9].peak), 10, 0.5);
    EXPECT_NEAR(run.results.table.back().duration_ms, duration_ms, 0.3);
    const std::vector<float> required = BuildShockPulse(profile, run.kRateHz);
    EXPECT_THAT(run.results.control.average, testing::Pointwise(testing::FloatNear(1), required));
  }
}

TEST(ShockLaw, EachSensorLosesItsOwnOffsetAndAMetricPeakMeetsTheLimitInG) {
  test::RigModule module = test::StandardShaker();
  module.channels[0] = {"Стол", shaker::kMetricAccelerationUnit, test::kShakerVoltsPerG / shaker::kStandardGravity};
  module.inputs[0] = test::Sum({test::Loop(0, 1, 0.03), test::Dc(0.2), test::Noise(5e-5, 1)});
  module.inputs[1] = test::Sum({test::Loop(0, 0.5, 0.03), test::Dc(-0.4)});
  SHOCKPROFILE profile = TenG(10);
  profile.amplitude = 98;
  profile.preliminary_amplitude = 9;
  profile.shock_count = 2;
  ShockRun run(profile, module);
  run.setup.shaker.acceleration_g = 11;
  run.setup.rows.push_back(run.stand.Sensor(1, shaker::Role::kMeasuring));
  run.setup.transfer.max = 90;
  EXPECT_TRUE(run.UntilAlarm().text.endsWith(" 90.00 м/с^2/В"));
  run.law().SetTransferWatch({});
  run.law().Resume();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_NEAR(run.results.table.at(1).acceleration, 98, 2);
  EXPECT_NEAR(run.results.table.at(1).motion.velocity_mm_s, 312, 15);
  const std::vector<float>& other = run.results.Sensor(1).average;
  EXPECT_NEAR(other.at(0), 0, 0.02);
  EXPECT_NEAR(other.at(other.size() / 2), 5, 0.1);
}

TEST(ShockLaw, AnOffsetThatDriftsMovesNoLevel) {
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Sum({module.inputs[0], test::Sine(0.005, 4 * test::kShakerVoltsPerG)});
  SHOCKPROFILE profile = TenG();
  profile.shock_count = 60;
  ShockRun run(profile, module);
  ASSERT_TRUE(run.UntilEnd());
  const std::vector<float> table = run.Table();
  const std::vector<test::FoundPulse> pulses = test::FindPulses(table, 7, 2500);
  ASSERT_EQ(pulses.size(), 60);
  for (const test::FoundPulse& pulse : pulses) EXPECT_NEAR(pulse.peak - table[pulse.first - 5000], 10, 0.4);
}

TEST(ShockLaw, EachShockIsFoundWhileTheClockOfItsSensorDriftsAway) {
  ShockRun run(TenG());
  test::RigModule module = test::StandardShaker();
  for (int shock = 1; shock < 10; ++shock) {
    ASSERT_TRUE(run.UntilShocks(shock));
    module.inputs[0] = test::Loop(0, 10 * test::kShakerVoltsPerG, 0.002 + 0.01 * shock, {test::Resonance(500)});
    run.stand.Rewire(module);
  }
  ASSERT_TRUE(run.UntilEnd());
  ASSERT_EQ(run.results.table.size(), 10);
  for (const shaker::ShockRow& row : run.results.table) EXPECT_NEAR(row.acceleration, 10, 0.5);
  EXPECT_EQ(MainPulses(run).size(), 10);
}

TEST(ShockLaw, EachLimitPausesAtOnceWithItsClauseAndNoPulseIsLostOrAdded) {
  const struct {
    int clause;
    void (*tighten)(shaker::SeriesSetup&);
    double gain;
  } cases[] = {{31, [](shaker::SeriesSetup& setup) { setup.shaker.acceleration_g = 11; }, 13},
               {32, [](shaker::SeriesSetup& setup) { setup.shaker.velocity_m_s = 0.35f; }, 13},
               {33, [](shaker::SeriesSetup& setup) { setup.shaker.displacement_down_mm = 6.5; }, 13},
               {29, [](shaker::SeriesSetup& setup) { setup.transfer.max = 12; }, 13},
               {30, [](shaker::SeriesSetup& setup) { setup.transfer.min = 9; }, 8}};
  for (const auto& [clause, tighten, gain] : cases) {
    SCOPED_TRACE(clause);
    ShockRun run(TenG(10));
    tighten(run.setup);
    ASSERT_TRUE(run.UntilShocks(3));
    run.stand.Rewire(test::StandardShaker(gain));
    EXPECT_EQ(run.UntilAlarm(1.5).clause, clause);
    run.stand.Rewire(test::StandardShaker());
    if (clause == 31) run.For(5);
    EXPECT_EQ(MainPulses(run).size(), 4);
    run.law().Resume();
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(MainPulses(run).size(), 6);
    EXPECT_EQ(run.results.table.size(), 10);
  }
}

TEST(ShockLaw, TheMeasuringNoiseIsHeldToTheShakersLimitsAndToTheInputsRange) {
  const struct {
    float shaker::SHAKERINFO::*limit;
    float value;
    const char* more_keys;
    const char* alarm;
  } cases[] = {{&shaker::SHAKERINFO::acceleration_g, 5, "", "Максимальное ускорение "},
               {&shaker::SHAKERINFO::velocity_m_s, 0.05f, "", "Максимальная скорость "},
               {&shaker::SHAKERINFO::displacement_up_mm, 1, "", "Максимальное перемещение "},
               {&shaker::SHAKERINFO::acceleration_g, 100, R"("range": 0.5)", "Перегрузка измерительного канала Стол"},
               {&shaker::SHAKERINFO::acceleration_g, 100, R"("range": 1.3)", "Перегрузка измерительного канала Стол"}};
  for (const auto& [limit, value, more_keys, alarm] : cases) {
    test::RigModule module = test::StandardShaker();
    module.more_keys = more_keys;
    SHOCKPROFILE profile = TenG();
    profile.noise_mv = 400;
    ShockRun run(profile, module);
    run.setup.shaker.*limit = value;
    EXPECT_THAT(run.UntilAlarm(4).text.toStdString(), testing::StartsWith(alarm));
    EXPECT_EQ(run.results.status.stage, Stage::kResponse);
  }
}

TEST(ShockLaw, AnInputThatClipsPausesTheTestAndNeverRaisesTheDrive) {
  test::RigModule module = test::StandardShaker();
  module.more_keys = R"("range": 0.9)";  // 9 g
  ShockRun run(TenG(10), module);
  for (int shock = 0; shock < 4; ++shock) {
    EXPECT_EQ(run.UntilAlarm().text, "Перегрузка измерительного канала Стол");
    run.law().Resume();
  }
  EXPECT_LT(PeakOf(run.Drive()), 1030);

  SHOCKPROFILE profile = TenG(10);
  profile.preliminary_amplitude = 9.5;
  ShockRun preliminary(profile, module);
  EXPECT_EQ(preliminary.UntilAlarm().text, "Перегрузка измерительного канала Стол");
  EXPECT_EQ(preliminary.results.status.stage, Stage::kPreliminary);
}

TEST(ShockLaw, AKnockOfTheTableLongAfterThePulseIsHeard) {
  SHOCKPROFILE profile = TenG(1);
  profile.compensation = false;
  test::RigModule module = SuspendedShaker(15, 0.5);
  module.more_keys = R"("range": 2)";  // 20 g
  ShockRun run(profile, module);
  ASSERT_TRUE(run.UntilShocks(2));
  module.inputs[0] = test::Sum({module.inputs[0], test::Loop(0, 50 * test::kShakerVoltsPerG, 0.1)});
  run.stand.Rewire(module);
  EXPECT_EQ(run.UntilAlarm(2).text, "Перегрузка измерительного канала Стол");
  EXPECT_NEAR(run.results.table.back().acceleration, 10, 1);
}

TEST(ShockLaw, APulseThatAPauseOrARestartKeptBackIsIssuedAgainAndStopLeavesSilence) {
  SHOCKPROFILE profile = TenG();
  profile.shock_count = 100;
  ShockRun run(profile);
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  const double began_s = run.stand.Now();
  for (const double pause_s : {0.02, 3.0}) {
    ASSERT_TRUE(run.UntilShocks(run.results.table.size() + 2));
    run.For(0.5);
    run.law().TogglePause();
    run.For(pause_s);
    run.law().TogglePause();
  }
  ASSERT_TRUE(run.UntilShocks(6));
  run.For(0.5);
  run.stand.RestartModules();
  ASSERT_TRUE(run.UntilShocks(8));
  run.For(0.5);
  run.law().Stop();
  run.started.reset();
  const shaker::SeriesResults first = run.results;
  run.For(6);
  EXPECT_EQ(test::FindPulses(run.stand.InputBetween(0, began_s, run.stand.Now()), 5, 2500).size(), 8);
  EXPECT_NEAR(first.status.elapsed_s, 7.5, 0.1);
  for (const shaker::ShockRow& row : first.table) EXPECT_NEAR(row.acceleration, 10, 0.3);
}

TEST(ShockLaw, APulseWhosePeakIsLostHasStillBeenGivenAndTwoInARowInterruptTheTrain) {
  for (const int in_a_row : {1, 2}) {
    SCOPED_TRACE(in_a_row);
    ShockRun run(TenG());
    ASSERT_TRUE(run.UntilShocks(3));
    for (int lost = 0; lost < in_a_row; ++lost) {
      const auto is_hit = [&] {
        return PeakOf(run.stand.InputBetween(0, run.stand.Now() - 0.02, run.stand.Now())) > 8;
      };
      ASSERT_TRUE(run.Until(is_hit));
      run.stand.LoseSamples(0.02);
      run.For(0.5);
    }
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(run.results.table.size(), 10 - in_a_row);
    EXPECT_EQ(run.stand.CountInJournal(kLinkLost), 1);
    const std::vector<test::FoundPulse> pulses = MainPulses(run);
    ASSERT_EQ(pulses.size(), 10);
    for (const test::FoundPulse& pulse : pulses) EXPECT_NEAR(pulse.peak, 10, 0.5);
    const bool is_one_train = std::abs(run.kRateHz * (pulses.size() - 1) - (pulses.back().first - pulses[0].first)) < 5;
    EXPECT_EQ(is_one_train, in_a_row == 1);
  }
}

TEST(ShockLaw, ARestartAfterTheShockWhileTheTableIsBroughtBackHasItGivenOnlyOnce) {
  ShockRun run(TenG(10));
  ASSERT_TRUE(run.UntilShocks(3));
  ASSERT_TRUE(
      run.Until([&] { return PeakOf(run.stand.InputBetween(0, run.stand.Now() - 0.02, run.stand.Now())) > 8; }));
  run.For(0.1);
  run.stand.RestartModules();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(MainPulses(run).size(), 10);
  EXPECT_EQ(run.results.table.size(), 9);
}

TEST(ShockLaw, AProgramThatStoodStillBeforeAShockGivesItAllTheSame) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilStage(Stage::kMain));
  run.stand.Pass(4);
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(MainPulses(run).size(), 10);
  EXPECT_EQ(run.results.table.size(), 10);
}

TEST(ShockLaw, ShocksThatPlayWhileTheProgramStandsStillAreGivenOnlyOnce) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilShocks(3));
  run.stand.Pass(3);
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(MainPulses(run).size(), 10);
}

TEST(ShockLaw, ShocksThatPlayWhileTheServerStandsStillAreGivenOnlyOnceUnlessTheModulesDoToo) {
  for (const bool with_modules : {false, true}) {
    ShockRun run(TenG());
    const shaker::ChannelId sensor = run.setup.rows[0].id;
    ASSERT_TRUE(run.UntilShocks(3));
    run.For(0.3);
    if (with_modules) {
      run.stand.RestartModules(1.4);
    } else {
      for (const shaker::ChannelId channel : {run.stand.Echo(), sensor}) run.stand.Freeze(channel);
    }
    run.For(1.4);
    for (const shaker::ChannelId channel : {run.stand.Echo(), sensor}) run.stand.Freeze(channel, false);
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(MainPulses(run).size(), 10) << with_modules;
    EXPECT_EQ(run.results.table.size(), with_modules ? 10 : 9);
  }
}

TEST(ShockLaw, ShocksThatPlayedBeforeTheModulesRestartedUnseenAreGivenOnlyOnce) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilShocks(3));
  run.stand.Pass(1);
  run.stand.RestartModules();
  run.stand.Pass(1);
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(MainPulses(run).size(), 10);
}

TEST(ShockLaw, AShockThatPlayedJustBeforeTheModuleWasUnpluggedIsGivenOnlyOnce) {
  for (const double away_s : {2, 8}) {
    ShockRun run(TenG());
    run.stand.RestartModules();  // As when the program took its output.
    run.stand.Pass(1);
    ASSERT_TRUE(run.UntilStage(Stage::kMain));
    const double main_s = run.stand.Now();
    ASSERT_TRUE(run.UntilShocks(3));
    run.For(0.5);
    ASSERT_TRUE(run.Until([&] { return ShocksSince(run, run.stand.Now() - 0.02) > 0; }));
    run.For(0.1);
    run.stand.Unplug(away_s);
    if (away_s > 5) {
      EXPECT_EQ(run.UntilAlarm(away_s).text, kLinkLost);
      run.stand.Pass(away_s);
      run.law().Resume();
    }
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(ShocksSince(run, main_s), 10) << away_s;
  }
}

TEST(ShockLaw, AShockThatWasGivenUnmeasuredIsNotGivenAgainAfterAPauseOrAQuestion) {
  for (const bool by_button : {true, false}) {
    ShockRun run(TenG());
    ASSERT_TRUE(run.UntilStage(Stage::kMain));
    const double main_s = run.stand.Now();
    ASSERT_TRUE(run.UntilShocks(3));
    run.For(0.7);
    ASSERT_TRUE(run.Until([&] { return ShocksSince(run, run.stand.Now() - 0.02) > 0; }));
    run.stand.LoseSamples(0.02);
    run.For(0.5);
    ASSERT_TRUE(run.GoOnWithMoreGain(by_button, 1));
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(ShocksSince(run, main_s), 10) << by_button;
    EXPECT_EQ(run.results.table.size(), 9);
    EXPECT_EQ(run.stand.CountInJournal("Подано ударов: 10, из них не измерено: 1"), 1);
  }
}

TEST(ShockLaw, AShockWhoseTableAPauseKeepsFromComingBackHasStillBeenGiven) {
  ShockRun run(TenG(10));
  ASSERT_TRUE(run.UntilStage(Stage::kMain));
  const double main_s = run.stand.Now();
  ASSERT_TRUE(run.UntilShocks(3));
  run.For(0.5);
  ASSERT_TRUE(run.Until([&] { return ShocksSince(run, run.stand.Now() - 0.02) > 0; }));
  run.For(0.1);
  run.law().TogglePause();
  run.law().TogglePause();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(ShocksSince(run, main_s), 10);
}

TEST(ShockLaw, NoSpecimenIsStruckOnAndOnWhileEveryAnswerHasAGap) {
  for (const Stage stage : {Stage::kPreliminary, Stage::kMain}) {
    ShockRun run(TenG());
    ASSERT_TRUE(run.UntilStage(stage));
    const double began_s = run.stand.Now();
    shaker::JournalEntry alarm;
    for (int gap = 0; alarm.text.isEmpty() && gap < 100; ++gap) {
      run.stand.LoseSamples(0.0025);
      alarm = run.UntilAlarm(0.3);
    }
    EXPECT_EQ(alarm.text, kLinkLost);
    EXPECT_LE(test::FindPulses(run.Table(), 0.5, 2500).size(), 8);
    run.law().Resume();
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(ShocksSince(run, began_s), 10);
  }
}

TEST(ShockLaw, ModulesThatPauseTwiceBetweenTwoPulsesEndNoTest) {
  SHOCKPROFILE profile = TenG();
  profile.shocks_per_minute = 6;
  profile.shock_count = 3;
  ShockRun run(profile);
  ASSERT_TRUE(run.UntilShocks(1));
  for (const double apart_s : {5.5, 1.0}) {
    run.stand.RestartModules();
    EXPECT_EQ(run.UntilAlarm(apart_s).text, "");
  }
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 3);
  EXPECT_EQ(MainPulses(run).size(), 3);

  // An output that takes no pulse is still told.
  ShockRun refused(profile);
  ASSERT_TRUE(refused.UntilShocks(1));
  refused.stand.FailWrites(-1);
  EXPECT_EQ(refused.UntilAlarm(20).text, kLinkLost);
}

TEST(ShockLaw, ModulesThatRestartBeforeEachPulseOrItsAnswerRaiseAnAlarm) {
  for (const double apart_s : {1.1, 1.6}) {
    SCOPED_TRACE(apart_s);
    ShockRun run(TenG());
    ASSERT_TRUE(run.UntilShocks(1));
    shaker::JournalEntry alarm;
    for (double passed_s = 0; alarm.text.isEmpty() && passed_s < 15; passed_s += apart_s) {
      run.stand.RestartModules();
      alarm = run.UntilAlarm(apart_s);
    }
    EXPECT_EQ(alarm.text, kLinkLost);
  }
}

TEST(ShockLaw, ShocksThatRestartTheModulesEachTimeRaiseAnAlarm) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilShocks(1));
  const auto is_played = [&] { return PeakOf(run.stand.OutputBetween(run.stand.Now() - 0.02, run.stand.Now())) > 0; };
  shaker::JournalEntry alarm;
  int restarts = 0;
  for (; alarm.text.isEmpty() && restarts < 20; ++restarts) {
    ASSERT_TRUE(run.Until(is_played));
    run.For(0.05);
    run.stand.RestartModules();
    alarm = run.UntilAlarm(0.5);
  }
  EXPECT_EQ(alarm.text, kLinkLost);
  EXPECT_LE(restarts, 8);
}

TEST(ShockLaw, ASensorThatComesOffIsNoticedAlsoWhileTheModulesRestartNowAndThen) {
  SHOCKPROFILE profile = TenG();
  profile.shock_count = 100;
  ShockRun run(profile);
  ASSERT_TRUE(run.UntilShocks(3));
  run.stand.Rewire(test::StandardShaker(0));
  shaker::JournalEntry alarm;
  for (int restart = 0; alarm.text.isEmpty() && restart < 4; ++restart) {
    alarm = run.UntilAlarm(6);
    run.stand.RestartModules();
  }
  EXPECT_EQ(alarm.text, kLinkLost);
}

TEST(ShockLaw, ALostBlockStopsNoNoiseUnlessItsLimitsGoUnwatched) {
  ShockRun run(TenG());
  const auto quietest = [&](double period_s) {
    double peak_mv = INFINITY;
    for (int gap = 0; gap < 5; ++gap) {
      run.stand.LoseSamples(0.0025);
      for (double passed_s = 0; passed_s < period_s; passed_s += 0.1) {
        run.For(0.1);
        peak_mv = std::min(peak_mv, PeakOf(run.stand.OutputBetween(run.stand.Now() - 0.1, run.stand.Now())));
      }
    }
    return peak_mv;
  };
  run.For(3);
  EXPECT_GT(quietest(2), 10);
  EXPECT_EQ(quietest(0.5), 0);
}

TEST(ShockLaw, AnAmplifierThatIsTurnedUpWhileTheTestIsStoppedMakesNoShockTooStrong) {
  const struct {
    bool preliminary;
    double seconds;
    Stage stage;
    double times;
  } cases[] = {{true, 9, Stage::kResponse, 10},
               {true, 17.5, Stage::kPreliminary, 10},
               {true, 25, Stage::kMain, 30},
               {false, 4, Stage::kResponse, 30},
               {false, 20, Stage::kMain, 30}};
  for (const auto& [preliminary, seconds, stage, times] : cases) {
    for (const bool by_button : {true, false}) {
      SHOCKPROFILE profile = TenG();
      profile.preliminary = preliminary;
      profile.noise_duration_s = 4;
      profile.shock_count = 3;
      ShockRun run(profile);
      run.setup.shaker.displacement_up_mm = run.setup.shaker.displacement_down_mm = 25;
      run.For(seconds);
      EXPECT_EQ(run.results.status.stage, stage);
      const std::optional<double> resumed_s = run.GoOnWithMoreGain(by_button, times);
      EXPECT_EQ(resumed_s.has_value(), !by_button || stage == Stage::kMain) << "only the main stage can be paused";
      if (!resumed_s) continue;
      SCOPED_TRACE(testing::Message() << preliminary << ' ' << seconds << ' ' << by_button);
      EXPECT_TRUE(run.UntilEnd());
      EXPECT_NEAR(PeakOf(run.stand.InputBetween(0, *resumed_s, run.stand.Now())), 10, 0.5);
      EXPECT_EQ(run.results.table.size() + run.stand.CountInJournal("не измерено: 1"), 3);
    }
  }
}

TEST(ShockLaw, NothingIsPlayedAfterTheLastShockWhateverStopsTheTestThere) {
  for (const bool preliminary : {true, false}) {
    SHOCKPROFILE profile = TenG();
    profile.preliminary = preliminary;
    profile.shock_count = 2;
    ShockRun strong(profile);
    strong.setup.shaker.acceleration_g = 11;
    ASSERT_TRUE(strong.UntilShocks(1));
    strong.stand.Rewire(test::StandardShaker(13));
    EXPECT_EQ(strong.UntilAlarm().clause, 31);
    strong.law().Resume();

    ShockRun paused(profile);
    ASSERT_TRUE(paused.UntilShocks(1));
    paused.For(0.85);
    EXPECT_EQ(MainPulses(paused).size(), 2);
    EXPECT_EQ(paused.results.table.size(), 1) << "the other is yet to be judged";
    paused.law().TogglePause();
    paused.law().TogglePause();

    for (ShockRun* run : {&strong, &paused}) {
      const double resumed_s = run->stand.Now();
      ASSERT_TRUE(run->UntilEnd());
      EXPECT_EQ(run->results.table.size(), 2);
      EXPECT_EQ(PeakOf(run->stand.OutputBetween(resumed_s, run->stand.Now())), 0);
    }
  }
}

TEST(ShockLaw, ADeadSensorIsReportedAfterTwentySecondsAndTheResponseIsThenMeasured) {
  ShockRun run(TenG(), test::StandardShaker(0));
  const double start_s = run.stand.Now();
  EXPECT_EQ(run.UntilAlarm().text, kLinkLost);
  EXPECT_NEAR(run.stand.Now() - start_s, 20, 1.1);
  run.stand.Rewire(test::StandardShaker());
  run.law().Resume();
  ASSERT_TRUE(run.Until([&] { return run.stand.CountInJournal("Начинается измерение АФЧХ") == 1; }));
  EXPECT_LT(PeakOf(run.stand.OutputBetween(start_s, run.stand.Now())), 250);
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_NEAR(run.results.table.at(0).acceleration, 10, 0.5);
}

TEST(ShockLaw, ASensorThatComesOffWhileTheResponseIsMeasuredLeavesItsNoiseOutOfIt) {
  SHOCKPROFILE profile = TenG();
  profile.noise_duration_s = 4;
  profile.preliminary = false;
  ShockRun run(profile);
  run.For(3.5);
  test::RigModule noisy = test::StandardShaker();
  noisy.inputs[0] = test::Noise(0.01 * test::kShakerVoltsPerG, 9);
  run.stand.Rewire(noisy);
  EXPECT_EQ(run.UntilAlarm(30).text, kLinkLost);
  EXPECT_EQ(run.results.status.stage, Stage::kResponse);
}

TEST(ShockLaw, ASensorThatComesOffInAPauseDoesNotHaveTheDriveRaised) {
  test::RigModule humming = test::StandardShaker(0);
  humming.inputs[0] = test::Sum({humming.inputs[0], test::Sine(50, 0.5 * test::kShakerVoltsPerG)});
  test::RigModule silent = humming;
  silent.inputs[0] = test::Dc(0);
  for (const bool preliminary : {true, false}) {
    for (const test::RigModule* module : {&humming, &silent}) {
      SHOCKPROFILE profile = TenG();
      profile.preliminary = preliminary;
      ShockRun run(profile);
      ASSERT_TRUE(run.UntilShocks(1));
      run.law().TogglePause();
      run.stand.Rewire(*module);
      run.law().TogglePause();
      const double resumed_s = run.stand.Now();
      EXPECT_EQ(run.UntilAlarm(25).text, kLinkLost);
      EXPECT_LT(PeakOf(run.stand.OutputBetween(resumed_s, run.stand.Now())), 50)
          << preliminary << (module == &silent ? " silent" : " humming");
    }
  }
}

TEST(ShockLaw, UnheardPulsesRaiseAnAlarmInEitherStageOrEndTheTestWithAWord) {
  SHOCKPROFILE profile = TenG();
  profile.shock_count = 20;
  ShockRun run(profile);
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  run.stand.Rewire(test::StandardShaker(0));
  for (const Stage stage :
       {Stage::kPreliminary, Stage::kResponse}) {  // Whoever goes on without a change is asked again.
    EXPECT_EQ(run.UntilAlarm().text, kLinkLost);
    EXPECT_EQ(run.results.status.stage, stage);
    run.law().Resume();
  }
  run.stand.Rewire(test::StandardShaker());
  ASSERT_TRUE(run.UntilStage(Stage::kMain));

  run.stand.Rewire(test::StandardShaker(4.9));
  EXPECT_EQ(run.UntilAlarm().text, kLinkLost);
  EXPECT_TRUE(run.results.table.empty());
  run.stand.Rewire(test::StandardShaker());
  run.law().Resume();
  ASSERT_TRUE(run.UntilShocks(8));
  run.stand.Rewire(test::StandardShaker(0));
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 8);
  EXPECT_EQ(run.stand.CountInJournal(kLinkLost), 4);
  EXPECT_EQ(run.stand.CountInJournal("при выключенном усилителе их не было"), 1);
}

TEST(ShockLaw, HumAsStrongAsThePreliminaryPulsesDoesNotMoveTheFirstMainOne) {
  for (const double mains_hz : {50, 60}) {
    for (const int per_minute : {60, 80}) {
      SCOPED_TRACE(testing::Message() << mains_hz << ' ' << per_minute);
      test::RigModule module = test::StandardShaker();
      module.inputs[1] = module.inputs[0];  // The true motion.
      module.inputs[0] = test::Sum({module.inputs[0], test::Sine(mains_hz, 1 * test::kShakerVoltsPerG)});
      SHOCKPROFILE profile = TenG();
      profile.shocks_per_minute = per_minute;
      profile.noise_mv = 200;
      ShockRun run(profile, module);
      run.setup.shaker.displacement_up_mm = run.setup.shaker.displacement_down_mm = 25;
      for (const int shocks : {1, 2}) {
        ASSERT_TRUE(run.UntilShocks(shocks));
        EXPECT_NEAR(PeakOf(run.stand.InputBetween(1, run.stage_began_s, run.stand.Now())), 10, 0.5);
        run.law().TogglePause();
        run.law().TogglePause();
        ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
      }
    }
  }
}

TEST(ShockLaw, AnAmplifierThatIsTurnedUpInOnePauseAndBackInTheNextCostsNoLevel) {
  ShockRun run(TenG());
  for (const double times : {10, 1}) {
    ASSERT_TRUE(run.UntilShocks(run.results.table.size() + 1));
    const std::optional<double> resumed_s = run.GoOnWithMoreGain(true, times);
    ASSERT_TRUE(resumed_s && run.UntilStage(Stage::kPreliminary) && run.UntilStage(Stage::kMain));
    ASSERT_TRUE(run.UntilShocks(run.results.table.size() + 1));
    EXPECT_NEAR(PeakOf(run.stand.InputBetween(0, *resumed_s, run.stand.Now())), 10, 0.5);
  }
}

TEST(ShockLaw, TheMeasuringNoiseHasItsLevelAgainHoweverFarTheAmplifierIsTurnedUpInSeveralPauses) {
  SHOCKPROFILE profile = TenG();
  profile.amplitude = 2;
  profile.preliminary = false;
  ShockRun run(profile);
  const auto last_second = [&] {
    return dsp::StandardDeviation(run.stand.InputBetween(0, run.stand.Now() - 1, run.stand.Now()));
  };
  run.For(10);
  const double usual_rms = last_second();
  for (const double times : {3, 84, 84}) {
    SCOPED_TRACE(times);
    ASSERT_TRUE(run.UntilShocks(run.results.table.size() + 1));
    ASSERT_TRUE(run.GoOnWithMoreGain(true, times));
    for (int second = 0; second < 20; ++second) {
      run.For(1);
      EXPECT_LT(last_second(), 1.2 * usual_rms);
    }
    EXPECT_GT(last_second(), 0.8 * usual_rms);
  }
}

TEST(ShockLaw, AnAmplifierThatIsTurnedFarDownCostsOneQuestionAndNoLevel) {
  for (const double before : {1, 10}) {
    const double after = before == 1 ? 0.25 : 0.1;
    SCOPED_TRACE(after);
    SHOCKPROFILE profile = TenG();
    profile.amplitude = 2;
    ShockRun run(profile);
    ASSERT_TRUE(run.UntilShocks(1));
    ASSERT_TRUE(run.GoOnWithMoreGain(true, before) && run.UntilShocks(3));
    const std::optional<double> resumed_s = run.GoOnWithMoreGain(true, after);
    EXPECT_EQ(run.UntilAlarm().text, kLinkLost);
    run.law().Resume();
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(run.stand.CountInJournal(kLinkLost), 1);
    EXPECT_NEAR(PeakOf(run.stand.InputBetween(0, *resumed_s, run.stand.Now())), 2, 0.1);
  }
}

TEST(ShockLaw, ASensorThatComesOffAmongThePreliminaryPulsesLeavesNoneOfThemToTheNewResponse) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilShocks(1));
  ASSERT_TRUE(run.GoOnWithMoreGain(true, 0.3) && run.UntilShocks(3));
  run.law().TogglePause();
  run.law().TogglePause();
  run.For(5);
  run.stand.Rewire(test::StandardShaker(0));
  EXPECT_EQ(run.UntilAlarm().text, kLinkLost);
  run.stand.Rewire(test::StandardShaker(3));
  run.law().Resume();
  const double resumed_s = run.stand.Now();
  EXPECT_TRUE(run.UntilEnd());
  EXPECT_NEAR(PeakOf(run.stand.InputBetween(0, resumed_s, run.stand.Now())), 10, 0.5);
}

TEST(ShockLaw, HumOfASensorThatHasComeOffDoesNotSetTheGain) {
  ShockRun run(TenG());
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Sine(50, 0.35 * test::kShakerVoltsPerG);
  run.stand.Rewire(module);
  run.For(25);
  EXPECT_LT(PeakOf(run.Drive()), 200) << "a tenth of the main pulses";
}

TEST(ShockLaw, ADriveBeyondTheShakersVoltageIsJournalledAndClippedAndRisesNoFurther) {
  SHOCKPROFILE profile = TenG(10);
  ShockRun run(profile);
  run.setup.shaker.voltage_v = 0.8f;
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_GT(run.stand.CountInJournal("мВ  превышает допустимый   800.0 мВ"), 0);
  EXPECT_NEAR(PeakOf(run.Drive()), 800, 0.5);
  ASSERT_EQ(run.results.table.size(), 10);
  const auto stroke_mm = [&](int row) { return run.results.table[row].motion.displacement_mm; };
  EXPECT_NEAR(stroke_mm(9), stroke_mm(0), 0.02 * stroke_mm(0)) << "the pulses before and after are not clipped";
}

}  // namespace
}  // namespace qelora::shock
