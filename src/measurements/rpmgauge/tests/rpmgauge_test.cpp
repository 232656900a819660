#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>

#include "measurements/rpmgauge/main_dialog.h"
#include "platform/waiting.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::rpmgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(rpmgauge, .settings_file = "rpg01.cfg", .block_size = 688, .copy_data_code = 3,
                           .family = frame::Family::kFrame, .probe = {612, 17});

/// A second at 1 kHz with pulses that end at these samples.
std::vector<float> Pulses(std::initializer_list<int> ends, float height) {
  std::vector<float> block(1000);
  for (const int end : ends) std::fill_n(block.begin() + end - 10, 10, height);
  return block;
}

TEST(Tachometer, NeedsTwoPulsesAboveTheNoise) {
  // The thresholds are 0, on which the signal rests.
  Tachometer tachometer(
      {.rate_hz = 1000, .length = 1000, .revolutions_per_pulse = 0.5, .thresholds = dsp::Thresholds{}});
  const auto read = [&](const std::vector<float>& block) { return *tachometer.Take(block, false, 10, 0.001); };
  EXPECT_EQ(read(Pulses({100, 350, 600}, 5)).speed_hz, 2);
  for (const std::vector<float>& block : {Pulses({500}, 5), Pulses({100, 350}, 0.012)}) {
    EXPECT_EQ(read(block).speed_hz, 0);
  }
  EXPECT_EQ(read(Pulses({100, 200}, 5)).revolutions, 3) << "half of three, one and two pulses";
}

TEST(Tachometer, ReadsASlowShaftEverySecondHoweverSlowItsEdges) {
  constexpr int kSeconds = 34;
  const struct {
    int rate_hz, blocks_in_second;
    double pulses_hz;
  } cases[] = {{25'000, 1, 1.02}, {25'000, 1, 1.3}, {25'000, 1, 2.9}, {200'000, 4, 3.3}};
  for (const auto& [rate_hz, blocks_in_second, pulses_hz] : cases) {
    SCOPED_TRACE(testing::Message() << pulses_hz << " Hz at " << rate_hz);
    const std::vector<float> signal = SineBlock(kSeconds * rate_hz, pulses_hz / rate_hz);
    const int length = rate_hz / blocks_in_second;
    Tachometer tachometer({.rate_hz = 1.0 * rate_hz, .length = static_cast<std::size_t>(rate_hz)});
    std::vector<Reading> readings;
    for (int start = 0; start < std::ssize(signal); start += length) {
      const auto reading = tachometer.Take(std::span(signal).subspan(start, length), start > 0, 10, 0.001);
      if (reading) readings.push_back(*reading);
    }
    ASSERT_EQ(readings.size(), kSeconds);
    for (int second = 1; second < kSeconds; ++second) EXPECT_NEAR(readings[second].speed_hz, pulses_hz, 1e-3);
    EXPECT_NEAR(readings.back().revolutions, pulses_hz * kSeconds, pulses_hz + 0.01);
  }
}

