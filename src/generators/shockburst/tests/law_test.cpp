#include <gmock/gmock.h>

#include "generators/shockburst/burst_law.h"
#include "support/shaker/bursts.h"
#include "support/shaker/series_run.h"

namespace qelora::shockburst {
namespace {

using shaker::Stage;
using BurstRun = test::SeriesRun<BurstLaw, BURSTPROFILE>;

constexpr double kRateHz = BurstRun::kRateHz;

/// The stand has no noise that a longer measurement would average out.
BURSTPROFILE FiveG(int count = 20) {
  return {.amplitude = 5, .low_hz = 20, .high_hz = 2000, .count = count, .noise_duration_s = 2};
}

/// In the true output since the present stage began.
std::vector<test::FoundPulse> Bursts(const BurstRun& run) {
  return test::FindPulses(run.Drive(), 0, 100);
}

TEST(BurstLaw, EveryPeriodGivesItsWholeBurstsOnOneTrainAtTheirLevel) {
  const struct {
    float period_ms;
    float duration_ms;
    float amplitude;
    int count;
  } cases[] = {{300, 160, 5, 40}, {2700, 160, 5, 5}, {4000, 3900, 5, 3}, {1000, 160, 1, 12}};
  for (const auto& [period_ms, duration_ms, amplitude, count] : cases) {
    SCOPED_TRACE(period_ms);
    BURSTPROFILE profile = FiveG(count);
    profile.period_ms = period_ms;
    profile.duration_ms = duration_ms;
    profile.amplitude = amplitude;
    BurstRun run(profile);
    ASSERT_TRUE(run.UntilEnd());
    const std::vector<test::FoundPulse> bursts = Bursts(run);
    ASSERT_EQ(bursts.size(), count);
    ASSERT_EQ(run.results.table.size(), count);
    for (int index = 0; index < count; ++index) {
      EXPECT_NEAR(bursts[index].StartSeconds(kRateHz) - bursts[0].StartSeconds(kRateHz), index * period_ms / 1000,
                  0.001);
      EXPECT_NEAR(bursts[index].LengthSeconds(kRateHz), duration_ms / 1000, 0.001);
      EXPECT_NEAR(run.results.table[index].duration_ms, duration_ms + 10, 20) << "with the ringing of the table";
    }
    EXPECT_NEAR(test::MeanPeak(run.Table(), bursts), amplitude, 0.15 * amplitude);
  }
}

TEST(BurstLaw, ThePreliminaryBurstsOfAWeakTestAreNoStrongerThanItsOwn) {
  BURSTPROFILE profile = FiveG(3);
  profile.amplitude = 0.3f;
  BurstRun run(profile);
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  run.For(2.5);  // Until the noise has died away.
  const double quiet_s = run.stand.Now();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_LT(test::PeakOf(run.stand.InputBetween(0, quiet_s, run.stand.Now())), 0.45);
}

TEST(BurstLaw, PercentagesWeightTheAmplitudeDensitiesThePowerAndTheResonanceIsTakenOut) {
  BURSTPROFILE by_percentage = FiveG();
  by_percentage.dispersion = {{20, 1000, 80}, {1000, 3000, 20}};
  BURSTPROFILE by_density = FiveG();
  by_density.mode = Mode::kDensity;
  by_density.density = {{20, 1000, 0.004f}, {1000, 3000, 0.001f}};
  DeriveDispersion(by_density, "g");
  for (const auto& [profile, step_db] : {std::pair(by_percentage, 12), {by_density, 6}}) {
    BurstRun run(profile);
    ASSERT_TRUE(run.UntilEnd());
    const auto level_db = [&](double from_hz, double to_hz) {
      return test::MeanBandLevel(run.Table(), Bursts(run), kRateHz, from_hz, to_hz);
    };
    EXPECT_NEAR(level_db(450, 550), level_db(50, 400), 1.5);
    EXPECT_NEAR(level_db(50, 950) - level_db(1050, 1950), step_db, 1);
    EXPECT_GT(level_db(1050, 1950) - level_db(2200, 3000), 30);
  }
}

TEST(BurstLaw, ADensityHasItsLevelAtAnyLengthOfTheBurstsAlsoWhereThePassBandCutsIt) {
  const struct {
    float from_hz;
    float to_hz;
    float duration_ms;
    int count;
  } cases[] = {{20, 2000, 160, 40}, {50, 500, 160, 40}, {100, 300, 40, 40}, {20, 2000, 3900, 3}, {50, 500, 1500, 5}};
  for (const auto& [from_hz, to_hz, duration_ms, count] : cases) {
    BURSTPROFILE profile = FiveG(count);
    profile.mode = Mode::kDensity;
    profile.density = {{20, 2000, 0.002f}};
    profile.low_hz = from_hz;
    profile.high_hz = to_hz;
    profile.duration_ms = duration_ms;
    profile.period_ms = std::max(300.0f, duration_ms + 100);
    DeriveDispersion(profile, "g");
    BurstRun run(profile);
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(run.results.table.size(), count);
    const std::vector<float> table = run.Table();
    double power = 0;
    for (const test::FoundPulse& burst : Bursts(run)) {
      const auto risen = static_cast<std::size_t>(profile.rise_ms * kRateHz / 1000);
      const std::span<const float> top = test::SamplesOf(table, burst).subspan(risen);
      power += std::pow(dsp::StandardDeviation(top.first(top.size() - risen)), 2) / count;
    }
    EXPECT_NEAR(10 * std::log10(power / (0.002 * (to_hz - from_hz))), 0, 1.5) << from_hz << ' ' << duration_ms;
  }
}

TEST(BurstLaw, TheBandsAroundASpectrumsPointsEndAtTheShakersFrequencies) {
  BURSTPROFILE profile = FiveG();
  profile.mode = Mode::kSrs;
  profile.srs = {{70, 10}, {400, 12}};
  DeriveDispersion(profile, "g");
  BurstRun run(profile);
  run.setup.shaker.min_frequency_hz = 50;
  run.setup.shaker.max_frequency_hz = 500;
  ASSERT_TRUE(run.UntilEnd());
  const auto level_db = [&](double from_hz, double to_hz) {
    return test::MeanBandLevel(run.Table(), Bursts(run), kRateHz, from_hz, to_hz);
  };
  EXPECT_GT(level_db(60, 150) - level_db(31, 40), 15);
  EXPECT_GT(level_db(200, 480) - level_db(520, 900), 15);
}

TEST(BurstLaw, APauseBetweenBurstsCostsNoneAndACutBurstIsIssuedAgain) {
  BurstRun run(FiveG(8));
  // A burst is counted when its period is over, and the next one begins.
  std::vector<int> lengths_cs;
  const auto add_lengths = [&] {
    for (const test::FoundPulse& burst : Bursts(run))
      lengths_cs.push_back(std::lround(100 * burst.LengthSeconds(kRateHz)));
  };
  for (const auto& [shocks, into_period_s] : {std::pair(2, 0.5), {5, 0.06}}) {
    ASSERT_TRUE(run.UntilShocks(shocks));
    run.For(into_period_s);
    run.law().TogglePause();
    run.For(3);
    add_lengths();
    run.law().TogglePause();
    ASSERT_TRUE(run.UntilStage(Stage::kMain));
  }
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 8);
  add_lengths();
  EXPECT_THAT(lengths_cs, testing::ElementsAre(16, 16, 16, 16, 16, testing::Lt(12), 16, 16, 16));
}

TEST(BurstLaw, AnAmplifierThatIsTurnedUpWhileTheTestIsStoppedMakesNoBurstTooStrong) {
  const struct {
    double seconds;
    Stage stage;
    double times;
  } cases[] = {
      {3, Stage::kResponse, 30}, {4.5, Stage::kResponse, 10}, {19, Stage::kPreliminary, 10}, {24, Stage::kMain, 30}};
  for (const auto& [seconds, stage, times] : cases) {
    for (const bool by_button : {true, false}) {
      BurstRun run(FiveG(10));
      run.For(seconds);
      EXPECT_EQ(run.results.status.stage, stage);
      const std::optional<double> resumed_s = run.GoOnWithMoreGain(by_button, times);
      EXPECT_EQ(resumed_s.has_value(), !by_button || stage != Stage::kResponse);
      if (!resumed_s) continue;
      SCOPED_TRACE(testing::Message() << seconds << ' ' << by_button);
      EXPECT_TRUE(run.UntilEnd());
      EXPECT_LT(test::PeakOf(run.stand.InputBetween(0, *resumed_s, run.stand.Now())), 7.5);
      EXPECT_NEAR(test::MeanPeak(run.Table(), Bursts(run)), 5, 0.75);
      EXPECT_EQ(run.results.table.size() + run.stand.CountInJournal("не измерено: 1"), 10);
    }
  }
}

TEST(BurstLaw, AnAmplifierThatIsTurnedDownAHundredTimesCostsOneQuestionAndNoLevel) {
  BurstRun run(FiveG(10));
  ASSERT_TRUE(run.UntilShocks(1));
  ASSERT_TRUE(run.GoOnWithMoreGain(true, 10) && run.UntilShocks(3));
  const std::optional<double> resumed_s = run.GoOnWithMoreGain(true, 0.1);
  EXPECT_EQ(run.UntilAlarm().text, "Обрыв связи по каналу!");
  run.law().Resume();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 10);
  EXPECT_LT(test::PeakOf(run.stand.InputBetween(0, *resumed_s, run.stand.Now())), 7.5);
  EXPECT_NEAR(test::MeanPeak(run.Table(), Bursts(run)), 5, 0.75);
}

