
#include <QTemporaryDir>
#include <cmath>

#include "measurements/tempgauge/main_dialog.h"
#include "platform/bytes.h"
#include "platform/text.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::tempgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(tempgauge, .settings_file = "temp1.cfg", .block_size = 628, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {620, 3});

TEST(Thermometer, TellsA50OhmSensorFromA100OhmOneAndTakesOffTheOffset) {
  const struct {
    float ohms;
    int sensor;
    double offset_deg;
    double celsius;
  } cases[] = {{102, 0, 0, 5.115}, {71.4, 2, 0, 100}, {142.6, 3, 0, 100}, {161.7, 4, 0, 100}, {103.85, 1, 10, 0}};
  for (const auto& [ohms, sensor, offset_deg, celsius] : cases) {
    const Circuit circuit{Excitation::kDirect, kSensors[sensor], offset_deg};
    const std::vector sensor_mv{ohms}, reference_mv{510.0f};
    EXPECT_NEAR(Thermometer().Measure(circuit, {sensor_mv}, {reference_mv}), celsius, 1e-3) << ohms;
  }
}

TEST(Thermometer, HasNoReadingWithoutAnExcitation) {
  const std::vector<float> hum = test::SineBlock(1000, 0.01, 0.002), carrier = test::SineBlock(1000, 0.05, 1),
                           none(1000);
  constexpr double kNoise = 0.0024;
  for (const Excitation excitation : {Excitation::kDirect, Excitation::kAlternating}) {
    for (const std::vector<float>& measured : {hum, carrier, none}) {
      const double celsius = Thermometer().Measure({excitation}, {measured, kNoise}, {hum, kNoise});
      EXPECT_TRUE(std::isnan(celsius)) << celsius;
    }
  }
}

TEST(Thermometer, KeepsTheKindOfADirectCurrentSensorInHeatAndCold) {
  constexpr float kBrokenWire = 1e6f, kOpenInput = 1000;
  constexpr int kSecond = 10;
  const struct {
    const char* name;
    std::vector<float> ohms;
    double celsius;
    int seconds = 4;
    double former_ohms = 0;
  } cases[] = {
      {"100 Ω cools", {107.79f, 80.31f, 60.26f}, -103.2},
      {"50 Ω heats up", {53.9f, 70, 95}, 233.8},
      {"first measured in heat, and then colder", {150.0f, 76.33f}, -61.5},
      {"first measured at 0 °C, and then colder", {100, 76.33f}, -61.5},
      {"first measured without a sensor", {kBrokenWire, 70}, 103.9},
      {"plugged in in the cold", {0, 85}, -39},
      {"plugged in in the heat", {kOpenInput, 65}, 77.9},
      {"100 Ω plugged in, the last one had 50 Ω", {0, 100}, 0, 4, 50},
      {"50 Ω plugged in, as the last one had", {kOpenInput, 88}, 197.4, 4, 50},
      {"a broken wire in the cold", {107.79f, 80.31f, kBrokenWire, 0, 80.31f}, -51.1},
      {"a loose contact in the cold", {107.79f, 107.79f, 107.79f, 80.31f, 40, 80.31f}, -51.1, 1},
      {"another sensor of 50 Ω", {107.79f, 53.9f}, 20.3},
      {"another sensor of 100 Ω", {53.9f, 107.79f}, 20.2},
      {"taken for 50 Ω at first", {80.31f, 107.79f, 80.31f}, -51.1},
      {"taken for 100 Ω at first", {95, 53.9f, 70, 85}, 181.8},
  };
  for (const auto& [name, ohms, celsius, seconds, former_ohms] : cases) {
    // Blocks of a second, of which ten come in each.
    std::vector<float> signal;
    for (const float resistance : ohms) signal.insert(signal.end(), seconds * kSecond, resistance);
    const std::vector reference(kSecond, 510.0f);
    Thermometer thermometer;
    thermometer.kind().SetNominalOhms(former_ohms);
    for (const int channel : {0, 1}) thermometer.TurnTo(channel);
    double last = 0;
    for (std::size_t start = 0; start + kSecond <= signal.size(); ++start) {
      last = thermometer.Measure({Excitation::kDirect, kSensors[1]}, {std::span(signal).subspan(start, kSecond)},
                                 {reference});
    }
    EXPECT_NEAR(last, celsius, 0.1) << name;
  }
}

