#include <gmock/gmock.h>

#include <numbers>

#include "dsp/statistics.h"
#include "generators/sweepshake/frequency_curves.h"
#include "generators/sweepshake/references.h"
#include "generators/sweepshake/sweep_law.h"
#include "server/dataport/codes.h"
#include "support/shaker/stand.h"

namespace qelora::sweepshake {
namespace {

using shaker::Method;
using shaker::Role;
using test::PeakOf;
using testing::AllOf;
using testing::Ge;
using testing::Le;

constexpr double kRateHz = 25'000;
constexpr char kAtLevel[] = "в безопасных пределах";
/// The table gets each part of the sweep so long after it is queued.
constexpr double kQueueS = 1.5;
constexpr char kLinkLost[] = "Обрыв связи по каналу!";

SweepProfile Sweep(double from_hz, double to_hz, double seconds, double level_g = 1) {
  return {{{.frequency_hz = from_hz, .amplitude_g = level_g},
           {.frequency_hz = to_hz, .amplitude_g = level_g, .duration_s = seconds}}};
}

SweepProfile Dwell(double hz, double level_g = 1) {
  return Sweep(hz, hz, 100, level_g);
}

/// By its rising zero crossings.
double FrequencyOf(const std::vector<float>& sine) {
  std::vector<double> crossings;
  for (std::size_t i = 1; i < sine.size(); ++i) {
    if (sine[i - 1] < 0 && sine[i] >= 0) crossings.push_back(i - sine[i] / (sine[i] - sine[i - 1]));
  }
  return crossings.size() < 2 ? 0 : kRateHz * (crossings.size() - 1) / (crossings.back() - crossings.front());
}

/// A sweep on the stand, controlled by the table unless `setup.rows` says otherwise.
struct SweepRun {
  explicit SweepRun(const SweepProfile& profile, const test::RigModule& module = test::StandardShaker())
      : stand(module),
        setup{.shaker = test::ShippedShaker(), .rows = {stand.Sensor(0, Role::kControl)}, .profile = profile} {}

  /// Starts at the first call.
  SweepLaw& Law() {
    if (law) return *law;
    started_s = stand.Now();
    return law.emplace(stand.Context(), setup, [this](const SweepProgress& progress) {
      status = progress.status;
      points.insert(points.end(), progress.points.begin(), progress.points.end());
      seconds.insert(seconds.end(), progress.seconds.begin(), progress.seconds.end());
    });
  }
  void For(double duration_s) { stand.Run(Law(), duration_s); }
  shaker::JournalEntry UntilAlarm(double duration_s) { return stand.RunUntilAlarm(Law(), duration_s); }
  bool UntilLevel() {
    return stand.RunUntil(
        Law(), [&] { return stand.CountInJournal(kAtLevel) > 0; }, 60);
  }
  bool UntilEnd(double duration_s) {
    return stand.RunUntil(
        Law(), [&] { return law->HasEnded(); }, duration_s);
  }
  double TableOverLast(double duration_s, int input = 0) const {
    return PeakOf(stand.InputBetween(input, stand.Now() - duration_s, stand.Now()));
  }
  std::vector<float> DriveOverLast(double duration_s) const {
    return stand.OutputBetween(stand.Now() - duration_s, stand.Now());
  }

