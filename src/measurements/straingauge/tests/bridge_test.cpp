#include "measurements/straingauge/bridge.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "measurements/straingauge/program.h"
#include "platform/text.h"
#include "support/home.h"
#include "support/signals.h"

namespace qelora::straingauge {
namespace {

constexpr int kLength = 2500;

std::vector<float> Level(float volts) {
  return std::vector<float>(kLength, volts);
}

std::vector<float> Carrier(double period, double peak, double degrees = 0, double dc = 0) {
  return test::SineBlock(kLength, 1 / period, peak, degrees, dc);
}

Bridge BridgeFor(const Settings& settings) {
  Bridge bridge;
  bridge.Configure(settings);
  return bridge;
}

constexpr Settings kLoadCell{.header = {}, .sensitivity_mv_per_v = 2, .range = 100, .relative = 1};

TEST(Bridge, ReadsEveryKindOfExcitationWholeOrInPieces) {
  const struct {
    const char* name;
    int relative, alternating, invert;
    std::vector<float> output, excitation;
    double expected;
  } cases[] = {
      {"direct", 1, 0, 0, Level(0.01), Level(5), 100},
      {"volts taken for a ratio", 0, 0, 0, Level(0.01), {}, 500},
      {"no supply", 1, 0, 0, Level(0.01), Level(0), NAN},
      {"in-phase part", 1, 1, 0, Carrier(25, 0.01, 60, 0.5), Carrier(25, 5), 50},
      {"antiphase", 1, 1, 0, Carrier(25, 0.01, 180), Carrier(25, 5), -100},
      {"inverted", 1, 1, 1, Carrier(25, 0.01, 180), Carrier(25, 5), 100},
      {"RMS", 0, 1, 0, Carrier(25, 0.01 * std::numbers::sqrt2, 10), {}, 500},
      {"no carrier", 1, 1, 0, Level(0.01), Level(5), NAN},
  };
  for (const auto& c : cases) {
    for (const float smoothing_ms : {10, 100}) {
      Settings settings = kLoadCell;
      settings.relative = c.relative;
      settings.alternating_current = c.alternating;
      settings.invert = c.invert;
      settings.smoothing_ms = smoothing_ms;
      Bridge bridge = BridgeFor(settings);
      const auto is_expected = testing::NanSensitiveDoubleNear(c.expected, 2e-3);
      for (const float value : bridge.Measure(c.output, c.excitation))
        EXPECT_THAT(double{value}, is_expected) << c.name;
      EXPECT_THAT(bridge.Smoothed(), is_expected) << c.name;
    }
  }
}

TEST(Bridge, SmoothingTimeSetsTheBlockAndItsPieces) {
  const struct {
    float smoothing_ms;
    int length;
    std::size_t values;
  } cases[] = {{10, 2500, 10}, {40, 2500, 3},  {1e-30f, 2500, 250}, {0, 2500, 1},
               {-5, 2500, 1},  {300, 7500, 1}, {1e30f, 500'000, 1}};
  for (const auto& [smoothing_ms, length, values] : cases) {
    const Settings settings{.header = {}, .smoothing_ms = smoothing_ms};
    EXPECT_EQ(PlanFor(settings, 25'000).length, length) << smoothing_ms;
    EXPECT_EQ(BridgeFor(settings).Measure(Level(1), {}).size(), values) << smoothing_ms;
  }

  std::vector<float> step = Level(0);
  std::fill(step.begin() + 2000, step.end(), 0.01f);
  Bridge bridge = BridgeFor(kLoadCell);
  const std::span<const float> values = bridge.Measure(step, Level(5));
  EXPECT_EQ(values[7], 0);
  EXPECT_FLOAT_EQ(values[8], 100);
  EXPECT_FLOAT_EQ(bridge.Measure(std::vector(5, 0.01f), std::vector(5, 5.0f))[0], 100);
}

TEST(Bridge, ShowsTheMeanOfTheWholeStepHoweverShortTheSmoothing) {
  const std::vector<float> hum = test::SineBlock(kLength, 50 / 25'000.0, 0.001 * std::numbers::sqrt2, 0, 0.005);
  Bridge bridge = BridgeFor(kLoadCell);
  EXPECT_GT(std::ranges::max(bridge.Measure(hum, Level(5))), 55) << "The channel follows it.";
  EXPECT_NEAR(bridge.Smoothed(), 50, 1e-3);
}

TEST(Bridge, CarriesTheUnfinishedPeriodButNoMore) {
  Bridge bridge = BridgeFor({.header = {}, .alternating_current = 1, .smoothing_ms = 100});
  std::vector<float> carrier = Carrier(1000, 1);
  bridge.Measure(carrier, {});
  EXPECT_EQ(bridge.Carry(), 445);  // The sine passes a third of its peak 55 samples into each period.
  carrier.resize(4 * kLength);
  bridge.Measure(carrier, {});
  EXPECT_EQ(bridge.Carry(), 1000);
}

TEST(Bridge, ResetsToTheTargetHoweverOftenItIsAsked) {
  Bridge bridge = BridgeFor(kLoadCell);
  const auto settle = [&](int blocks) {
    for (int block = 0; block < blocks; ++block) bridge.Measure(Level(0.01), Level(5));
    return bridge.Smoothed();
  };
  settle(300);
  bridge.ResetTo(20);
  EXPECT_NEAR(settle(1), 100 - 0.07 * 80, 1e-4);
  bridge.ResetTo(20);
  EXPECT_NEAR(settle(300), 20, 1e-4);

  bridge.SetCalibrating(true);
  EXPECT_NEAR(settle(1), 0.002, 1e-8);
  bridge.SetCalibrating(false);
  EXPECT_NEAR(settle(1), 100, 1e-4);
}

TEST(Bridge, BlendsNoValuesOfTwoScales) {
  Bridge bridge = BridgeFor(kLoadCell);
  bridge.Measure(Level(0.01), Level(5));
  Settings doubled = kLoadCell;
  doubled.range *= 2;
  bridge.Configure(doubled);
  bridge.Measure(Level(0.01), Level(5));
  EXPECT_NEAR(bridge.Smoothed(), 200, 1e-4);

  bridge.Configure(kLoadCell);
  bridge.ResetTo(0);
  for (int block = 0; block < 2; ++block) {
    bridge.Measure(Level(0.01), Level(5));
    EXPECT_NEAR(bridge.Smoothed(), 0, 1e-4);
  }
}

TEST(Bridge, HasTheFullScaleOfItsReadingWhereNothingScalesThat) {
  constexpr double kLargestOutput = 5000;
  constexpr CalibrationPoint kPoints[] = {{0, 0}, {0.002, -30}};
  const struct {
    const char* name;
    SensorKind kind;
    int use_table;
    float range;
    int relative;
    double expected;
  } cases[] = {
      {"transducer", SensorKind::kTransducer, 0, 100, 1, 100},
      {"transducer without a range", SensorKind::kTransducer, 0, 0, 1, 1},
      {"gauge with a table", SensorKind::kGauge, 1, 100, 1, 30},
      {"relative gauge without one", SensorKind::kGauge, 0, 100, 1, 1},
      {"gauge without one", SensorKind::kGauge, 0, 100, 0, kLargestOutput},
  };
  for (const auto& c : cases) {
    Bridge bridge = BridgeFor(
        {.header = {}, .use_table = c.use_table, .sensor_kind = c.kind, .range = c.range, .relative = c.relative});
    bridge.SetTable(CalibrationTable(kPoints));
    EXPECT_EQ(bridge.FullScale(kLargestOutput), c.expected) << c.name;
  }
  EXPECT_EQ(BridgeFor({.header = {}, .use_table = 1, .sensor_kind = SensorKind::kGauge}).FullScale(7), 7);
}

TEST(Calibration, InterpolatesBetweenTheUsablePointsOfAFile) {
  const auto table_of = [](const QByteArray& text) {
    return CalibrationTable(ReadCalibrationFile(test::WriteFile(test::ScratchPath("a.clb"), text)));
  };
  const CalibrationTable table = table_of("0.3\t100\r\n0.1 -7\n\n0.2 50\n0.1 -200\nend\n0.5 1\n");
  for (const auto& [reading, value] : {std::pair(0.25, 75), {0.05, -200}, {0.2, 50}, {0.3, 100}, {0.6, 100}}) {
    EXPECT_NEAR(table.ValueAt(reading), value, 1e-9) << reading;
  }
  EXPECT_EQ(table.LargestValue(), 200);
  EXPECT_EQ(table_of("0.1 5\n").ValueAt(3), 3);
  EXPECT_EQ(table_of("0.1 5\n0.1 6\n").ValueAt(3), 6);
  EXPECT_EQ(table_of(QByteArray("0 0\n").repeated(15) + "1 10\n2 20\n").ValueAt(3), 10);
}

TEST(Calibration, NameCannotLeaveTheConfigurationFolder) {
  for (const auto& [name, kept] : {std::pair("../../x.clb", "x.clb"), {"C:\\a\\x.clb", "x.clb"}, {"a/..", ""}}) {
    Settings settings;
    platform::WriteField(settings.calibration_file, QString(name));
    Validate(settings);
    EXPECT_EQ(platform::ReadField(settings.calibration_file), kept);
  }
}

}  // namespace
}  // namespace qelora::straingauge