TEST(BurstLaw, AfterAPauseTheLevelIsFoundAlsoThroughTheSensorsNoise) {
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Sum({module.inputs[0], test::Noise(0.025 * test::kShakerVoltsPerG, 7)});
  BURSTPROFILE profile = FiveG(6);
  profile.amplitude = 0.5f;
  BurstRun run(profile, module);
  ASSERT_TRUE(run.UntilShocks(1));
  run.law().TogglePause();
  run.law().TogglePause();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 6);
}

TEST(BurstLaw, ThePreliminaryBurstsAfterAPauseDoNotEnterTheShockSpectrum) {
  BurstRun run(FiveG(4));
  int analysed = 0;
  run.setup.report = [&, report = run.setup.report](const shaker::SeriesProgress& progress) {
    if (progress.shock && progress.shock->is_analysed) ++analysed;
    report(progress);
  };
  ASSERT_TRUE(run.UntilShocks(2));
  run.law().TogglePause();
  run.law().TogglePause();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(analysed, 4);
}

TEST(BurstLaw, AfterAPauseAKnockOrHumCostsNoLevel) {
  const QString hum = test::Sine(50, 1 * test::kShakerVoltsPerG);
  const QString noise = test::Noise(0.025 * test::kShakerVoltsPerG, 7);
  for (const double knock_s : {1.8, 2.4, 6.0}) {
    BurstRun run(FiveG(6));
    ASSERT_TRUE(run.UntilShocks(1));
    run.law().TogglePause();
    const QString knock =
        test::Gated(test::Decaying(test::Sine(80, 5 * test::kShakerVoltsPerG, 90), 0.03), run.stand.Now() + knock_s);
    test::RigModule module = test::StandardShaker();
    module.inputs[1] = module.inputs[0];  // The true motion.
    module.inputs[0] = test::Sum({module.inputs[0], hum, noise, knock});
    run.stand.Rewire(module);
    run.law().TogglePause();
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(run.results.table.size(), 6) << knock_s;
    const std::vector<float> table = run.stand.InputBetween(1, run.stage_began_s, run.stand.Now());
    EXPECT_NEAR(test::MeanPeak(table, Bursts(run)), 5, 0.75) << knock_s;
  }
}