  test::ShakerStand stand;
  SweepSetup setup;
  std::optional<SweepLaw> law;
  double started_s = 0;
  SweepStatus status;
  std::vector<CurvePoint> points;
  std::vector<shaker::RecordedSecond> seconds;
};

TEST(SweepLaw, HoldsTheLevelThroughTheResonanceWithAnUnbrokenSine) {
  SweepRun run(Sweep(250, 1000, 60));
  ASSERT_TRUE(run.UntilLevel());
  const double level_s = run.stand.Now();
  EXPECT_NEAR(level_s - run.started_s, 22, 3);
  ASSERT_TRUE(run.UntilEnd(62));
  const double end_s = run.stand.Now();
  EXPECT_NEAR(end_s - level_s, kQueueS + 60, 0.1);

  double at_resonance_mv = 0;
  for (double from_s = level_s; from_s < end_s - 0.05; from_s += 0.05) {
    const double level_db = 20 * std::log10(PeakOf(run.stand.InputBetween(0, from_s, from_s + 0.05)));
    ASSERT_NEAR(level_db, 0, 0.6) << from_s - level_s;
    const std::vector<float> drive = run.stand.OutputBetween(from_s - 0.001, from_s + 0.05);
    const double hz = FrequencyOf(drive);
    if (hz < 500) at_resonance_mv = PeakOf(drive);
    // Any sine obeys this recurrence; the attenuator's steps of under 1 % are all that may break it.
    const double twice_cosine = 2 * std::cos(2 * std::numbers::pi * hz / kRateHz);
    double worst = 0;
    for (std::size_t i = 2; i < drive.size(); ++i) {
      worst = std::max(worst, std::abs(drive[i] - twice_cosine * drive[i - 1] + drive[i - 2]));
    }
    ASSERT_LT(worst, 0.01 * PeakOf(drive)) << from_s - level_s;
  }
  EXPECT_NEAR(PeakOf(run.stand.OutputBetween(level_s + 0.5, level_s + 1)), 95, 95 * 0.05);
  EXPECT_NEAR(at_resonance_mv, 20, 20 * 0.05);
  EXPECT_NEAR(FrequencyOf(run.stand.OutputBetween(end_s - 0.05, end_s)), 1000, 5) << "the last point";

  ASSERT_EQ(run.seconds.size(), 60u);
  EXPECT_NEAR(run.seconds[29].frequency_hz, 250 * std::pow(4, 29.5 / 60), 1);
  EXPECT_NEAR(run.seconds[59].levels_g[0], 1, 0.02);
  EXPECT_EQ(run.stand.Events().size(), 3u) << "the noise, the level and the end";

  run.stand.Pass(2.5);
  EXPECT_GT(PeakOf(run.stand.OutputBetween(end_s + 1, end_s + 1.1)), 90) << "the queue plays out";
  EXPECT_EQ(PeakOf(run.stand.OutputBetween(end_s + 1.8, end_s + 2.5)), 0);
}

TEST(SweepLaw, AConstantDisplacementStaysWhatItIsHoweverTheLevelRisesOrFallsWithTheFrequency) {
  test::RigModule noiseless = test::StandardShaker();
  noiseless.inputs[0] = test::Loop(0, 1, 0.002);
  const auto gravities = [](double mm, double hz) { return mm * std::pow(2 * std::numbers::pi * hz, 2) / 9806.65; };
  const struct {
    double mm;
    double first_hz;
    double last_hz;
    Direction direction = Direction::kForward;
    LevelLaw level_law = LevelLaw::kExponential;
    FrequencyLaw frequency_law = FrequencyLaw::kLogarithmic;
  } cases[] = {{12, 5, 18},
               {12, 5, 18, Direction::kReverse},
               {0.76, 10, 55, Direction::kForward, LevelLaw::kLinear, FrequencyLaw::kLinear}};
  for (const auto& [mm, first_hz, last_hz, direction, level_law, frequency_law] : cases) {
    SweepProfileBand first{first_hz, gravities(mm, first_hz)};
    SweepProfileBand last{last_hz, gravities(mm, last_hz), 60, level_law, frequency_law};
    first.given = last.given = Quantity::kDisplacement;
    SweepRun run({.bands = {first, last}, .direction = direction}, noiseless);
    ASSERT_TRUE(run.UntilLevel());
    double judged_s = run.stand.Now();
    ASSERT_TRUE(run.UntilEnd(62)) << run.stand.Events().back().entry.text.toStdString();
    for (; judged_s < run.stand.Now() - 0.5; judged_s += 0.5) {
      const std::vector<float> table = run.stand.InputBetween(0, judged_s, judged_s + 0.5);
      EXPECT_NEAR(PeakOf(table) / gravities(mm, FrequencyOf(table)), 1, 0.025) << judged_s;
    }
  }
}

TEST(SweepLaw, RunsItsPassesInEachDirection) {
  const struct {
    Direction direction;
    double total_s;
    /// At these moments of the test: what is heard.
    std::vector<std::array<double, 3>> time_hz_g;
  } cases[] = {{Direction::kForward, 50, {{{7, 170, 1.7}}, {{21, 187, 0.25}}, {{29, 107, 0.25}}, {{47, 170, 1.7}}}},
               {Direction::kReverse, 50, {{{7, 130, 1.3}}, {{21, 107, 0.25}}, {{29, 187, 0.25}}, {{47, 130, 1.3}}}},
               {Direction::kThereAndBack, 40, {{{7, 170, 1.7}}, {{13, 170, 1.7}}, {{27, 170, 1.7}}, {{33, 170, 1.7}}}}};
  for (const auto& [direction, total_s, moments] : cases) {
    SCOPED_TRACE(static_cast<int>(direction));
    SweepRun run({.bands = {{100, 2}, {200, 4, 10, LevelLaw::kLinear, FrequencyLaw::kLinear}},
                  .passes = 2,
                  .direction = direction,
                  .level_percent = 50});
    ASSERT_TRUE(run.UntilLevel());
    const double start_s = run.stand.Now() + kQueueS;
    ASSERT_TRUE(run.UntilEnd(total_s + 2));
    EXPECT_NEAR(run.stand.Now() - start_s, total_s, 0.1);
    for (const auto& [time_s, hz, level_g] : moments) {
      const std::vector<float> table = run.stand.InputBetween(0, start_s + time_s - 0.05, start_s + time_s + 0.05);
      EXPECT_NEAR(FrequencyOf(table), hz, 2) << time_s;
      EXPECT_NEAR(PeakOf(table), level_g, 0.04 * level_g) << time_s;
    }
    EXPECT_EQ(run.stand.CountInJournal("Выполняется 2-й проход по диапазону"), 1);
    EXPECT_EQ(run.status.passes_left, 1);
  }
}

TEST(SweepLaw, TheWayBackBetweenTwoPassesOverdrivesNoResonanceAndNoiseDoesNotEndIt) {
  const struct {
    QString input;
    double level_g;
    double most_g;
  } cases[] = {{test::Loop(0, 1, 0.002, {test::Resonance(200)}), 1, 1},
               {test::Sum({test::Loop(0, 1, 0.002), test::Sine(50, 0.002)}), 0.05, 0.05 + 0.02}};
  for (const auto& [input, level_g, most_g] : cases) {
    test::RigModule module = test::StandardShaker();
    module.inputs = {input};
    module.channels = {{"Стол", "м/с^2", test::kShakerVoltsPerG / 9.80665}};
    SweepRun run({{{60, level_g}, {600, level_g, 60}}, 2}, module);
    ASSERT_TRUE(run.UntilLevel());
    EXPECT_EQ(run.UntilAlarm(kQueueS + 60 + 30).text.toStdString(), "");
    EXPECT_LT(run.TableOverLast(29) / 9.80665, 1.02 * most_g);
  }
}

TEST(SweepLaw, SeveralControlChannelsAreHeldByTheirMeanOrTheirLargest) {
  for (const shaker::Strategy strategy : {shaker::Strategy::kMean, shaker::Strategy::kMaximum}) {
    test::RigModule module = test::StandardShaker();
    module.channels[1] = {"Оснастка", "м/с^2", test::kShakerVoltsPerG / 9.80665};
    SweepRun run(Dwell(1100), module);
    run.setup.strategy = strategy;
    run.setup.rows = {run.stand.Sensor(0, Role::kControl),
                      run.stand.Sensor(1, Role::kControl, Method::kRms),
                      {.role = Role::kCommonControl}};
    ASSERT_TRUE(run.UntilLevel());
    run.For(kQueueS + 2.5);
    const double table_g = run.TableOverLast(0.5);
    const double fixture_g = run.TableOverLast(0.5, 1) / 9.80665;
    ASSERT_GT(fixture_g, 2 * table_g);
    EXPECT_NEAR(strategy == shaker::Strategy::kMean ? (table_g + fixture_g) / 2 : fixture_g, 1, 0.02);
    EXPECT_NEAR(run.seconds.back().levels_g[2], 1, 0.02);
  }
}

TEST(SweepLaw, TheMethodsAgreeAndOnlyTheSelectiveOneIgnoresAForeignTone) {
  test::RigModule module = test::StandardShaker();
  const auto table_with = [](const QString& term) { return test::Sum({test::Loop(0, 1, 0.002), term}); };
  module.inputs = {table_with(test::Dc(0.3)), table_with(test::Sine(133, 0.05))};
  module.channels.resize(2);
  SweepRun run(Dwell(20), module);
  run.setup.rows.clear();
  for (const int input : {0, 1}) {
    for (const Method method : {Method::kPeak, Method::kRms, Method::kSelective}) {
      run.setup.rows.push_back(
          run.stand.Sensor(input, run.setup.rows.empty() ? Role::kControl : Role::kMeasuring, method));
    }
  }
  ASSERT_TRUE(run.UntilLevel());
  run.For(15);
  const double true_g = PeakOf(run.DriveOverLast(1)) / 100;
  EXPECT_NEAR(true_g, 1, 0.01);
  const std::vector<float>& levels = run.seconds.back().levels_g;
  for (const int row : {0, 1, 2, 5}) EXPECT_NEAR(levels[row], true_g, 0.005) << row;
  for (const int row : {3, 4}) EXPECT_GT(levels[row], 1.08) << row;
}

TEST(SweepLaw, TheCrestIsHeldAndGuardedAlsoWhereAPeriodHasFewSamples) {
  test::RigModule module = test::StandardShaker();
  module.inputs = {test::Loop(0, 1), test::Loop(0, 1.2)};
  module.channels.resize(2);
  for (const double hz : {6250.0, 8333.4, 12'000.0}) {
    SweepRun run(Dwell(hz), module);
    ASSERT_TRUE(run.UntilLevel()) << hz;
    run.For(3);
    const std::vector<float> table = run.stand.InputBetween(0, run.stand.Now() - 1, run.stand.Now());
    EXPECT_NEAR(std::numbers::sqrt2 * dsp::StandardDeviation(table), 1, 0.01) << hz;

    SweepRun guarded(Dwell(hz), module);
    guarded.setup.rows = {guarded.stand.Sensor(0, Role::kControl, Method::kSelective),
                          guarded.stand.Sensor(1, Role::kObserving)};
    guarded.setup.shaker.acceleration_g = 1.18f;
    EXPECT_EQ(guarded.UntilAlarm(30).clause, 33) << hz;
  }
}

TEST(SweepLaw, AQuickSweepFromALowFrequencyRaisesNoFalseAlarmOfTravel) {
  const SweepProfile cases[] = {
      {{{5, 0.5}, {100, 0.5, 30, LevelLaw::kLinear, FrequencyLaw::kLinear}}},
      {{{5, 0.5}, {2000, 0.5, 20, LevelLaw::kLinear, FrequencyLaw::kLinear}}},
      {.bands = {{10, 2}, {200, 2, 10}}, .passes = 2, .direction = Direction::kReverse},
  };
  for (const SweepProfile& profile : cases) {
    SweepRun run(profile);
    // 5 mm at most.
    run.setup.shaker.displacement_up_mm = run.setup.shaker.displacement_down_mm = 5.75;
    EXPECT_EQ(run.UntilAlarm(100).text.toStdString(), "") << profile.bands.back().frequency_hz;
    EXPECT_TRUE(run.Law().HasEnded());
  }
}

TEST(SweepLaw, TheQuickestControlSwingsAtNoFrequency) {
  for (const double hz : {4.0, 5.5, 9.5}) {
    SweepRun run(Sweep(hz, 1.3 * hz, 15, 0.3));
    run.setup.control = 1;
    EXPECT_EQ(run.UntilAlarm(60).text, "") << hz;
    EXPECT_TRUE(run.Law().HasEnded());
    EXPECT_LT(run.TableOverLast(60), 1.05 * 0.3) << hz;
  }
}

TEST(SweepLaw, TheSlowestSinesAreMeasuredOverTwoPeriodsInEveryCycle) {
  const struct {
    double rate_hz;
    double hz;
  } cases[] = {{12'500, 0.5}, {25'000, 1}};
  for (const auto& [rate_hz, hz] : cases) {
    SCOPED_TRACE(hz);
    test::RigModule module = test::StandardShaker();
    module.rate_hz = rate_hz;
    // Only over two periods does the second tone add the same at every phase.
    module.inputs = {test::Loop(0, 1), test::Sum({test::Loop(0, 1), test::Sine(hz / 2, 0.02)})};
    module.channels.resize(2);
    SweepRun run(Dwell(hz, 0.5), module);
    run.setup.shaker = {1e6, 1e6, 1e6, 100, 0.1f, 5000, 5};
    run.setup.rows.push_back(run.stand.Sensor(1, Role::kMeasuring, Method::kRms));
    ASSERT_TRUE(run.UntilLevel());
    run.For(20);
    const std::size_t settled = run.points.size() / 2;
    std::vector<float> levels;
    for (std::size_t i = settled; i < run.points.size(); ++i) levels.push_back(run.points[i].levels_g[1]);
    ASSERT_GT(levels.size(), 400u);
    const dsp::Extremes<float> range = dsp::MinMax(levels);
    EXPECT_LT(range.max - range.min, 0.01);
  }
}

TEST(SweepLaw, TheShakersLimitsPauseADwellOfOneGAtTwentyHertz) {
  // That is 78.0 mm/s and 0.621 mm.
  const struct {
    float shaker::SHAKERINFO::*limit;
    float value;
    int clause;
    const char* told;
  } cases[] = {{&shaker::SHAKERINFO::displacement_down_mm, 0.5, 35, "(0.500 мм)"},
               {&shaker::SHAKERINFO::displacement_down_mm, 0.7, 0, ""},
               {&shaker::SHAKERINFO::velocity_m_s, 0.07, 34, "(70.00 мм/с)"},
               {&shaker::SHAKERINFO::acceleration_g, 0.9, 33, "(0.900 g)"}};
  for (const auto& [limit, value, clause, told] : cases) {
    SweepRun run(Dwell(20));
    run.setup.shaker.*limit = value;
    const shaker::JournalEntry alarm = run.UntilAlarm(35);
    EXPECT_EQ(alarm.clause, clause) << value;
    EXPECT_TRUE(alarm.text.contains(told)) << alarm.text.toStdString();
    run.For(1);
    EXPECT_EQ(run.TableOverLast(0.05) < 0.2, clause != 0) << value;
    if (clause != 0) continue;

    LevelMeter meter(run.stand, 20, 5000);
    ASSERT_TRUE(meter.MeasureDrive(20, run.stand.Now()));
    const Reading reading = meter.Measure(run.setup.rows[0]).value();
    EXPECT_NEAR(reading.velocity_mm_s, 78.0, 78.0 * 0.02);
    EXPECT_NEAR(reading.displacement_mm, 0.621, 0.621 * 0.02);
  }
}

TEST(SweepLaw, AnObservingSensorGuardsTheShakerAndAMeasuringOneDoesNot) {
  for (const Role role : {Role::kObserving, Role::kMeasuring}) {
    SweepRun run(Dwell(180));
    run.setup.shaker.acceleration_g = 5;
    run.setup.rows.push_back(run.stand.Sensor(2, role));
    EXPECT_EQ(run.UntilAlarm(28).text.endsWith("(5.000 g) Изделие"), role == Role::kObserving);
  }
}

TEST(SweepLaw, ADeadSensorIsNoticedWhileTheDriveIsSmall) {
  SweepRun run(Dwell(250), test::StandardShaker(0));
  run.setup.rows[0].method = Method::kSelective;
  const shaker::JournalEntry alarm = run.UntilAlarm(30);
  EXPECT_EQ(alarm.text, "Проверьте крепление датчика Стол");
  EXPECT_EQ(alarm.clause, 29);
  EXPECT_NEAR(run.stand.Now() - run.started_s, 17, 2);
  run.For(3);
  EXPECT_LT(PeakOf(run.DriveOverLast(15)), 30);
}

TEST(SweepLaw, ALooseSensorThatHumsAtTheFrequencyOfTheDriveGetsLittleOfIt) {
  for (const double hum_g : {0.03, 0.3}) {
    for (const bool is_loose_from_start : {true, false}) {
      SCOPED_TRACE(testing::Message() << hum_g << ' ' << is_loose_from_start);
      test::RigModule loose = test::StandardShaker();
      loose.inputs[0] = test::Sine(50, hum_g * test::kShakerVoltsPerG);
      SweepRun run(Dwell(50), is_loose_from_start ? loose : test::StandardShaker());
      if (!is_loose_from_start) {
        ASSERT_TRUE(run.UntilLevel());
        run.law->TogglePause();
        run.For(3);
        run.stand.Rewire(loose);
        run.law->TogglePause();
      }
      EXPECT_EQ(run.UntilAlarm(60).text, "Проверьте крепление датчика Стол");
      EXPECT_LT(PeakOf(run.DriveOverLast(2)), 1.2 * std::max(40.0, 2000 * hum_g));
    }
  }
}

TEST(SweepLaw, HumAtTheFrequencyOfTheDriveAsksNothingOfASoundSensor) {
  for (const double g_per_volt : {0.6, 10.0}) {
    for (const double degrees : {0, 90, 180, 270}) {
      SCOPED_TRACE(testing::Message() << g_per_volt << ' ' << degrees);
      test::RigModule module = test::StandardShaker(g_per_volt);
      module.inputs[0] = test::Sum({module.inputs[0], test::Sine(50, 0.3 * test::kShakerVoltsPerG, degrees)});
      SweepRun run(Dwell(50), module);
      EXPECT_TRUE(run.UntilLevel());
    }
  }
}

TEST(SweepLaw, ADeadSensorStopsTheRiseHoweverFastItIsAndWhateverTheOthersRead) {
  test::RigModule module = test::StandardShaker();
  module.inputs[1] = test::Dc(0);
  for (const bool is_alone : {true, false}) {
    SweepRun run(Dwell(250), module);
    run.setup.rows = {run.stand.Sensor(1, Role::kControl)};
    if (!is_alone) run.setup.rows.push_back(run.stand.Sensor(0, Role::kControl));
    run.setup.strategy = shaker::Strategy::kMean;
    run.setup.ramp_up = 2;
    EXPECT_EQ(run.UntilAlarm(30).text, "Проверьте крепление датчика Оснастка");
    EXPECT_LT(PeakOf(run.DriveOverLast(2)), 30) << is_alone;
  }
}

TEST(SweepLaw, ASensorThatComesOffUnderAWeakDriveIsNoticedInHumAndBesideAnother) {
  // 0.1 g takes 1 mV.
  const auto module_with = [](const QString& second) {
    test::RigModule module = test::StandardShaker();
    module.inputs = {test::Loop(0, 10), second};
    module.channels.resize(2);
    return module;
  };
  const std::pair<shaker::Strategy, QString> cases[] = {{shaker::Strategy::kSingle, test::Sine(50, 0.006)},
                                                        {shaker::Strategy::kMean, test::Dc(0)},
                                                        {shaker::Strategy::kMaximum, test::Sine(50, 0.011)}};
  for (const auto& [strategy, picked_up] : cases) {
    SweepRun run(Dwell(100, 0.1), module_with(test::Loop(0, 10)));
    run.setup.rows = {run.stand.Sensor(1, Role::kControl)};
    if (strategy != shaker::Strategy::kSingle) run.setup.rows.push_back(run.stand.Sensor(0, Role::kControl));
    run.setup.strategy = strategy;
    ASSERT_TRUE(run.UntilLevel());
    run.For(3);
    run.stand.Rewire(module_with(picked_up));
    EXPECT_EQ(run.UntilAlarm(5).text, "Проверьте крепление датчика Оснастка");
    EXPECT_LT(run.TableOverLast(5), 0.21) << picked_up.toStdString();
  }
}

TEST(SweepLaw, ASensorOfAMeanThatOnlyHumsRaisesNoDriveAndOneInANodeIsNoTrouble) {
  test::RigModule module = test::StandardShaker();
  SweepRun run(Dwell(98, 2), module);
  run.setup.rows = {run.stand.Sensor(0, Role::kControl, Method::kSelective),
                    run.stand.Sensor(1, Role::kControl, Method::kSelective)};
  run.setup.strategy = shaker::Strategy::kMean;
  ASSERT_TRUE(run.UntilLevel());
  run.For(3);
  const double level_mv = PeakOf(run.DriveOverLast(1));
  module.inputs[1] = test::Sine(50, 0.3);
  run.stand.Rewire(module);
  EXPECT_EQ(run.UntilAlarm(5).text, "Проверьте крепление датчика Оснастка");
  EXPECT_LT(PeakOf(run.DriveOverLast(5)), 1.5 * level_mv);

  module.inputs[1] = test::Loop(0, 0.01);
  SweepRun node(Dwell(98), module);
  node.setup.rows = run.setup.rows;
  node.setup.strategy = run.setup.strategy;
  ASSERT_TRUE(node.UntilLevel());
  EXPECT_EQ(node.UntilAlarm(10).text, "");
}

TEST(SweepLaw, AnInputThatClipsPausesTheTestInsteadOfRaisingTheDrive) {
  test::RigModule module = test::StandardShaker();
  module.more_keys = R"("range": 0.1)";  // 1 g, or 100 mV of drive at 100 Hz. The second sensor reads three times that.
  module.inputs[1] = test::Loop(0, 3);
  const struct {
    double level_g;
    Method method;
    Role second;
    const char* alarm;
  } cases[] = {{2, Method::kPeak, Role::kOff, "Перегрузка измерительного канала Стол"},
               {1.05, Method::kSelective, Role::kOff, "Перегрузка измерительного канала Стол"},
               {0.5, Method::kRms, Role::kObserving, "Перегрузка измерительного канала Оснастка"},
               {0.5, Method::kRms, Role::kMeasuring, ""}};
  for (const auto& [level_g, method, second, alarm] : cases) {
    SweepRun run(Dwell(100, level_g), module);
    run.setup.rows = {run.stand.Sensor(0, Role::kControl, method), run.stand.Sensor(1, second)};
    EXPECT_EQ(run.UntilAlarm(40).text.toStdString(), alarm) << level_g;
    EXPECT_LT(PeakOf(run.DriveOverLast(run.stand.Now())), 103) << level_g;
  }
}

TEST(SweepLaw, GoingOnAtOnceWithASensorThatHasComeOffRaisesNothing) {
  SweepRun run(Dwell(100));
  ASSERT_TRUE(run.UntilLevel());
  run.For(3);
  const double level_mv = PeakOf(run.DriveOverLast(1));
  run.stand.Rewire(test::StandardShaker(0));
  for (int answer = 0; answer < 3; ++answer) {
    EXPECT_EQ(run.UntilAlarm(20).clause, 29);
    run.For(0.5);
    run.Law().Resume();
  }
  EXPECT_LT(PeakOf(run.DriveOverLast(run.stand.Now())), 1.2 * level_mv);
}

TEST(SweepLaw, TheLongMeasurementOfALowFrequencyDoesNotMakeTheLoopSwing) {
  test::RigModule module = test::StandardShaker(0.5);
  module.rate_hz = module.dac_rate_hz = 5000;
  for (const double hz : {1.0, 2.0, 4.0}) {
    SweepRun run(Dwell(hz, 0.02), module);
    run.setup.rows[0].method = Method::kSelective;
    EXPECT_EQ(run.UntilAlarm(60).text.toStdString(), "") << hz;
    EXPECT_NEAR(PeakOf(run.DriveOverLast(2)), 40, 2) << hz;
    EXPECT_LT(PeakOf(run.DriveOverLast(run.stand.Now())), 40 * 1.15) << hz;
  }
}

TEST(SweepLaw, AWeakAmplifierEndsTheApproachAtTheFullDrive) {
  SweepRun run(Dwell(250), test::StandardShaker(0.1));
  EXPECT_EQ(run.UntilAlarm(60).clause, 27);
  EXPECT_EQ(run.stand.CountInJournal("Достигнуто максимальное напряжение генератора"), 1);
  run.For(0.2);
  EXPECT_LE(PeakOf(run.DriveOverLast(2)), 5001);
}

TEST(SweepLaw, AFullDriveInTheSweepIsJournalledOnceAndTheCorridorDecides) {
  SweepRun run({{{250, 1}, {250, 4, 40}}}, test::StandardShaker(0.3));
  const shaker::JournalEntry alarm = run.UntilAlarm(90);
  EXPECT_EQ(alarm.clause, 28);
  EXPECT_NEAR(run.status.required_g, 2 * run.TableOverLast(0.1), 0.05);
  EXPECT_EQ(run.stand.CountInJournal("в допустимых пределах"), 1);
  EXPECT_EQ(run.stand.CountInJournal("Достигнуто максимальное"), 2) << "before and after that";
}

TEST(SweepLaw, AnAlarmAtLevelPausesByItselfAndResumingReachesTheLevelAgain) {
  const struct {
    double gain_g_v;
    shaker::TransferWatch watch;
    int clause;
  } cases[] = {{30, {}, 28},          {4, {}, 28},         {0, {}, 29},
               {12, {.max = 11}, 31}, {8, {.min = 9}, 30}, {8, {.is_on = false, .min = 9}, 0}};
  for (const auto& [gain, watch, clause] : cases) {
    SCOPED_TRACE(gain);
    SweepRun run(Dwell(100));
    ASSERT_TRUE(run.UntilLevel());
    run.For(3);
    run.Law().SetTransferWatch(watch);
    run.stand.Rewire(test::StandardShaker(gain));
    EXPECT_EQ(run.UntilAlarm(1).clause, clause);
    if (clause == 0) continue;

    const double elapsed_s = run.status.elapsed_s;
    run.Law().TogglePause();
    run.For(4);
    EXPECT_LT(PeakOf(run.DriveOverLast(5)), 200);
    EXPECT_EQ(PeakOf(run.DriveOverLast(2)), 0);
    EXPECT_EQ(run.status.elapsed_s, elapsed_s);
    run.stand.Rewire(test::StandardShaker());
    run.Law().Resume();
    EXPECT_EQ(run.UntilAlarm(22).text, "");
    EXPECT_THAT(run.TableOverLast(20), AllOf(Ge(0.99), Le(1.05)));
  }
}

TEST(SweepLaw, APauseOfAnyLengthKeepsTheFrequencyAndTheTestsTime) {
  for (const double pause_s : {0.2, 1.0, 1.4, 20.0}) {
    SCOPED_TRACE(pause_s);
    SweepRun run(Sweep(50, 200, 10));
    ASSERT_TRUE(run.UntilLevel());
    run.For(5);
    const double paused_hz = FrequencyOf(run.DriveOverLast(0.1));
    run.Law().TogglePause();
    run.For(pause_s);
    run.Law().TogglePause();
    run.For(3);
    // In a shorter one the level hardly falls, and the sweep goes on.
    if (pause_s >= 1) {
      EXPECT_NEAR(FrequencyOf(run.DriveOverLast(0.2)), paused_hz, 1);
    }
    ASSERT_TRUE(run.UntilEnd(30));
    EXPECT_EQ(run.seconds.size(), 10u);
    EXPECT_LT(run.TableOverLast(run.stand.Now()), 1.06);
    EXPECT_EQ(run.stand.Events().size(), 5u) << "the noise, the level, the pause and its end, the end";
  }
}

TEST(SweepLaw, AnAttenuatorThatAnswersSlowlyHoldsUpNoPause) {
  SweepRun run(Dwell(100));
  ASSERT_TRUE(run.UntilLevel());
  run.stand.DelayAttenuator(0.2);
  run.law->TogglePause();
  for (int step = 0; step < 5; ++step) {
    const double step_s = run.stand.Now();
    run.law->Step();
    EXPECT_LT(run.stand.Now() - step_s, 0.3) << "one answer";
  }
  EXPECT_LT(run.TableOverLast(0.1), 0.3);
}

TEST(SweepLaw, AnInterruptionDropsTheDriveSkipsNothingAndAsksOnlyAfterFiveSeconds) {
  const auto stall = [](SweepRun& run, double seconds) { run.stand.Pass(seconds); };
  const auto restart = [](SweepRun& run, double) { run.stand.RestartModules(); };
  const auto refuse = [](SweepRun& run, double seconds) {
    run.stand.RefuseReads(run.setup.rows[1].id);
    run.For(seconds);
    run.stand.RefuseReads(run.setup.rows[1].id, false);
  };
  const auto freeze = [](SweepRun& run, double seconds) {
    run.stand.Freeze(run.setup.rows[1].id);
    run.For(seconds);
    run.stand.Freeze(run.setup.rows[1].id, false);
  };
  const struct {
    const char* name;
    void (*trouble)(SweepRun&, double);
    double seconds;
  } cases[] = {{"restart", restart, 0}, {"stall", stall, 3}, {"stall", stall, 8}, {"refusal", refuse, 0.02},
               {"refusal", refuse, 8},  {"gone", freeze, 3}, {"gone", freeze, 8}};
  for (const auto& [name, trouble, seconds] : cases) {
    SCOPED_TRACE(testing::Message() << name << ' ' << seconds);
    SweepRun run(Sweep(100, 200, 10));
    run.setup.rows.push_back(run.stand.Sensor(1, Role::kMeasuring));
    ASSERT_TRUE(run.UntilLevel());
    run.For(3);
    const double trouble_s = run.stand.Now();
    trouble(run, seconds);
    run.For(3);
    EXPECT_LT(PeakOf(run.stand.OutputBetween(trouble_s + 1.8, run.stand.Now())), 3);
    EXPECT_EQ(run.stand.CountInJournal(kLinkLost), seconds > 5);
    run.Law().Resume();

    ASSERT_TRUE(run.UntilEnd(40));
    EXPECT_LT(run.TableOverLast(run.stand.Now()), 1.05);
    EXPECT_EQ(run.seconds.size(), 10u);
    double passed_hz = 100;
    for (const CurvePoint& point : run.points) {
      ASSERT_NEAR(point.levels_g[0], 1, 0.03) << point.frequency_hz;
      ASSERT_NEAR(point.frequency_hz, passed_hz, 0.5) << "a part was skipped";
      passed_hz = point.frequency_hz;
    }
  }
}

TEST(SweepLaw, ALostBlockHoldsTheDriveAsItIsAndOnlyAMomentWithoutAWholeMeasurementInterruptsIt) {
  SweepRun run(Dwell(100));
  const auto lose_blocks = [&](double seconds, double period_s) {
    for (const double end_s = run.stand.Now() + seconds; run.stand.Now() < end_s - 0.01; run.For(period_s)) {
      run.stand.LoseSamples(0.0025);
    }
  };
  run.For(2);  // Until the noise is known.
  lose_blocks(40, 1);
  ASSERT_EQ(run.stand.CountInJournal(kAtLevel), 1) << "reached in spite of them";
  lose_blocks(10, 0.5);
  for (double from_s = run.stand.Now() - 10; from_s < run.stand.Now() - 0.01; from_s += 0.1) {
    ASSERT_NEAR(PeakOf(run.stand.InputBetween(0, from_s, from_s + 0.1)), 1, 0.03);
  }

  const double drive_mv = PeakOf(run.DriveOverLast(0.1));
  run.stand.LoseSamples(0.0025);
  run.stand.Rewire(test::StandardShaker(5));  // What is heard now would have the drive raised.
  lose_blocks(0.8, 0.1);
  EXPECT_NEAR(PeakOf(run.DriveOverLast(0.1)), drive_mv, 0.01 * drive_mv);
  lose_blocks(0.6, 0.1);
  EXPECT_EQ(PeakOf(run.DriveOverLast(0.1)), 0);
}

TEST(SweepLaw, AQuickSweepDoesNotGoOnIntoAResonanceUnmeasured) {
  SweepRun run(Sweep(300, 800, 20));
  ASSERT_TRUE(run.UntilLevel());
  run.For(10.5);
  for (int gap = 0; gap < 100; ++gap) {
    run.stand.LoseSamples(0.0025);
    run.For(0.02);
  }
  EXPECT_LT(run.TableOverLast(2), 1.5);
}

TEST(SweepLaw, AFailedWriteIsJournalledOnceAndNothingRises) {
  SweepRun run(Dwell(100));
  ASSERT_TRUE(run.UntilLevel());
  run.stand.FailWrites(-6);
  EXPECT_EQ(run.UntilAlarm(10).text, kLinkLost);
  EXPECT_EQ(run.stand.CountInJournal("Ошибка сервера -6"), 1);
  EXPECT_LT(run.TableOverLast(10), 1.05);
}

TEST(SweepLaw, AStopIsSilentWithinTwoSecondsEvenAfterLateBlocksHaveLengthenedTheQueue) {
  SweepRun run(Dwell(100));
  ASSERT_TRUE(run.UntilLevel());
  for (int spell = 0; spell < 4; ++spell) {
    run.stand.FailWrites(dataport::WriteCode::kOutOfTime);
    run.For(0.3);
    run.stand.FailWrites(0);
    run.For(1);
  }
  ASSERT_NEAR(run.TableOverLast(0.1), 1, 0.05);
  run.Law().Stop();
  run.stand.Pass(4);
  EXPECT_EQ(PeakOf(run.DriveOverLast(2)), 0);
}

TEST(SweepLaw, TheStartTellsHowFarTheLevelIsAboveTheNoise) {
  const struct {
    double noise_g;
    shaker::Color color;
    int clause;
  } cases[] = {{0.2, 0xC8FFC8, 0}, {0.3, 0x28FFFF, 0}, {1.2, 0xC8C8FF, 40}};
  for (const auto& [noise_g, color, clause] : cases) {
    test::RigModule module = test::StandardShaker();
    module.inputs[0] = test::Sine(100, noise_g * test::kShakerVoltsPerG);
    SweepRun run(Dwell(100, 0.5), module);
    run.setup.rows[0].method = Method::kSelective;
    run.For(2);
    const shaker::JournalEntry entry = run.stand.Events().at(0).entry;
    EXPECT_TRUE(entry.text.startsWith("Начальное значение по профилю 0.5000 g, уровень шума "));
    EXPECT_NEAR(entry.text.section(' ', -2, -2).toDouble(), noise_g, 0.0003);
    EXPECT_EQ(entry.color, color);
    EXPECT_EQ(entry.clause, clause);
  }
}

TEST(SweepLaw, AStartSoonAfterAStopTakesNoOldVibrationForNoise) {
  SweepRun run(Dwell(20));
  ASSERT_TRUE(run.UntilLevel());
  run.For(2);
  run.Law().Stop();
  run.stand.Pass(0.3);
  run.law.reset();
  run.For(3);
  EXPECT_EQ(run.stand.CountInJournal("Начальное значение по профилю 1.0000 g, уровень шума 0.0"), 2);
}

TEST(SweepLaw, WorksAtOtherRatesAndGivesTheTransferFunctionOfAReversePass) {
  test::RigModule module = test::StandardShaker();
  module.rate_hz = 12'500;
  module.dac_rate_hz = 62'500;
  SweepRun run(Sweep(403.7, 611.3, 40), module);
  run.setup.profile.direction = Direction::kReverse;
  run.setup.rows[0].method = Method::kSelective;
  ASSERT_TRUE(run.UntilEnd(70));

  MeasuredCurves curves(run.setup.profile.bands, run.setup.rows);
  for (const CurvePoint& point : run.points) curves.Add(point);
  const dsp::Extremum peak = dsp::Maximum(curves.Transfer());
  EXPECT_NEAR(peak.value, 50, 1);
  EXPECT_NEAR(curves.Grid().At(peak.index), 500, 2) << "where the resonance is";
  const dsp::Extremes<float> level = dsp::MinMax(curves.Level(0));
  EXPECT_NEAR(level.min, 1, 0.05);
  EXPECT_NEAR(level.max, 1, 0.05);
}

TEST(SweepLaw, ATestThatStopsInALaterPassShowsNoLevelOfTheWayBack) {
  for (const auto& [first_g, last_g] : {std::pair(0.3, 1.0), std::pair(1.0, 0.3)}) {
    SweepRun run({{{100, first_g}, {200, last_g, 10}}, 2});
    ASSERT_TRUE(run.UntilLevel());
    run.For(kQueueS + 10 + 30 + 3);
    ASSERT_EQ(run.status.passes_left, 1);
    MeasuredCurves curves(run.setup.profile.bands, run.setup.rows);
    for (const CurvePoint& point : run.points) curves.Add(point);
    const ProfileCurves profile(run.setup.profile, Quantity::kAcceleration);
    for (int point = 0; point < kGridPoints; ++point) {
      ASSERT_NEAR(curves.Level(0)[point] / profile.level[point], 1, 0.1) << curves.Grid().At(point);
    }
  }
}

/// A stand whose time can be set back.
struct SetBackStand : test::ShakerStand {
  std::optional<double> Time(shaker::ChannelId channel) override {
    const std::optional<double> time_s = ShakerStand::Time(channel);
    return time_s ? std::optional(*time_s - set_back_s) : std::nullopt;
  }
  void Publish(int /*index*/, double end_s, std::span<const float> /*samples*/) override { published_until_s = end_s; }

  double set_back_s = 0;
  double published_until_s = 0;
};

TEST(References, GoOnAtOnceWhenTheOutputsTimeIsSetBack) {
  SetBackStand stand;
  stand.Pass(10);
  References references;
  for (const double set_back_s : {0, 11}) {
    stand.set_back_s = set_back_s;
    references.KeepAhead(stand);
    EXPECT_EQ(stand.published_until_s, stand.Time(stand.Echo()).value() + 1) << set_back_s;
  }
}

}  // namespace
}  // namespace qelora::sweepshake