TEST(Thermometer, KnowsTheKindOfSensorsThatAreSeenBriefly) {
  const struct {
    const char* name;
    double nominal_ohms;
    std::vector<float> first_round, later_round;
  } cases[] = {
      {"100 Ω in the warm, then in the cold", 100, {108.9f, 108.9f, 108.9f}, {73.05f, 73.05f, 73.05f}},
      {"100 Ω, of which the first alone is warm", 100, {100, 78.83f, 79.98f}, {100, 78.83f, 79.98f}},
      {"50 Ω, of which the first is the coolest", 50, {65.4f, 86.58f, 80}, {65.4f, 86.58f, 80}},
  };
  const std::vector reference{510.0f};
  for (const auto& [name, nominal_ohms, first_round, later_round] : cases) {
    Thermometer thermometer;
    for (const std::vector<float>& round : {first_round, later_round}) {
      for (int channel = 0; channel < 3; ++channel) {
        thermometer.TurnTo(channel);
        double celsius = 0;
        for (int block = 0; block < 3; ++block) {
          celsius =
              thermometer.Measure({Excitation::kDirect, kSensors[1]}, {std::span(&round[channel], 1)}, {reference});
        }
        EXPECT_NEAR(celsius, (round[channel] / nominal_ohms - 1) / 0.00385, 0.1) << name << ", " << channel;
      }
    }
  }
}

/// A sensor of W = 1.385 at 100 °C in both circuits. Only the second module has current sources, and its channels'
/// places in the list are beyond its number of inputs.
class Tempgauge : public testing::Test {
 protected:
  enum Input { kAcSensor, kAcReference, kSpare, kDcSensor, kDcReference, kNothing };

  Rig rig_{std::vector<RigModule>{
      {.type = 4, .bits = 32, .inputs = {Sum({Sine(250, 1.385), Dc(0.3)}), Sine(250, 2.385, 20), Dc(0)}},
      {.serial = 7, .bits = 32, .inputs = {Dc(0.27157), Dc(1), Dc(0)}}}};
  Client client_;
};

TEST_F(Tempgauge, MeasuresWithEitherCurrentAndPublishes) {
  RunningDialog<MainDialog> meter;
  const QWidget& temperature = Control(meter, "temperature");
  EXPECT_EQ(TextOf(temperature), "No Data");
  Choose(Control<QComboBox>(meter, "sensor"), 1);
  Choose(Control<QComboBox>(meter, "reference"), kAcReference);
  EXPECT_TRUE(WaitForText(temperature, "t 100.00"));

  Choose(Control<QComboBox>(meter, "measured"), kDcSensor);
  Choose(Control<QComboBox>(meter, "reference"), kNothing);
  EXPECT_TRUE(WaitForText(temperature, "No Data"));
  Choose(Control<QComboBox>(meter, "reference"), kDcReference);
  EXPECT_TRUE(WaitForText(temperature, "t 100.00"));

  const int published = client_.WaitForChannel("Темп. " + client_.Commentary(kDcSensor));
  client_.WaitUntil(published, client_.CurrentTime(kDcSensor) + 0.2);
  for (const float celsius : client_.ReadNext(published, 7500)) ASSERT_NEAR(celsius, 100, 0.005);

  Type(Control(meter, "offset"), "150");
  EXPECT_EQ(TextOf(Control(meter, "offset")), "100");
  EXPECT_TRUE(WaitForReading(temperature, 0, 0.005));

  const Publisher silent("Silent", 1000);
  Choose(Control<QComboBox>(meter, "measured"), "Silent");
  EXPECT_EQ(TextOf(Control(meter, "temperature")), "No Data");
}

TEST_F(Tempgauge, TakesAChannelWithoutAModuleForAlternatingCurrent) {
  Publisher source("Source", 25'000);
  source.Append(test::SineBlock(50'000, 0.01, 1385));
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "sensor"), 1);
  Choose(Control<QComboBox>(meter, "reference"), kAcReference);
  Choose(Control<QComboBox>(meter, "measured"), client_.WaitForChannel("Source"));
  EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "t 100.00"));

  source.Skip(25'000);
  source.Append(std::vector(2500, 271.57f));
  EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "No Data"));
}

TEST_F(Tempgauge, TakesARecordsCircuitFromTheModuleThatRecordedIt) {
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "reference"), kAcReference);
  EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "t  98.47"));

  server::ServerInfoS& server = client_.PointAllInfo();
  for (const float sensor_v : {0.1f, 0.2f}) {
    const QTemporaryDir folder;
    for (const auto& [name, volts] : {std::pair{"sig0001", sensor_v}, {"sig0002", 1.0f}}) {
      const std::vector<float> samples(100'000, volts);
      WriteFile(folder.filePath(name) + QString(".ana"), platform::BytesOf(samples).toByteArray());
      WriteFile(folder.filePath(name) + QString(".anp"),
                "U\nFRQ 25000\nFORMAT f2\nMAXLEVEL 10\nREFER 0.001\nTypeAdc 15\n");
    }
    ASSERT_TRUE(platform::WritePathField(server.ReaderFolder, folder.path() + "/"));
    server.ReaderMode = server::PlaybackMode::kEnter;
    ASSERT_TRUE(WaitFor([&] { return meter.channels().IsRecord(); }));
    server.ReaderCommand = server::PlaybackCommand::kStart;
    client_.WaitUntil(0, 3.9);
    EXPECT_TRUE(WaitForReading(Control(meter, "temperature"), 5.115, 0.005)) << sensor_v;

    server.ReaderMode = server::PlaybackMode::kLeave;
    ASSERT_TRUE(WaitFor([&] { return meter.channels().Count() > 2; }));
    EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "t  98.47"));
  }
}