TEST(BurstLaw, NothingIsPlayedAfterTheLastBurstWhenAPauseComesBeforeItIsJudged) {
  BurstRun run(FiveG(2));
  ASSERT_TRUE(run.UntilShocks(1));
  run.For(0.5);
  EXPECT_EQ(Bursts(run).size(), 2);
  run.law().TogglePause();
  run.law().TogglePause();
  const double resumed_s = run.stand.Now();
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 2);
  EXPECT_EQ(test::PeakOf(run.stand.OutputBetween(resumed_s, run.stand.Now())), 0);
}

TEST(BurstLaw, ARestartBeforeABurstIsJudgedRaisesNoAlarmAndTheBurstCountsAsGiven) {
  BurstRun run(FiveG(5));
  ASSERT_TRUE(run.UntilShocks(2));
  run.For(0.5);
  run.stand.RestartModules();
  ASSERT_TRUE(run.UntilEnd()) << run.stand.Events().back().entry.text.toStdString();
  EXPECT_EQ(run.results.table.size(), 4);
  EXPECT_EQ(Bursts(run).size(), 5);
}

TEST(BurstLaw, ABurstThatARestartCutsIsIssuedAgainUnlessMostOfItHasBeenGiven) {
  for (const double cut_after_s : {0.02, 0.12}) {
    BurstRun run(FiveG(5));
    ASSERT_TRUE(run.UntilShocks(2));
    run.For(0.5);
    ASSERT_TRUE(
        run.Until([&] { return test::PeakOf(run.stand.OutputBetween(run.stand.Now() - 0.02, run.stand.Now())) > 0; }));
    run.For(cut_after_s);
    run.stand.RestartModules();
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(Bursts(run).size(), cut_after_s < 0.1 ? 6 : 5);
  }
}