TEST(Tachometer, AutomaticThresholdsKeepTheNoiseOnASlowEdgeOutOfTheCount) {
  std::vector<float> block = SineBlock(25'000, 5 / 25'000.0);
  const std::vector<float> noise = GaussianNoise(block.size());
  for (std::size_t i = 0; i < block.size(); ++i) block[i] += noise[i] / 10;
  Tachometer tachometer({.rate_hz = 25'000, .length = block.size()});
  EXPECT_NEAR(tachometer.Take(block, false, 10, 0.001)->speed_hz, 5, 0.05);
}

TEST(Tachometer, AStandingShaftTurnsNotByTheNoiseOfItsSensor) {
  for (const double rms : {0.0002, 0.002, 0.02}) {
    std::vector<float> block = GaussianNoise(25'000);
    for (float& sample : block) sample = static_cast<float>(5 + rms * sample);
    Tachometer tachometer({.rate_hz = 25'000, .length = block.size()});
    EXPECT_EQ(tachometer.Take(block, false, 10, 0.0003f)->speed_hz, 0) << rms;
  }
  Tachometer tachometer({.rate_hz = 25'000, .length = 25'000});
  EXPECT_EQ(tachometer.Take(SineBlock(25'000, 0.002, 0.005), false, 10, 0.0003f)->speed_hz, 0) << "hum";
  // A digital input has no noise, and a weak sensor still counts, also at 2.5 samples a pulse.
  EXPECT_NEAR(tachometer.Take(SineBlock(25'000, 0.002, 0.5), false, 1, 1)->speed_hz, 50, 0.01);
  EXPECT_NEAR(tachometer.Take(SineBlock(25'000, 0.4, 0.01), false, 10, 0.0003f)->speed_hz, 10'000, 1);
}

/// What a tachometer without thresholds reads of these volts, second by second. The sensor has 2 mV of noise, and the
/// channel a range of 10 V.
std::vector<Reading> ReadSeconds(int seconds, const std::function<double(double time_s)>& volts) {
  constexpr int kRateHz = 25'000;
  const std::vector<float> noise = GaussianNoise(seconds * kRateHz);
  Tachometer tachometer({.rate_hz = kRateHz, .length = kRateHz});
  std::vector<Reading> readings;
  for (int second = 0; second < seconds; ++second) {
    std::vector<float> block(kRateHz);
    for (int i = 0; i < kRateHz; ++i) {
      const int sample = second * kRateHz + i;
      block[i] = static_cast<float>(volts(1.0 * sample / kRateHz) + 0.002 * noise[sample]);
    }
    readings.push_back(*tachometer.Take(block, second > 0, 10, 0.0003f));
  }
  return readings;
}

/// Each at the end of its period, of 5 V.
double PulsesAt(double time_s, double hz) {
  return std::fmod(hz * time_s, 1) < 0.5 ? 0 : 5;
}

TEST(Tachometer, ADriftIsNoPulse) {
  for (const double volts_per_s : {0.01, 0.02, 0.03, 0.1, 0.3, -0.1}) {
    for (const Reading& reading : ReadSeconds(6, [=](double t) { return volts_per_s * t; })) {
      EXPECT_EQ(reading.speed_hz, 0) << volts_per_s;
      EXPECT_EQ(reading.revolutions, 0) << volts_per_s;
    }
  }
  // A sensor with a high-pass of 3 s goes back to 0 V for long after the shaft has stopped, from above or from below.
  for (const double stop_s : {2.51, 2.54}) {
    double output = 0;
    double input_before = 0;
    const std::vector<Reading> readings = ReadSeconds(12, [&](double t) {
      const double input = PulsesAt(std::min(t, stop_s), 20);
      output = (output + input - std::exchange(input_before, input)) * std::exp(-1 / (3 * 25'000.0));
      return output;
    });
    EXPECT_NEAR(readings[1].speed_hz, 20, 0.01);
    for (int second = 4; second < 12; ++second) EXPECT_EQ(readings[second].speed_hz, 0) << stop_s;
    EXPECT_NEAR(readings.back().revolutions, 20 * stop_s, 1);
  }
}

TEST(Tachometer, CountsEachPulse) {
  // 2.5 s at 50 pulses a second, and a shaft that is too slow for a speed.
  EXPECT_EQ(ReadSeconds(5, [](double t) { return t < 2.5 ? PulsesAt(t, 50) : 0; }).back().revolutions, 125);
  // A weak sensor, which then rests high.
  EXPECT_EQ(ReadSeconds(4, [](double t) { return PulsesAt(std::min(t, 2.50035), 2000) / 50; }).back().revolutions,
            5000);
  const Reading slow = ReadSeconds(21, [](double t) { return PulsesAt(t, 0.3); }).back();
  EXPECT_EQ(slow.speed_hz, 0);
  EXPECT_EQ(slow.revolutions, 6);
}

TEST(Tachometer, FollowsAMagneticPickupWhosePulsesShrinkWithTheSpeed) {
  // From 50 to 1 pulse a second, and from 1 V to 20 mV.
  constexpr double kDecay_s = 2;
  const auto speed_at = [](double t) { return 50 * std::exp(-t / kDecay_s); };
  const auto pulses_at = [&](double t) { return kDecay_s * (50 - speed_at(t)); };
  const std::vector<Reading> readings =
      ReadSeconds(8, [&](double t) { return speed_at(t) / 50 * std::sin(2 * std::numbers::pi * pulses_at(t)); });
  for (int second = 1; second < std::ssize(readings); ++second) {
    // It is timed from the last pulse of the second before.
    EXPECT_LT(readings[second].speed_hz, speed_at(second - 1)) << second;
    EXPECT_GT(readings[second].speed_hz, speed_at(second + 1)) << second;
    EXPECT_NEAR(readings[second].revolutions, pulses_at(second + 1), 1);
  }
}

TEST(RpmSettings, AreLimited) {
  const frame::ChannelList channels({{.id = 5}, {.id = 6, .max_level = 100}});
  const Settings working{.header = {}, .gears = {}, .channel = 1, .channel_id = 6};
  Settings settings = working;
  settings.gears[0] = {0, 250};
  settings.upper_threshold = 50;
  settings.lower_threshold = -50;
  settings.multiplier = 50;
  Validate(settings, working, channels);
  EXPECT_DOUBLE_EQ(settings.ratio, 1.0 / 199);
  EXPECT_FLOAT_EQ(settings.upper_threshold, 33);
  EXPECT_FLOAT_EQ(settings.lower_threshold, -33);
  EXPECT_EQ(settings.multiplier, 10);

  const Settings limited = settings;
  settings.lower_threshold = 40;
  Validate(settings, limited, channels);
  EXPECT_FLOAT_EQ(settings.lower_threshold, 33);
}

TEST(Rpmgauge, ShowsAndPublishesTheSpeedBehindTheGears) {
  // Each second begins between two pulses.
  const Rig rig({.inputs = {Square(50, 1, 270)}});
  Client client;
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "counter")), std::nullopt) << "before the first reading";
  Type(Control(meter, "driven1"), "2");
  EXPECT_EQ(TextOf(Control(meter, "ratio")), " =   0.500");
  EXPECT_EQ(CountInJournal("Новое значение кол-ва зубьев ведомой шестерни первой пары = 2"), 1);
  Click(Control(meter, "count_channel"));
  const int count = client.WaitForChannel("Тахометр обороты " + client.Commentary(0));
  ASSERT_TRUE(WaitFor([&] { return meter.settings().revolutions >= 50; }));
  EXPECT_NEAR(Control(meter, "dial").property("CurrValue").toDouble(), 1500, 0.1);
  EXPECT_NEAR(std::remainder(*NumberIn(Control(meter, "counter")), 25), 0, 0.1);

  const int speed = client.WaitForChannel("Тахометр " + client.Commentary(0));
  EXPECT_EQ(client.Conversion(speed), "об./мин");
  const double end_s = std::ceil(client.CurrentTime(0)) + 1;
  for (const float rpm : client.ReadAt(speed, end_s, 50'000)) ASSERT_NEAR(rpm, 1500, 0.1);
  const std::vector<float> counts = client.ReadAt(count, end_s, 50'000);
  EXPECT_NEAR(counts.back() - counts.front(), 25, 0.01);

  Click(Control(meter, "reset"));
  EXPECT_EQ(NumberIn(Control(meter, "counter")), 0);
  Click(Control(meter, "auto_threshold"));
  EXPECT_TRUE(WaitForReading(Control(meter, "upper_threshold"), 333.3, 1));
  Click(Control(meter, "count_channel"));
  client.WaitForNoChannel("Тахометр обороты " + client.Commentary(0));
}

TEST(Rpmgauge, FindsTheThresholdsWhenNoneAreSetAndLeavesTheirBoxesAlone) {
  const Rig rig({.inputs = {Sum({Square(20, 2.5), Dc(2.5), Noise(0.002, 1)})}});
  RunningDialog<MainDialog> meter;
  ASSERT_TRUE(WaitFor([&] { return meter.settings().revolutions > 0; }));
  EXPECT_NEAR(meter.settings().speed, 1200, 1);
  auto& box = Control<QLineEdit>(meter, "upper_threshold");
  EXPECT_EQ(TextOf(box), "0.000");

  box.selectAll();
  const double revolutions = meter.settings().revolutions;
  ASSERT_TRUE(WaitFor([&] { return meter.settings().revolutions > revolutions; }));
  EXPECT_EQ(box.selectedText(), "0.000") << "what is typed next would stand beside the old number";
}

TEST(Rpmgauge, ReturnsToItsChannelWhenThatIsBack) {
  const Rig rig({.inputs = {Dc(0), Dc(0)}});
  Client client;
  std::optional<Publisher> chosen(std::in_place, "Chosen", 1000);
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), client.WaitForChannel("Chosen"));
  chosen.reset();
  ASSERT_TRUE(WaitForText(meter, "Тахометр - канал отключен"));
  chosen.emplace("Chosen", 1000);
  EXPECT_TRUE(WaitForText(Control(meter, "channel"), "Chosen"));
}

TEST(Rpmgauge, StaysOnItsChannelWhenTheCounterIsResetJustAfterTheListHasShifted) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  std::optional<Publisher> first(std::in_place, "First", 1000);
  const Publisher chosen("Chosen", 1000), other("Other", 1000);
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), client.WaitForChannel("Chosen"));
  first.reset();
  // Without the event loop, in which the meter would hear of it.
  ASSERT_TRUE(platform::PollUntil([&] { return !client.FindChannelByName("First"); }, kPatience));
  meter.CollectedSettings();  // As for the panel.
  Click(Control(meter, "reset"));
  EXPECT_EQ(meter.windowTitle(), "Тахометр - Chosen");
}

TEST(Rpmgauge, PublishesEverySecondOfAFastChannel) {
  const Rig rig({.rate_hz = 200'000, .inputs = {Square(50, 1)}});
  Client client;
  RunningDialog<MainDialog> meter;
  const int speed = client.WaitForChannel("Тахометр " + client.Commentary(0));
  std::vector<float> second(200'000);
  ASSERT_TRUE(WaitFor([&] {
    return meter.settings().revolutions >= 100 && client.GetData(speed, 0, client.CurrentTime(speed), second) == 0;
  }));
  for (const float rpm : second) ASSERT_NEAR(rpm, 3000, 0.1);
}

TEST(Rpmgauge, CountsOnWhenAnotherProgramPublishes) {
  const Rig rig({.inputs = {Square(50, 1)}});
  Client client;
  RunningDialog<MainDialog> meter;
  ASSERT_TRUE(WaitFor([&] { return meter.settings().revolutions >= 100; }));
  const Publisher other("Other", 1000);
  const int listed = client.WaitForChannel("Other");
  ASSERT_TRUE(WaitFor([&] { return meter.channels().Count() > listed; }));
  const double revolutions = meter.settings().revolutions;
  EXPECT_GE(revolutions, 100);
  EXPECT_TRUE(WaitFor([&] { return meter.settings().revolutions > revolutions; }));

  Choose(Control<QComboBox>(meter, "channel"), "Other");
  EXPECT_EQ(TextOf(Control(meter, "counter")), "*****");
  EXPECT_EQ(Control(meter, "dial").property("CurrValue").toDouble(), 0);
}

TEST(Rpmgauge, AloneInTheListItDoesNotNameItsChannelAfterItself) {
  RunningDialog<MainDialog> meter;
  ASSERT_TRUE(WaitFor([&] { return meter.channels()[0].own; }));
  const QString name = meter.port().Commentary(0);
  Click(Control(meter, "reset"));
  EXPECT_EQ(meter.port().Commentary(0), name);
}

TEST(Rpmgauge, ObeysAUnitHostAndMeasuresASlowShaftAcrossBlocks) {
  // At 1.25 Hz most seconds hold one pulse only.
  const Rig rig({.inputs = {Dc(0), Sine(1.25, 1, 20)}});
  HostedProgram meter("rpmgauge");
  meter.SetParam(0, 1);
  meter.SetParam(4, 4);
  meter.SetParam(9, 1);
  meter.SetParam(13, 1);
  ASSERT_TRUE(meter.WaitForValue(5, 1e-3));
  for (int i = 0; i < 5; ++i) EXPECT_NEAR(meter.NextResult().at(0), 5, 1e-3);
  EXPECT_TRUE(meter.WaitForValue(16, 1e-2, 1));
}

}  // namespace
}  // namespace qelora::rpmgauge
