#include <gmock/gmock.h>

#include <numbers>
#include <numeric>

#include "generators/common/control/motion.h"
#include "generators/randshake/tests/random_stand.h"
#include "server/dataport/codes.h"
#include "support/shaker/density_judge.h"

namespace qelora::randshake {
namespace {

using shaker::Role;
using test::IsInTolerance;

TEST(RandomLaw, ASmoothStageIsReachedGentlyAndHeldForHalfAnHour) {
  TestRun run(FlatProfile({{3000, 100, true}}));
  EXPECT_NEAR(run.ReachLevel() - run.start_s, 41, 5);
  run.For(50);
  EXPECT_TRUE(IsInTolerance(run.Density(), 0.01));
  EXPECT_NEAR(run.DriveRms(20), 405, 0.05 * 405);
  EXPECT_NEAR(run.progress.status.control_g, kFullRms, 0.05 * kFullRms);
  EXPECT_NEAR(run.progress.status.transfer_g_v, 13, 2);
  run.For(1800);
  EXPECT_TRUE(IsInTolerance(run.Density(), 0.01));
  EXPECT_EQ(run.stand.Events().size(), 3) << "the approach, the level and the stage";
}

TEST(RandomLaw, TheLevelHoldsFromWhenItIsReachedAlsoOnEachBand) {
  const RandomProfile flat = FlatProfile({});
  const RandomProfile steep{.is_logarithmic = true, .points = {{20, 0.0001}, {80, 0.04}, {350, 0.04}, {2000, 0.0005}}};
  const struct {
    RandomProfile profile;
    test::RigFilter plant;
    bool is_smooth;
  } cases[] = {{flat, {test::Resonance(500, 10)}, false},
               {flat, {test::Resonance(500)}, true},
               {FlatProfile({}, 16384), {test::Resonance(500)}, false},
               {steep, {test::Resonance(120, 4), test::Resonance(900, 6)}, false}};
  for (const auto& [profile, plant, is_smooth] : cases) {
    SCOPED_TRACE(&profile - &cases[0].profile);
    TestRun run(profile, Table(plant));
    run.setup.profile.stages = {{3000, 100, is_smooth}};
    const double level_s = run.ReachLevel();
    run.For(20);
    // On the judge's lines.
    const Target target({.is_logarithmic = profile.is_logarithmic, .points = profile.points}, 25'000);
    EXPECT_GT(run.Quietest(level_s + 2), 0.93 * target.preview.rms_g);
    EXPECT_LT(run.Loudest(run.start_s), 1.07 * target.preview.rms_g);

    const std::vector<double> density = test::WelchDensity(run.stand.InputBetween(0, level_s + 2, level_s + 10));
    for (int first = 10; first < 300; first += first / 2) {
      const int end = first + first / 2;
      const double given = std::accumulate(&density[first], &density[end], 0.0);
      const double due = std::accumulate(&target.curves.density[first], &target.curves.density[end], 0.0);
      EXPECT_NEAR(10 * std::log10(given / due), 0, 1) << first * test::kWelchSpacingHz;
    }
  }
}

TEST(RandomLaw, TheFinestLinesSettleToo) {
  TestRun run(FlatProfile({{3000, 100, true}}, 16384));
  run.ReachLevel();
  run.For(60);
  EXPECT_TRUE(IsInTolerance(run.Density(), 0.01));
}

TEST(RandomLaw, ABandOfThreeLinesGetsItsDensityToo) {
  TestRun run({.points = {{50, 0.01}, {70, 0.01}}, .stages = {kLongAbruptStage}}, Table({}));
  run.ReachLevel();
  run.For(120);
  const std::vector<double> density = test::WelchDensity(run.Last(100));
  // The lines of 55, 61 and 67 Hz.
  EXPECT_NEAR(10 * std::log10(std::accumulate(&density[9], &density[12], 0.0) / 0.03), 0, 0.5);
}

TEST(RandomLaw, AbruptStagesNeitherOvershootNorMissTheirLevels) {
  const struct {
    test::RigFilter plant;
    double late_s;
  } cases[] = {{{test::Resonance(500)}, 1.2}, {{}, 0.2}, {{test::Resonance(500, 10)}, 0.7}};
  for (const auto& [plant, late_s] : cases) {
    SCOPED_TRACE(late_s);
    TestRun run(FlatProfile({{40, 25, false}, {45, 100, false}}), Table(plant), late_s);
    EXPECT_LT(run.ReachLevel() - run.start_s, 12);
    const double second_stage_s = run.Until("Начинается 2-й этап. Интегральный уровень 4.450 (100.0% 0.0дБ)");
    EXPECT_TRUE(IsInTolerance(run.Density(), 0.0025));
    EXPECT_LT(run.Loudest(run.start_s), 1.15 * kFullRms / 2);

    ASSERT_TRUE(run.stand.RunUntil(
        *run.law, [&] { return run.law->HasEnded(); }, 50));
    EXPECT_TRUE(IsInTolerance(run.Density(), 0.01));
    EXPECT_LT(run.Loudest(second_stage_s), 1.15 * kFullRms);
    EXPECT_EQ(run.recorded, 85);
    run.For(2);
    EXPECT_EQ(run.DriveRms(1.9), 0);
  }
}

TEST(RandomLaw, AfterAJumpTheSensorsAreJudgedAndTheDensitiesAveragedAnew) {
  TestRun run({.points = {{20, 0.1}, {2000, 0.1}}, .stages = {{50, 1, false}, {3000, 100, false}}},
              test::StandardShaker());
  run.setup.shaker.voltage_v = 10;
  run.setup.strategy = shaker::Strategy::kMean;
  run.setup.rows = {
      run.stand.Sensor(0, Role::kControl), run.stand.Sensor(1, Role::kControl), {.role = Role::kCommonControl}};
  run.setup.live = {.averages = 100, .transfer = {.min = 5, .max = 50}};
  run.spectra.later_s[run.stand.Echo()] = 0.8;
  run.Start();
  EXPECT_EQ(run.NextAlarm(40), "");
  run.Until("2-й этап");
  EXPECT_EQ(run.NextAlarm(20), "");
  const std::vector<float>& drawn = run.progress.averaged.back();
  EXPECT_NEAR(std::accumulate(&drawn[10], &drawn[310], 0.0) / 300, 0.1, 0.01);
}

TEST(RandomLaw, SmoothStagesRampInPowerAlsoThroughSilence) {
  TestRun run(FlatProfile({{25, 100, false}, {8, 0, false}, {40, 80, true}, {100, 80, true}}), Table({}));
  run.ReachLevel();
  run.Until("3-й этап");
  EXPECT_EQ(run.DriveRms(5), 0);
  run.For(22);
  EXPECT_NEAR(run.Rms(2), kFullRms * std::sqrt(0.4), 0.15);
  run.For(22);
  EXPECT_NEAR(run.Rms(3), kFullRms * std::sqrt(0.8), 0.15);
}

TEST(RandomLaw, AfterAScheduleThatBeginsWithSilenceTheFirstLevelIsReachedBeforeItsTimeRuns) {
  for (const bool is_smooth : {false, true}) {
    TestRun run(FlatProfile({{10, 0, false}, {20, 100, is_smooth}, {15, 100, false}}));
    run.setup.profile.tones = {{300, 300, 0.1, 0}};
    run.ReachLevel();
    run.Until("2-й этап");
    EXPECT_EQ(run.DriveRms(5), 0);
    run.Until("3-й этап");
    EXPECT_NEAR(run.Rms(2), kFullRms, 0.1 * kFullRms) << is_smooth;
    EXPECT_LT(run.Loudest(run.start_s), 1.15 * kFullRms) << is_smooth;
    EXPECT_NEAR(run.progress.status.elapsed_s, 30, 1);
  }
}

TEST(RandomLaw, AManualLevelReplacesTheScheduleAndIsHeldAgainstTheShaker) {
  TestRun run(FlatProfile({{10, 100, false}, {3000, 64, false}}));
  run.setup.live.manual_level = LevelShare(-14);
  run.ReachLevel();
  run.For(25);
  EXPECT_NEAR(run.Rms(3), 0.2 * kFullRms, 0.04) << "14 dB less on the table";
  run.law->SetLiveSettings({.manual_level = 0.25});
  run.For(4);
  EXPECT_NEAR(run.Rms(2), 0.5 * kFullRms, 0.1);
  run.stand.Rewire(Table({test::Resonance(500)}, 7));
  run.For(25);
  EXPECT_NEAR(run.Rms(3), 0.5 * kFullRms, 0.1);
  run.law->SetLiveSettings({});
  run.For(4);
  EXPECT_NEAR(run.Rms(2), 0.8 * kFullRms, 0.15);
  EXPECT_EQ(run.stand.CountInJournal("этап"), 0);
}

TEST(RandomLaw, NoSampleExceedsTheVoltageAndNothingWindsUpBehindIt) {
  TestRun run(FlatProfile({{3000, 100, true}}), Table({}));
  run.setup.shaker.voltage_v = 1;
  run.setup.profile.tones = {{300, 300, 30, 0}};
  run.ReachLevel();
  EXPECT_EQ(run.NextAlarm(70), "Необходимо увеличить максимальное напряжение или увеличить коэффициент усиления");
  run.law->Resume();
  run.ReachLevelAgain();
  EXPECT_EQ(run.NextAlarm(50), "") << "the user has chosen to go on";
  EXPECT_THAT(test::PeakOf(run.stand.OutputBetween(run.stand.Now() - 80, run.stand.Now())),
              testing::AllOf(testing::Gt(995), testing::Le(1000)));
  EXPECT_THAT(run.stand.CountInJournal("Достигнуто максимальное напряжение генератора"),
              testing::AllOf(testing::Ge(1), testing::Le(3)));
  EXPECT_EQ(run.stand.CountInJournal("Возможна нехватка мощности генератора"), 1);
  run.law->SetLiveSettings({.manual_level = 0.01});
  run.For(3);
  EXPECT_LT(run.DriveRms(1), 130) << "a tenth of 1 V RMS of noise and 1 V of tone";
}

TEST(RandomLaw, AShortageOfPowerIsToldOnlyWhereTheVoltageDoesNotAllowThePeaks) {
  for (const auto& [voltage_v, warnings] : {std::pair(2.2f, 0), {1.8f, 1}}) {
    TestRun run(FlatProfile({{3000, 100, true}}), Table({}));
    run.setup.shaker.voltage_v = voltage_v;
    run.ReachLevel();
    EXPECT_EQ(run.stand.CountInJournal("Возможна нехватка мощности генератора"), warnings) << voltage_v;
  }
}

TEST(RandomLaw, TheLevelThatIsShownAndRecordedIsTheOneThatIsControlled) {
  // Each sensor is the louder one in half of the band.
  test::RigModule module = test::StandardShaker();
  module.inputs = {test::Loop(0, 3, 0.002, {test::LowPass(700, 0.7)}), test::Loop(0, 1, 0.002)};
  module.channels.resize(2);
  for (const shaker::Strategy strategy : {shaker::Strategy::kMean, shaker::Strategy::kMaximum}) {
    TestRun run(FlatProfile({kLongAbruptStage}), module);
    run.setup.strategy = strategy;
    run.setup.rows = {
        run.stand.Sensor(0, Role::kControl), run.stand.Sensor(1, Role::kControl), {.role = Role::kCommonControl}};
    run.ReachLevel();
    run.For(40);
    EXPECT_NEAR(run.progress.status.control_g, kFullRms, 0.05 * kFullRms) << static_cast<int>(strategy);
    if (strategy == shaker::Strategy::kMaximum) continue;
    EXPECT_NEAR(run.progress.second->levels_g.back(), kFullRms, 0.05 * kFullRms);
  }
}

TEST(RandomLaw, ASecondThatTheServerRefusesAtFirstIsWrittenAgain) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.ReachLevel();
  run.For(10);
  const double settled_s = run.stand.Now();
  for (int second = 0; second < 10; ++second) {
    run.stand.FailWrites(dataport::WriteCode::kNoRings);
    run.For(0.3);
    run.stand.FailWrites(0);
    run.For(0.8);
  }
  EXPECT_GT(run.Quietest(settled_s), 0.85 * kFullRms);
}

TEST(RandomLaw, ASensorAtItsRailAfterAnInterruptionGetsNoMoreDrive) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.ReachLevel();
  run.For(10);
  test::RigModule module = Table();
  module.inputs = {test::Dc(100)};
  run.stand.Rewire(module);
  run.stand.RestartModules();
  const double silent_s = run.stand.Now() + 0.1;
  EXPECT_EQ(run.NextAlarm(5), "Перегрузка измерительного канала Стол");
  run.For(3);
  EXPECT_EQ(test::PeakOf(run.stand.OutputBetween(silent_s, run.stand.Now())), 0);
}

TEST(RandomLaw, SeveralControlChannelsFollowByTheirMeanOrTheirLargest) {
  for (const shaker::Strategy strategy : {shaker::Strategy::kMean, shaker::Strategy::kMaximum}) {
    TestRun run(FlatProfile({kLongAbruptStage}), test::StandardShaker());
    run.setup.strategy = strategy;
    run.setup.rows = {run.stand.Sensor(0, Role::kControl),
                      run.stand.Sensor(1, Role::kControl),
                      run.stand.Sensor(2, Role::kOff),
                      {.role = Role::kCommonControl}};
    run.setup.live.averages = 10;
    run.ReachLevel();
    run.For(50);
    std::vector<double> combined = run.Density(0);
    std::ranges::transform(combined, run.Density(1), combined.begin(), [&](double table, double fixture) {
      return strategy == shaker::Strategy::kMean ? (table + fixture) / 2 : std::max(table, fixture);
    });
    EXPECT_TRUE(IsInTolerance(combined, 0.01)) << static_cast<int>(strategy);
    EXPECT_NEAR(run.progress.averaged.at(3).at(197), 0.01, 0.003) << "at the fixture's resonance";
    EXPECT_LT(run.progress.averaged.at(0).at(197), 0.001);
  }
}

TEST(RandomLaw, AMetricSensorGivesTheSameMotion) {
  test::RigModule module = Table();
  module.channels = {{"Стол", shaker::kMetricAccelerationUnit, test::kShakerVoltsPerG / 9.80665}};
  TestRun run(FlatProfile({kLongAbruptStage}), module);
  run.ReachLevel();
  run.For(40);
  EXPECT_NEAR(run.DriveRms(10), 405, 0.05 * 405);
  EXPECT_NEAR(run.progress.second->levels_g.at(0), kFullRms, 0.3);
}

TEST(RandomLaw, ADeadSensorNeverGetsTheJump) {
  for (const double noise_g : {0.0005, 0.02}) {
    test::RigModule module = Table();
    module.inputs = {test::Noise(noise_g * test::kShakerVoltsPerG, 1)};
    TestRun run(FlatProfile({kLongAbruptStage}), module);
    run.Start();
    EXPECT_EQ(run.NextAlarm(40), "Проверьте крепление датчика Стол");
    EXPECT_LT(run.DriveRms(1), 60) << noise_g;
  }
}

TEST(RandomLaw, AnInputThatClipsPausesTheTestInsteadOfRaisingTheDrive) {
  const struct {
    const char* range;
    double most_rms_g;
  } cases[] = {{R"("range": 0.3)", 1.7}, {R"("range": 1)", kFullRms}};  // 3 and 10 g
  for (const auto& [range, most_rms_g] : cases) {
    test::RigModule module = Table({});
    module.more_keys = range;
    TestRun run(FlatProfile({{3000, 100, true}}), module);
    run.Start();
    EXPECT_EQ(run.NextAlarm(60), "Перегрузка измерительного канала Стол");
    EXPECT_LT(run.DriveRms(1) / 100, most_rms_g) << range;
  }
}

TEST(RandomLaw, ASensorThatIsLeftWithItsOwnLoudNoiseGetsNoMoreDrive) {
  const auto noisy_table = [](double g_per_volt) {
    test::RigModule module = Table({}, g_per_volt);
    module.inputs = {test::Sum({module.inputs[0], test::Noise(0.05 * test::kShakerVoltsPerG, 2)})};
    return module;
  };
  TestRun run(FlatProfile({kLongAbruptStage}), noisy_table(10));
  run.ReachLevel();
  run.law->SetLiveSettings({.manual_level = 0.0002});
  EXPECT_EQ(run.NextAlarm(10), "") << "a level in the noise says nothing of the sensor";
  run.law->SetLiveSettings({});
  EXPECT_EQ(run.NextAlarm(15), "");
  run.stand.Rewire(noisy_table(0));
  EXPECT_EQ(run.NextAlarm(1.2), "Проверьте крепление датчика Стол");
}

TEST(RandomLaw, ASensorThatComesOffAndPicksUpHumOrNoiseGetsNoMoreDrive) {
  for (const QString& picked_up : {test::Sine(50, 0.05), test::Sine(50, 0.9), test::Noise(0.05, 2)}) {
    for (const bool is_alone : {true, false}) {
      test::RigModule module = Table();
      module.inputs << module.inputs[0];
      module.channels.push_back({"Оснастка", "g", test::kShakerVoltsPerG});
      TestRun run(FlatProfile({{12, 1, false}, {3000, 100, false}}), module);
      run.setup.strategy = shaker::Strategy::kMean;
      if (!is_alone) run.setup.rows.push_back(run.stand.Sensor(1, Role::kControl));
      run.ReachLevel();
      EXPECT_EQ(run.NextAlarm(40), "");
      module.inputs[0] = picked_up;
      run.stand.Rewire(module);
      EXPECT_EQ(run.NextAlarm(4), "Проверьте крепление датчика Стол") << is_alone;
      EXPECT_LT(run.DriveRms(1), 1.5 * 405) << is_alone;
    }
  }
}

TEST(RandomLaw, ASensorThatComesOffWhenTheLevelIsJustReachedGetsNoMoreDriveEither) {
  for (const bool is_smooth : {false, true}) {
    for (const double after_s : {0.0, 1.6}) {
      SCOPED_TRACE(testing::Message() << is_smooth << ' ' << after_s);
      test::RigModule module = Table();
      TestRun run(FlatProfile({{3000, 100, is_smooth}}), module);
      run.ReachLevel();
      run.For(after_s);
      module.inputs = {test::Sine(50, 0.1)};
      run.stand.Rewire(module);
      EXPECT_EQ(run.NextAlarm(7), "Проверьте крепление датчика Стол");
      EXPECT_LT(run.DriveRms(1), 1.35 * 405);
    }
  }
}

TEST(RandomLaw, ASensorThatComesOffInAnApproachGetsNoMoreDriveThanTheLevelTakes) {
  for (const QString& picked_up : {test::Sine(50, 0.1), test::Noise(0.1, 2)}) {
    for (const auto& [is_smooth, after_s] : {std::pair(false, 4.0), {true, 8.0}, {true, 20.0}}) {
      SCOPED_TRACE(testing::Message() << picked_up.toStdString() << is_smooth << ' ' << after_s);
      test::RigModule module = Table({test::Resonance(500)}, 40);
      TestRun run(FlatProfile({{3000, 100, is_smooth}}), module);
      run.Start();
      run.Until("Выход на начальный режим");
      run.For(after_s);
      module.inputs = {picked_up};
      run.stand.Rewire(module);
      EXPECT_EQ(run.NextAlarm(60), "Проверьте крепление датчика Стол");
      EXPECT_LT(run.DriveRms(1), 1.3 * 405 / 4);
    }
  }
}

TEST(RandomLaw, NoiseThatComesUpInAPauseIsNoAnswerOfASoundSensor) {
  const struct {
    bool is_smooth;
    double quiet_s, noisy_s;
    double volts;
  } cases[] = {{false, 0, 4, 0.01}, {true, 0, 4, 0.01}, {true, 0.5, 0, 0.05}, {true, 5, 0, 0.05}};
  for (const auto& [is_smooth, quiet_s, noisy_s, volts] : cases) {
    SCOPED_TRACE(testing::Message() << is_smooth << ' ' << quiet_s << ' ' << noisy_s);
    test::RigModule module = Table();
    TestRun run(FlatProfile({{3000, 100, is_smooth}}), module);
    run.ReachLevel();
    run.For(20);
    run.law->TogglePause();
    run.For(quiet_s);
    module.inputs = {test::Sum({module.inputs[0], test::Noise(volts, 2)})};
    run.stand.Rewire(module);
    run.For(noisy_s);
    run.law->TogglePause();
    EXPECT_EQ(run.NextAlarm(60), "");
    EXPECT_NEAR(run.Rms(10), kFullRms, 0.1 * kFullRms);
  }
}

TEST(RandomLaw, NoiseThatPassesForALowLevelRaisesNoDriveOfALooseSensorAndAsksNothingOfASoundOne) {
  for (const bool is_loose : {true, false}) {
    for (const double volts : {0.29, 0.33}) {  // 82 and 94 % of what 10 % gives in the band.
      SCOPED_TRACE(testing::Message() << is_loose << ' ' << volts);
      test::RigModule module = Table();
      TestRun run(FlatProfile({{60, 10, false}, {3000, 100, false}}), module);
      run.ReachLevel();
      run.For(10);
      run.law->TogglePause();
      const QString noise = test::Noise(volts, 2);
      module.inputs = {is_loose ? noise : test::Sum({module.inputs[0], noise})};
      run.stand.Rewire(module);
      run.For(4);
      run.law->TogglePause();
      EXPECT_EQ(run.NextAlarm(120), is_loose ? "Проверьте крепление датчика Стол" : "");
      EXPECT_LT(run.DriveRms(1), 1.3 * 405);
      if (!is_loose) {
        EXPECT_NEAR(run.Rms(10), std::hypot(kFullRms, 0.92 * 10 * volts), 0.05 * kFullRms)
            << "with that of other bands";
      }
    }
  }
}

TEST(RandomLaw, ASensorThatIsLooseFromTheStartGetsLittleDriveForItsNoise) {
  const std::vector<STAGEINFO> schedules[] = {
      {{20, 10, false}, {3000, 100, false}}, {kLongAbruptStage}, {{3000, 100, true}}};
  for (const std::vector<STAGEINFO>& stages : schedules) {
    SCOPED_TRACE(&stages - schedules);
    test::RigModule module = Table();
    module.inputs = {test::Noise(0.33, 2)};  // 1.3 g in the band, which passes for 10 %.
    TestRun run(FlatProfile(stages), module);
    run.Start();
    EXPECT_EQ(run.NextAlarm(120), "Проверьте крепление датчика Стол");
    EXPECT_LT(run.DriveRms(1), 800);
  }
}

TEST(RandomLaw, ASoundTableWhoseNoiseAtRestGoesAwayInTheApproachIsNoLooseSensor) {
  for (const double volts : {0.01, 0.05}) {
    SCOPED_TRACE(volts);
    test::RigModule noisy = Table({}, 1);
    noisy.inputs = {test::Sum({noisy.inputs[0], test::Noise(volts, 2)})};
    TestRun run({.points = {{200, 0.001}, {1200, 0.001}}, .stages = {{3000, 100, true}}}, noisy);
    run.Start();
    run.For(8);
    run.stand.Rewire(Table({}, 1));
    EXPECT_EQ(run.NextAlarm(50), "");
    EXPECT_NEAR(run.Rms(2), 1, 0.1);
  }
}

TEST(RandomLaw, ASensorOfAnotherComputerWhoseClockIsHalfASecondOffReachesTheLevel) {
  test::RigModule module = Table();
  module.inputs = {test::Sum({test::Loop(0, test::kShakerVoltsPerG, 0.5), test::Noise(0.001, 1)})};
  TestRun run({.points = {{20, 0.0005}, {2000, 0.0005}}, .stages = {{3000, 100, true}}}, module);
  run.ReachLevel();
  EXPECT_EQ(run.NextAlarm(10), "");
}

TEST(RandomLaw, ANarrowNoiseThatIsQuietForAMomentIsNoLooseSensor) {
  test::RigModule module = Table({});
  module.inputs = {test::Sum({module.inputs[0], test::Noise(0.0028, 2)})};  // A tenth of the level.
  TestRun run({.lines = 16384, .points = {{11, 0.01}, {19, 0.01}}, .stages = {{3000, 100, false}}}, module);
  run.ReachLevel();
  EXPECT_EQ(run.NextAlarm(600), "");
  run.stand.Rewire(Table({}, 0));
  EXPECT_EQ(run.NextAlarm(3), "Проверьте крепление датчика Стол");
}

TEST(RandomLaw, OneOfTwoSensorsThatComesOffInAPauseRaisesNoDrive) {
  test::RigModule module = Table({});
  module.inputs << module.inputs[0];
  module.channels.push_back({"Оснастка", "g", test::kShakerVoltsPerG});
  TestRun run(FlatProfile({kLongAbruptStage}), module);
  run.setup.rows.push_back(run.stand.Sensor(1, Role::kControl));
  run.setup.strategy = shaker::Strategy::kMean;
  run.ReachLevel();
  run.For(20);
  const double level_mv = run.DriveRms(5);
  run.law->TogglePause();
  module.inputs[1] = test::Noise(5e-5, 2);
  run.stand.Rewire(module);
  run.For(3);
  run.law->TogglePause();
  EXPECT_EQ(run.NextAlarm(40), "Проверьте крепление датчика Оснастка");
  EXPECT_LT(run.DriveRms(1), 1.1 * level_mv);
}

TEST(RandomLaw, ASensorThatComesOffInAPauseAndPicksUpHumOrNoiseGetsNoMoreDriveThanBefore) {
  for (const QString& picked_up : {test::Sine(50, 0.05), test::Noise(0.1, 2)}) {
    for (const bool is_smooth : {false, true}) {
      SCOPED_TRACE(testing::Message() << picked_up.toStdString() << is_smooth);
      test::RigModule module = Table({test::Resonance(500)}, 40);
      TestRun run(FlatProfile({{3000, 100, is_smooth}}), module);
      run.ReachLevel();
      run.For(20);
      run.law->TogglePause();
      module.inputs = {picked_up};
      run.stand.Rewire(module);
      run.For(3);
      run.law->TogglePause();
      EXPECT_EQ(run.NextAlarm(60), "Проверьте крепление датчика Стол");
      EXPECT_LT(run.DriveRms(1), 1.2 * 405 / 4);
    }
  }
}

TEST(RandomLaw, WhatASensorGivesAtRestBesideAWeakFirstStageIsNotExpectedToGrowWithTheDrive) {
  for (const auto& [at_rest, lines] : {std::pair(test::Sine(50, 0.05), 2048), {test::Noise(0.1, 2), 8192}}) {
    test::RigModule module = Table();
    module.inputs = {test::Sum({module.inputs[0], at_rest})};
    TestRun run(FlatProfile({{40, 1, false}, {3000, 100, false}}, lines), module);
    run.ReachLevel();
    EXPECT_EQ(run.NextAlarm(80), "") << at_rest.toStdString();
  }
}

TEST(RandomLaw, OneDeadControlSensorOfTwoForbidsTheJump) {
  test::RigModule module = test::StandardShaker();
  module.inputs[1] = test::Noise(5e-5, 2);
  TestRun run(FlatProfile({kLongAbruptStage}), module);
  run.setup.strategy = shaker::Strategy::kMean;
  run.setup.rows = {
      run.stand.Sensor(0, Role::kControl), run.stand.Sensor(1, Role::kControl), {.role = Role::kCommonControl}};
  run.Start();
  EXPECT_EQ(run.NextAlarm(40), "Проверьте крепление датчика Оснастка");
  EXPECT_LT(run.DriveRms(1), 60);
}

TEST(RandomLaw, AlarmsSilenceAtOnceAndTheTestGoesOnAtItsLevel) {
  TestRun run(FlatProfile({kLongAbruptStage}), Table({}));
  run.ReachLevel();
  run.For(15);
  const auto expect_silence_and_resume = [&](const LiveSettings& live) {
    run.For(3);
    EXPECT_EQ(run.DriveRms(2.9), 0);
    run.stand.Rewire(Table({}));
    run.law->SetLiveSettings(live);
    run.law->Resume();
    const double elapsed_s = run.progress.status.elapsed_s;
    ASSERT_TRUE(run.stand.RunUntil(
        *run.law, [&] { return run.progress.status.elapsed_s > elapsed_s; }, 15));
    EXPECT_NEAR(run.Rms(2), kFullRms, 0.1 * kFullRms);
  };
  run.stand.Rewire(Table({}, 0));
  EXPECT_EQ(run.NextAlarm(1.2), "Проверьте крепление датчика Стол");
  expect_silence_and_resume({.transfer = {.min = 20}});
  EXPECT_EQ(run.NextAlarm(4), "") << "the loop has yet to settle";
  EXPECT_THAT(run.NextAlarm(5), testing::EndsWith(" g/В меньше нижней границы 20.00 g/В"));
  expect_silence_and_resume({.transfer = {.max = 5}});
  EXPECT_THAT(run.NextAlarm(9), testing::EndsWith(" g/В больше верхней границы 5.00 g/В"));
  expect_silence_and_resume({.transfer = {.is_on = false, .max = 5}});
  EXPECT_EQ(run.NextAlarm(10), "");

  run.stand.Rewire(Table({}, 0.1));
  const double settled_mv = run.DriveRms(1);
  run.For(4);
  EXPECT_LT(run.DriveRms(1), settled_mv * std::pow(1.2, 3)) << "a sensor that only grows weak";
}

TEST(RandomLaw, OverloadsOfControlAndObservingChannelsAreCountedDown) {
  const struct {
    Role fixture;
    double limit_g;
    bool alarms;
  } cases[] = {{Role::kObserving, 25, true}, {Role::kMeasuring, 25, false}, {Role::kObserving, 0, false}};
  for (const auto& [fixture, limit_g, alarms] : cases) {
    test::RigModule module = Table({});
    module.inputs << test::Loop(0, 3);
    module.channels.push_back({"Оснастка", "g", test::kShakerVoltsPerG});
    TestRun run(FlatProfile({kLongAbruptStage}), module);
    run.setup.rows.push_back(run.stand.Sensor(1, fixture));
    run.setup.allowed_peaks = 8;
    run.setup.peak_limit_g = limit_g;
    run.Start();
    EXPECT_EQ(run.NextAlarm(20), alarms ? "Превышено максимальное число пиковых значений" : "");
    EXPECT_EQ(run.progress.status.peaks_left, alarms ? 0 : 8);
    if (!alarms) continue;
    run.law->Resume();
    EXPECT_EQ(run.NextAlarm(9), "") << "the count begins anew";
    EXPECT_NE(run.NextAlarm(8), "");
  }
}

TEST(RandomLaw, PeaksThatTheConverterCutsCountAsOverloads) {
  test::RigModule module = Table({});
  module.more_keys = R"("range": 1)";  // 10 g, which 0.4 % of the samples exceed
  TestRun run(FlatProfile({{3000, 62, false}}), module);
  run.setup.allowed_peaks = 8;
  run.setup.peak_limit_g = 11;
  run.Start();
  EXPECT_EQ(run.NextAlarm(40), "Превышено максимальное число пиковых значений");
}

TEST(RandomLaw, AfterAPauseTheLevelIsReachedAnewWhateverHappenedToTheAmplifier) {
  for (const auto& [is_smooth, pause_s] : {std::pair(false, 0.2), {false, 3.0}, {true, 3.0}}) {
    SCOPED_TRACE(testing::Message() << is_smooth << ' ' << pause_s);
    TestRun run(FlatProfile({{3000, 100, is_smooth}}));
    run.setup.profile.tones = {{300, 300, 2, 0}};
    run.ReachLevel();
    run.For(60);
    run.law->TogglePause();
    run.For(pause_s);
    run.law->TogglePause();
    run.For(1);
    const double elapsed_s = run.progress.status.elapsed_s;
    const double resumed_s = run.stand.Now();
    run.stand.Rewire(Table({test::Resonance(500)}, 40));
    ASSERT_TRUE(run.stand.RunUntil(
        *run.law, [&] { return run.progress.status.elapsed_s > elapsed_s; }, 60));
    EXPECT_GT(run.Rms(1), 0.75 * kFullRms);
    run.For(40);
    EXPECT_LT(run.Loudest(resumed_s), 1.15 * kFullRms);
    EXPECT_NEAR(run.Rms(10), std::hypot(kFullRms, std::numbers::sqrt2), 0.1 * kFullRms);
    EXPECT_NEAR(Selective(run.Last(10), 300), 2, 0.2);
  }
}

TEST(RandomLaw, APauseInAnyPhaseOfTheScheduleLeadsBackToItsLevel) {
  for (const char* phase : {"Выход на начальный режим", "Режим установлен", "2-й этап", "3-й этап"}) {
    SCOPED_TRACE(phase);
    TestRun run(FlatProfile({{40, 25, false}, {40, 100, false}, {100, 10, false}}));
    run.Start();
    run.Until(phase);
    run.For(1);
    run.law->TogglePause();
    run.For(3);
    run.stand.Rewire(Table({test::Resonance(500)}, 30));
    run.law->TogglePause();
    const double resumed_s = run.stand.Now();
    EXPECT_LT(run.ReachLevelAgain() - resumed_s, 10);
    run.For(15);
    const double due_g = std::sqrt(run.progress.status.level) * kFullRms;
    EXPECT_NEAR(run.Rms(3), due_g, 0.1 * due_g);
    EXPECT_LT(run.Loudest(resumed_s), 1.15 * due_g);
  }
}

TEST(RandomLaw, PausesAndInterruptionsAreNoTestTimeAndNeverRaiseTheDrive) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.ReachLevel();
  run.For(30);
  const double settled_s = run.stand.Now();
  const auto expect_recovery = [&](double elapsed_s, const char* trouble) {
    run.For(3);
    EXPECT_LE(run.progress.status.elapsed_s, elapsed_s) << trouble;
    run.For(13);
    EXPECT_GT(run.progress.status.elapsed_s, elapsed_s + 5) << trouble;
    EXPECT_NEAR(run.Rms(5), kFullRms, 0.05 * kFullRms) << trouble;
  };