/// A module with current sources, at whose inputs are a sensor and its reference resistor.
RigModule SensorOf(double ohms, double milliamperes = 1) {
  const auto input = [&](double across) { return Sum({Dc(across * milliamperes / 1000), Noise(0.0002, int(across))}); };
  return {.bits = 32, .inputs = {input(ohms), input(510)}};
}

TEST(TempgaugeAlone, KeepsTheKindOfAColdSensorOverPausesAndRestarts) {
  const Rig rig(SensorOf(109.73));
  const auto read = [](RunningDialog<MainDialog>& meter, double celsius) {
    return WaitForReading(Control(meter, "temperature"), celsius, 0.5);
  };
  {
    RunningDialog<MainDialog> meter;
    Choose(Control<QComboBox>(meter, "sensor"), 1);
    Choose(Control<QComboBox>(meter, "reference"), 1);
    EXPECT_TRUE(read(meter, 25.3));
    const auto published_s = [&] { return meter.port().CurrentTime(meter.port().IdChanVirt(0)); };
    const double known_s = published_s() + 2;
    ASSERT_TRUE(WaitFor([&] { return published_s() > known_s; }));
    rig.UnplugAll();
    EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "No Data"));
    rig.Rewrite(SensorOf(76.33));
    EXPECT_TRUE(read(meter, -61.5));
  }
  {
    RunningDialog<MainDialog> meter;
    EXPECT_TRUE(read(meter, -61.5));
    const LaggingRecord record(meter.port());
    ASSERT_TRUE(WaitFor([&] { return meter.channels().IsRecord(); }));
    Choose(Control<QComboBox>(meter, "measured"), 1);
  }
  RunningDialog<MainDialog> meter;
  meter.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(read(meter, -61.5)) << "it was closed in a record, where another channel had been chosen";
  rig.Rewrite(SensorOf(53.9));
  EXPECT_TRUE(read(meter, 20.3)) << "another sensor, of 50 Ω";
  rig.Rewrite(SensorOf(53.9, 0.001));
  EXPECT_TRUE(WaitForText(Control(meter, "temperature"), "No Data")) << "no current";
}

TEST(TempgaugeAlone, KnowsTheKindOfEachInputsSensor) {
  enum Input { kSensor, kReference, kSensorOf50, kCold, kHotOf50, kOtherReference, kAtZero };
  RigModule module = SensorOf(109.73);
  module.inputs << Dc(0.0539) << Dc(0.0783) << Dc(0.088) << Dc(0.51) << Dc(0.1);
  const Rig rig(module);
  HostedProgram meter("tempgauge");
  for (const auto& [code, value] : {std::pair(2, 1), {1, int{kReference}}}) meter.SetParam(code, value);
  EXPECT_TRUE(meter.WaitForValue(25.3, 0.5));
  for (int block = 0; block < 20; ++block) meter.NextResult();
  module.inputs[kSensor] = Dc(0.07);
  rig.Rewrite(module);
  EXPECT_TRUE(meter.WaitForValue(-77.9, 0.5));
  for (const auto& [code, value] : {std::pair(0, int{kSensor}), {1, int{kOtherReference}}, {3, 10}}) {
    meter.SetParam(code, value);
  }
  EXPECT_TRUE(meter.WaitForValue(-84.4, 0.5)) << "another reference and offset";

  meter.SetParam(3, 0);
  const struct {
    const char* name;
    Input input;
    double celsius;
  } choices[] = {{"like the one before", kCold, -56.4},
                 {"it can only have 50 Ω", kSensorOf50, 20.3},
                 {"like the one before", kHotOf50, 197.4},
                 {"it can only have 100 Ω", kAtZero, 0},
                 {"known", kHotOf50, 197.4},
                 {"known", kSensor, -77.9}};
  for (const auto& [name, input, celsius] : choices) {
    meter.SetParam(0, input);
    meter.DropResults();
    EXPECT_TRUE(meter.WaitForValue(celsius, 0.5)) << name;
  }
}

TEST_F(Tempgauge, ObeysAUnitHost) {
  HostedProgram meter("tempgauge");
  meter.SetParam(0, kDcSensor);
  meter.SetParam(1, kDcReference);
  meter.SetParam(2, 99);
  EXPECT_TRUE(meter.WaitForValue(38.5 / 0.617, 0.005));
  meter.SetParam(3, 38.5 / 0.617);
  EXPECT_TRUE(meter.WaitForValue(0, 0.005));
}

}  // namespace
}  // namespace qelora::tempgauge