TEST(BurstLaw, ABurstWhoseAnswerHasAGapHasStillBeenGiven) {
  BurstRun run(FiveG(5));
  ASSERT_TRUE(run.UntilShocks(2));
  const auto is_hit = [&] {
    return test::PeakOf(run.stand.OutputBetween(run.stand.Now() - 0.02, run.stand.Now())) > 0;
  };
  ASSERT_TRUE(run.Until(is_hit));
  run.For(0.06);
  run.stand.LoseSamples(0.0025);
  ASSERT_TRUE(run.UntilEnd());
  EXPECT_EQ(run.results.table.size(), 4);
  const std::vector<test::FoundPulse> bursts = Bursts(run);
  ASSERT_EQ(bursts.size(), 5);
  const double period = run.profile.period_ms / 1000 * kRateHz;
  EXPECT_NEAR(bursts.back().first - bursts.front().first, 4 * period, 25);
}

TEST(BurstLaw, ALimitPausesAlsoForABurstThatIsJudgedInAPause) {
  BurstRun run(FiveG());
  run.setup.shaker.acceleration_g = 9;
  run.setup.transfer.max = 40;
  ASSERT_TRUE(run.UntilShocks(4));
  run.For(0.5);
  run.stand.Rewire(test::StandardShaker(40));
  run.For(1);
  run.law().TogglePause();
  run.For(2);
  run.law().TogglePause();
  const double resumed_s = run.stand.Now();
  EXPECT_EQ(run.UntilAlarm(0.1).clause, 32);
  EXPECT_EQ(run.stand.CountInJournal("больше верхней границы 40.00 g/В"), 1);
  run.For(4);
  EXPECT_EQ(test::PeakOf(run.stand.OutputBetween(resumed_s, run.stand.Now())), 0);
}

TEST(BurstLaw, BurstsAreWatchedBeforeAnyIsCounted) {
  BurstRun strong(FiveG());
  strong.setup.shaker.acceleration_g = 4;
  ASSERT_TRUE(strong.UntilStage(Stage::kPreliminary));
  strong.stand.Rewire(test::StandardShaker(60));
  EXPECT_EQ(strong.UntilAlarm().clause, 32);
  EXPECT_EQ(strong.results.status.stage, Stage::kPreliminary);

  BurstRun unheard(FiveG(1000));
  ASSERT_TRUE(unheard.UntilStage(Stage::kMain));
  unheard.stand.Rewire(test::StandardShaker(0));
  EXPECT_EQ(unheard.UntilAlarm(6).clause, 30);
}