  run.law->TogglePause();
  run.For(0.6);
  EXPECT_GT(run.DriveRms(0.1), 300) << "the queued second plays out";
  run.For(5);
  EXPECT_EQ(run.DriveRms(3.8), 0);
  run.law->TogglePause();
  expect_recovery(run.progress.status.elapsed_s, "a pause");

  run.stand.RestartModules();
  run.For(0.1);
  expect_recovery(run.progress.status.elapsed_s, "a restart");

  run.spectra.is_stuck = true;
  run.For(4);
  EXPECT_EQ(run.DriveRms(0.5), 0);
  run.spectra.is_stuck = false;
  expect_recovery(run.progress.status.elapsed_s, "a late spectrum");

  run.spectra.is_stuck = true;
  EXPECT_EQ(run.NextAlarm(10), "Обрыв связи по каналу!");
  run.spectra.is_stuck = false;
  run.law->Resume();
  expect_recovery(run.progress.status.elapsed_s, "a lost analyser");
  EXPECT_LT(run.Loudest(settled_s), 1.1 * kFullRms);
}

TEST(RandomLaw, ALostBlockHoldsTheDriveForASecondAndFurtherOnesInterruptIt) {
  for (const int lines : {2048, 16384}) {
    SCOPED_TRACE(lines);
    TestRun run(FlatProfile({kLongAbruptStage}, lines));
    run.ReachLevel();
    run.For(20);
    const double level_s = run.stand.Now();
    const double drive_mv = run.DriveRms(5);
    for (int gap = 0; gap < 4; ++gap) {
      run.stand.LoseSamples(0.0025);
      run.For(5.3);
    }
    EXPECT_GT(run.Quietest(level_s), 0.85 * kFullRms);
    EXPECT_LT(run.Loudest(level_s), 1.15 * kFullRms);

    run.stand.Rewire(Table({test::Resonance(500)}, 5));  // What is heard now would have the drive raised.
    double quietest_mv = drive_mv;
    for (int step = 0; step < 30; ++step) {
      if (step % 5 == 0) run.stand.LoseSamples(0.0025);
      run.For(0.1);
      EXPECT_LT(run.DriveRms(0.1), 1.5 * drive_mv);
      quietest_mv = std::min(quietest_mv, run.DriveRms(0.1));
    }
    EXPECT_EQ(quietest_mv, 0);
  }
}

