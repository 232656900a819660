#include <gmock/gmock.h>

#include "generators/common/control/templates.h"
#include "generators/sweepshake/band_table.h"
#include "generators/sweepshake/frequency_curves.h"
#include "generators/sweepshake/project_file.h"
#include "generators/sweepshake/sweep_law.h"
#include "support/home.h"
#include "support/shaker/stand.h"

namespace qelora::sweepshake {
namespace {

TEST(Schedule, EachPartOfTheWayBackTakesTenSecondsForADecadeAndAtLeastTen) {
  const struct {
    double last_hz;
    double last_g;
    int passes;
    Direction direction;
    double total_s;
  } cases[] = {{80, 1, 3, Direction::kForward, 3 * 30 + 2 * 30},
               {80, 250, 2, Direction::kReverse, 2 * 30 + 10 + 10 + 30},
               {1000, 1, 2, Direction::kForward, 2 * 30 + 10 + 20 + 10},
               {80, 1000, 1, Direction::kForward, 30},
               {80, 1, 2, Direction::kThereAndBack, 4 * 30},
               {80, 1, 0, Direction::kThereAndBack, 2 * 30}};
  for (const auto& [last_hz, last_g, passes, direction, total_s] : cases) {
    const SweepProfile profile{{{10, 1}, {last_hz, last_g, 30}}, passes, direction};
    EXPECT_NEAR(Schedule(profile).TotalDuration(), total_s, 1e-9) << total_s;
  }
}

TEST(Schedule, LevelsAndLimitsFollowTheLawOfTheirInterval) {
  const struct {
    LevelLaw law;
    Quantity given;
    double level_g;
    Limits limits;
  } cases[] = {{LevelLaw::kLinear, {}, 10 + 70.0 / 3, {-20, -2, 4, 20}},
               {LevelLaw::kExponential, {}, 20, {-20, -2, 4, 20}},
               {LevelLaw::kConstant, Quantity::kAcceleration, 10, {}},
               {LevelLaw::kConstant, Quantity::kVelocity, 20, {}},
               {LevelLaw::kConstant, Quantity::kDisplacement, 40, {}}};
  for (const auto& [law, given, level_g, limits] : cases) {
    const Bands bands{
        {.frequency_hz = 10, .amplitude_g = 10, .given = given},
        {.frequency_hz = 80, .amplitude_g = 80, .duration_s = 30, .level_law = law, .limits = {-48, 0, 6, 48}}};
    const Target target = Schedule({bands}).At(10);
    EXPECT_NEAR(target.frequency_hz, 20, 1e-9);
    EXPECT_NEAR(target.level_g, level_g, 1e-9);
    const ProfileCurves drawn({bands}, Quantity::kAcceleration);
    for (int index = 0; const auto limit : kLimitsFromTop) {
      EXPECT_NEAR(target.limits.*limit, limits.*limit, 1e-9) << level_g;
      const float drawn_g = drawn.limits[index++][std::lround(drawn.grid.PlaceOf(target.frequency_hz))];
      EXPECT_NEAR(drawn_g / (level_g * FactorOfDecibels(limits.*limit)), 1, 1e-3) << level_g;
    }
  }
}

TEST(Schedule, AStartIsRefusedWhatCannotBeRun) {
  const auto refusal = [](const SweepProfile& profile) {
    shaker::SHAKERINFO shaker = test::ShippedShaker();
    if (profile.bands.front().frequency_hz < 2) shaker.min_frequency_hz = 0;
    return CheckForStart(profile, shaker, 8000).value_or("").toStdString();
  };
  EXPECT_THAT(refusal({{{0}, {100}}}), testing::HasSubstr("Частота должна"));
  EXPECT_EQ(refusal({{{0.3}, {100}}}), "Частоту 0.3 Гц невозможно измерить!");
  EXPECT_EQ(refusal({{{0.32}, {4000}}}), "Частоту 4000 Гц невозможно измерить!");
  EXPECT_THAT(refusal({{{4}, {100}}}), testing::HasSubstr("минимальной частоте 5.0"));
  EXPECT_THAT(refusal({{{5}, {5001}}}), testing::HasSubstr("максимальной частоте 5000.0"));
  EXPECT_THAT(refusal({{{5}, {100, 0}}}), testing::HasSubstr("Виброускорение"));
  EXPECT_THAT(refusal({.bands = {{5}, {100}}, .level_percent = 0}), testing::HasSubstr("Виброускорение"));
  EXPECT_THAT(refusal({{{5}, {100, 1, 0}}}), testing::HasSubstr("Длительность"));
  EXPECT_THAT(refusal({{{5, 3}, {100}}}), testing::HasSubstr("виброперемещению 12.5"));
  EXPECT_EQ(refusal({.bands = {{5, 2}, {100}}, .level_percent = 50}), "");
  EXPECT_THAT(refusal({{{5, 0.5}, {100, 90, 100, LevelLaw::kLinear, FrequencyLaw::kLinear}}}),
              testing::HasSubstr("виброперемещению 12.5"))
      << "13 mm at 9 Hz";
  EXPECT_EQ(refusal({{{10}, {100, 50}}, 2, Direction::kReverse}), "")
      << "it goes back to 100 Hz before it goes to 50 g";
  EXPECT_EQ(refusal({Bands(99, {100})}), "");
  EXPECT_NE(refusal({Bands(100, {100})}), "");
  EXPECT_EQ(refusal({Bands(51, {100}), 1, Direction::kThereAndBack}), "");
  EXPECT_NE(refusal({Bands(52, {100}), 1, Direction::kThereAndBack}), "");
}

TEST(LevelMeter, TakesMorePeriodsAtHigherFrequencies) {
  for (const auto& [hz, periods] : {std::pair(2, 2), {10, 4}, {100, 20}, {5000, 101}})
    EXPECT_EQ(PeriodsPerBlock(hz), periods);
}

TEST(ProjectFile, KeepsFieldsThatFillTheirWidthApart) {
  const Project project{.bands = {{100,
                                   0.00123457,
                                   100,
                                   LevelLaw::kConstant,
                                   FrequencyLaw::kLinear,
                                   Quantity::kVelocity,
                                   {-10.125, -3, 3, 6},
                                   7}},
                        .channels = {{-5, 3, 2}},
                        .strategy = 2,
                        .passes = 12,
                        .direction = Direction::kReverse,
                        .transfer_bounds = std::pair(0.5, 70)};
  const QString path = test::ScratchPath("a.kwp");
  ASSERT_TRUE(WriteProject(path, project));
  EXPECT_EQ(
      test::ReadFile(path).replace("\r\n", "|").toStdString(),
      "sweepshake profile version 3|[DIAP START]|     100 0.00123457       100     2     0     7     1 -10.125    -3"
      "     3     6|[DIAP STOP]|[CHAN START]|-5     3     2|[CHAN STOP]|[CONTROL START]|2|[CONTROL STOP]|"
      "[DRIVES START]|12|1|[DRIVES STOP]|[MAINWND START]|0.500000\t70.000000|[MAINWND STOP]|");
  EXPECT_EQ(std::get<Project>(ReadProject(path)), project);

  test::WriteFile(path, test::ReadFile(path).replace("100 0.0", "1000.0"));
  EXPECT_EQ(std::get<shaker::ProfileError>(ReadProject(path)), shaker::ProfileError::kUnreadable);
}

class BandTable : public testing::Test {
 protected:
  std::string Edit(int row, int column, const QString& text) {
    return EditBandCell(bands_, row, column, text, test::ShippedShaker()).toStdString();
  }
  std::string Cell(int row, int column) const { return BandRows(bands_)[row][column].toStdString(); }