TEST(BurstLaw, ADriveThatIsClippedMakesNoBurstTooStrongAndMissesNoneAtAnyRate) {
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Loop(0, 1, 0.002, {test::LowPass(800, 5)});
  BURSTPROFILE profile = FiveG(6);
  profile.amplitude = 2.5f;
  profile.high_hz = 10'000;
  for (const double rate_hz : {25'000, 50'000}) {
    module.rate_hz = rate_hz;
    module.dac_rate_hz = 4 * rate_hz;
    BurstRun run(profile, module);
    run.setup.shaker.max_frequency_hz = profile.high_hz;
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_GT(run.stand.CountInJournal("превышает допустимый"), 0);
    EXPECT_LT(test::PeakOf(run.Table()), 2 * profile.amplitude);
    EXPECT_EQ(run.results.table.size(), 6) << rate_hz;
  }
}

TEST(BurstLaw, AfterABurstThatClipsTheInputTheLevelIsFoundWithoutAnotherAlarm) {
  test::RigModule module = test::StandardShaker();
  module.more_keys = R"("range": 0.3)";  // 3 g
  BURSTPROFILE profile = FiveG();
  profile.amplitude = 1.2f;
  BurstRun run(profile, module);
  ASSERT_TRUE(run.UntilStage(Stage::kPreliminary));
  run.stand.Rewire(test::StandardShaker(60));
  EXPECT_EQ(run.UntilAlarm(10).text, "Перегрузка измерительного канала Стол");
  run.law().Resume();
  ASSERT_TRUE(run.UntilStage(Stage::kMain));
  ASSERT_TRUE(run.UntilShocks(10));
  EXPECT_NEAR(test::MeanPeak(run.Table(), Bursts(run)), 1.2, 0.2);
}

TEST(BurstLaw, ASensorAtItsRailIsNoQuietOne) {
  test::RigModule railed = test::StandardShaker();
  railed.inputs[0] = test::Sum({railed.inputs[0], test::Dc(100)});
  BurstRun run(FiveG(3), railed);
  const double start_s = run.stand.Now();
  EXPECT_EQ(run.UntilAlarm().text, "Перегрузка измерительного канала Стол");
  EXPECT_NEAR(run.stand.Now() - start_s, 20, 1);
  EXPECT_EQ(test::PeakOf(run.Drive()), 0);
  run.law().Resume();
  run.For(2);
  run.stand.Rewire(test::StandardShaker());
  ASSERT_TRUE(run.UntilEnd());
  ASSERT_EQ(run.results.table.size(), 3);
  for (const shaker::ShockRow& row : run.results.table) EXPECT_NEAR(row.duration_ms, 170, 20);
}

TEST(BurstLaw, ASpecimenThatRingsFromBurstToBurstIsTested) {
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Loop(0, 1, 0.002, {test::LowPass(40, 20)});
  for (const auto& [period_ms, duration_ms] : {std::pair(300, 160), {4000, 3990}}) {
    BURSTPROFILE profile = FiveG(10);
    profile.period_ms = period_ms;
    profile.duration_ms = duration_ms;
    profile.amplitude = 0.05f;
    BurstRun run(profile, module);
    ASSERT_TRUE(run.UntilEnd()) << duration_ms;
    EXPECT_EQ(run.results.table.size(), 10) << duration_ms;
  }
}

TEST(BurstLaw, ASensorThatComesOffEndsTheTestWithItsReason) {
  const struct {
    Stage stage;
    double hum_g;
    const char* reason;
  } cases[] = {{Stage::kPreliminary, 0, "Высокий уровень шумов"},
               {Stage::kPreliminary, 0.05, "Высокий уровень шумов"},
               {Stage::kMain, 0, "Обрыв связи по каналу!"},
               {Stage::kMain, 4, "Обрыв связи по каналу!"}};
  for (const auto& [stage, hum_g, reason] : cases) {
    BurstRun run(FiveG(3));
    run.setup.transfer.is_on = false;
    ASSERT_TRUE(run.UntilStage(stage));
    test::RigModule module = test::StandardShaker(0);
    module.inputs[0] = test::Sum({module.inputs[0], test::Sine(50, hum_g * test::kShakerVoltsPerG)});
    run.stand.Rewire(module);
    ASSERT_TRUE(run.UntilEnd());
    EXPECT_EQ(run.stand.CountInJournal(reason), 1) << hum_g;
    EXPECT_EQ(run.results.status.stage, stage);
    EXPECT_TRUE(run.results.table.empty());
  }
}

}  // namespace
}  // namespace qelora::shockburst