TEST(RandomLaw, BlocksThatAreLostAgainAndAgainPauseTheTestWhateverIsHeardInBetween) {
  for (const double apart_s : {0.1, 1.3, 2.3}) {
    SCOPED_TRACE(apart_s);
    TestRun run(FlatProfile({kLongAbruptStage}));
    run.ReachLevel();
    run.For(20);
    std::string alarm;
    for (double passed_s = 0; alarm.empty() && passed_s < 20; passed_s += apart_s) {
      run.stand.LoseSamples(0.0025);
      alarm = run.NextAlarm(apart_s);
    }
    EXPECT_EQ(alarm, "Обрыв связи по каналу!");
    run.law->Resume();
    run.ReachLevelAgain();
    EXPECT_EQ(run.NextAlarm(20), "");
  }
}

TEST(RandomLaw, PausesOfTheModulesThatFollowEachOtherEndNoTest) {
  for (const int lines : {2048, 16384}) {
    for (const double apart_s : {2, 4, 6, 8}) {
      SCOPED_TRACE(testing::Message() << lines << ' ' << apart_s);
      TestRun run(FlatProfile({kLongAbruptStage}, lines));
      const double level_s = run.ReachLevel();
      run.For(20);
      for (int pause = 0; pause < 4; ++pause) {
        run.stand.RestartModules();
        EXPECT_EQ(run.NextAlarm(apart_s), "");
      }
      run.For(20);
      EXPECT_NEAR(run.Rms(5), kFullRms, 0.05 * kFullRms);
      EXPECT_LT(run.Loudest(level_s), 1.1 * kFullRms);
    }
  }
}

TEST(RandomLaw, AStartSoonAfterAStopTakesNoOldVibrationForNoise) {
  TestRun run(FlatProfile({kLongAbruptStage}));
  run.ReachLevel();
  run.For(5);
  run.law->Stop();
  run.Start();
  run.For(15);
  EXPECT_EQ(run.stand.CountInJournal("Режим установлен"), 2) << "it may jump";
}

}  // namespace
}  // namespace qelora::randshake