  Bands bands_{{20}, {80}};
};

TEST_F(BandTable, TakesWhatIsTypedOrTheNearestThatIsAllowed) {
  const struct {
    int row;
    int column;
    const char* typed;
    const char* shown;
    const char* message;
  } cases[] = {{1, kDurationColumn, "2m", "120", ""},
               {1, kDurationColumn, "1,5ч", "5400", ""},
               {1, kDurationColumn, "90x", "5400", ""},
               {1, kDurationColumn, "500 мс", "5400", ""},
               {1, kDurationColumn, "500 миллисек.", "5400", ""},
               {1, kDurationColumn, "3 мин.", "180", ""},
               {1, kDurationColumn, "0.05", "0.1", "не менее 0.1 с"},
               {1, kDurationColumn, "0.05h", "180", ""},
               {0, kFirstLimitColumn, "-3", "3", ""},
               {0, kFirstLimitColumn + 1, "150", "120", ""},
               {2, kFirstLimitColumn + 2, "0", "0", ""},
               {2, kFirstLimitColumn + 3, "4", "-4", ""},
               {0, kAccelerationColumn, "101", "100", "по виброускорению 100.0"},
               {0, kVelocityColumn, "2", "1.5", "по виброскорости 1500.000000 мм/с"},
               {0, kDisplacementColumn, "-1", "0", "должно быть больше 0"},
               {0, kDisplacementColumn, "13", "12.5", "по виброперемещению 12.5"},
               {0, kFrequencyColumn, "-1", "5", "по минимальной частоте"},
               {2, kFrequencyColumn, "1e7", "5000", "по максимальной частоте"}};
  for (const auto& [row, column, typed, shown, message] : cases) {
    const std::string told = Edit(row, column, typed);
    EXPECT_EQ(told.empty(), *message == 0) << typed;
    EXPECT_THAT(told, testing::HasSubstr(message));
    EXPECT_EQ(Cell(row, column), shown);
  }
  EXPECT_EQ(EditBandCell(bands_, 0, kAccelerationColumn, "300", shaker::EntryLimits({})), "") << "no shaker yet";
  EXPECT_EQ(Cell(0, kAccelerationColumn), "300");
}

TEST_F(BandTable, SpeedGivesTheDurationAndVelocityTheAcceleration) {
  Edit(1, kSpeedColumn, "1");
  EXPECT_EQ(Cell(1, kDurationColumn), "120");
  SetIntervalLaw(bands_, 1, false);
  EXPECT_EQ(Cell(1, kLawColumn), "Лин");
  EXPECT_EQ(Cell(1, kSpeedColumn), "0.5  Гц/с");

  Edit(2, kFrequencyColumn, "100");
  Edit(2, kVelocityColumn, "0,5");
  EXPECT_EQ(Cell(2, kAccelerationColumn), "32.035");
  EXPECT_EQ(Cell(2, kDisplacementColumn), "0.796");
  EXPECT_EQ(bands_[1].given, Quantity::kVelocity);

  Edit(2, kVelocityColumn, "1.5");
  EXPECT_FALSE(CheckAgainstShaker({bands_}, test::ShippedShaker())) << "the limit itself";
  Edit(2, kFrequencyColumn, "99");
  EXPECT_TRUE(CheckAgainstShaker({bands_}, test::ShippedShaker()).value().contains("по виброскорости"));
}

TEST_F(BandTable, RowsAreAddedHalvedAndDeleted) {
  const auto frequencies = [&] {
    std::vector<double> all;
    for (const SweepProfileBand& band : bands_) all.push_back(band.frequency_hz);
    return all;
  };
  InsertBand(bands_, 1);
  InsertBand(bands_, 4);
  EXPECT_THAT(frequencies(), testing::ElementsAre(20, 50, 80, 80));
  DeleteBand(bands_, -1);
  DeleteBand(bands_, 1);
  EXPECT_THAT(frequencies(), testing::ElementsAre(50, 80));
  DeleteBand(bands_, 0);
  EXPECT_TRUE(bands_.empty());
  InsertBand(bands_, -1);
  EXPECT_THAT(frequencies(), testing::ElementsAre(5, 100));
}

TEST(Preview, DrawsEachLawInEachUnit) {
  const SweepProfile profile{.bands = {{10, 2},
                                       {40, 32, 1},
                                       {50, 12, 1, LevelLaw::kLinear, {}, Quantity::kVelocity},
                                       {110, 99, 1, LevelLaw::kConstant}},
                             .level_percent = 50};
  const auto at = [](const Curve& curve, double hz) { return curve[std::lround((hz - 10) * 400)]; };
  const ProfileCurves in_g(profile, Quantity::kAcceleration);
  EXPECT_NEAR(at(in_g.level, 20), 4, 1e-4);
  EXPECT_NEAR(at(in_g.level, 45), 11, 1e-4);
  EXPECT_NEAR(at(in_g.level, 100), 12, 1e-4);
  EXPECT_NEAR(at(in_g.limits[0], 20), 4 * 1.9953, 1e-3);
  EXPECT_NEAR(at(in_g.limits[2], 100), 12 * 0.70795, 1e-3);
  EXPECT_NEAR(in_g.level.back(), 13.2, 1e-2) << "the velocity of 12 g at 50 Hz";
  EXPECT_NEAR(in_g.limits[0].back(), 13.2 * 1.9953, 1e-2);
  EXPECT_NEAR(at(ProfileCurves(profile, Quantity::kVelocity).level, 20), 4 * 0.07804, 1e-4);
  EXPECT_NEAR(at(ProfileCurves(profile, Quantity::kDisplacement).level, 20), 4 * 0.6210, 1e-3);
}

TEST(MeasuredCurves, JoinTheCyclesAndRelateARowToTheCommonControl) {
  using enum shaker::Role;
  const std::vector<shaker::CHANNELINFO> rows{{.role = kControl}, {}, {.role = kControl}, {.role = kCommonControl}};
  MeasuredCurves curves({{100}, {200}}, rows);
  curves.Add({100, 10, {1, 0, 3, 2}});
  curves.Add({150, 30, {5, 0, 3, 4}});
  constexpr int kAt125Hz = kGridPoints / 4;
  EXPECT_FLOAT_EQ(curves.Transfer()[kAt125Hz], 20);
  EXPECT_FLOAT_EQ(curves.Level(0)[kAt125Hz], 3);
  EXPECT_FLOAT_EQ(curves.RelativeLevel(2)[0], 1.5);
  EXPECT_TRUE(curves.RelativeLevel(1).empty());
  EXPECT_FLOAT_EQ(curves.Transfer().back(), 0.001f) << "not swept yet";
}

TEST(MeasuredCurves, ADwellIsALine) {
  const Bands dwell{{180, 0.5}, {180, 0.5}};
  const ProfileCurves profile({dwell}, Quantity::kAcceleration);
  EXPECT_THAT(profile.level, testing::Each(0.5f));
  EXPECT_THAT(profile.limits[0], testing::Each(testing::FloatNear(0.9976f, 1e-3f)));
  const std::vector<shaker::CHANNELINFO> rows{{.role = shaker::Role::kControl}};
  MeasuredCurves curves(dwell, rows);
  for (const float level_g : {0.4f, 0.51f}) curves.Add({180, 10, {level_g}});
  EXPECT_THAT(curves.Level(0), testing::Each(0.51f));
  EXPECT_THAT(curves.Transfer(), testing::Each(10.0f));
}

TEST(Examples, EachRunsToItsEndOnTheStandardShaker) {
  for (int number = 1; number <= 4; ++number) {
    SCOPED_TRACE(number);
    const auto project =
        std::get<Project>(ReadProject(shaker::TemplatePath(QString("example_SWP_%1.kwp").arg(number))));
    test::ShakerStand stand;
    shaker::ChannelSetup channels;
    channels.SetSensors({stand.Sensor(0, {}), stand.Sensor(1, {}), stand.Sensor(2, {})});
    channels.Load(project.channels);
    channels.LoadStrategy(*project.strategy);
    const SweepSetup setup{test::ShippedShaker(),
                           channels.TestRows(),
                           channels.strategy(),
                           {project.bands, *project.passes, *project.direction}};
    ASSERT_FALSE(CheckForStart(setup.profile, setup.shaker, 25'000));

    SweepLaw law(stand.Context(), setup, [](const SweepProgress&) {});
    const double limit_s = Schedule(setup.profile).TotalDuration() + 40;
    EXPECT_TRUE(stand.RunUntil(
        law, [&] { return !law.IsRunning(); }, limit_s));
    EXPECT_TRUE(law.HasEnded()) << stand.Events().back().entry.text.toStdString();
  }
}

}  // namespace
}  // namespace qelora::sweepshake
