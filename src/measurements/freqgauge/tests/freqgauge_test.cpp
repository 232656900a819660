#include <QTest>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <memory>
#include <numbers>

#include "measurements/freqgauge/main_dialog.h"
#include "platform/waiting.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::freqgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(freqgauge, .settings_file = "fqg01.cfg", .block_size = 616, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {604, 2});

TEST(Frequency, StaysWithOneCrossingAndIsZeroForNoneAndForNoise) {
  const auto period_ms = [](const std::vector<float>& block, double previous_ms = 250) {
    return MeasureFrequency(block, 5000, 10, 0.001, {1000 / previous_ms, previous_ms}).period_ms;
  };
  EXPECT_NEAR(period_ms(test::SineBlock(1000, 0.01, 0.007)), 20, 1e-9);
  EXPECT_EQ(period_ms(test::SineBlock(1000, 0.01, 0.006)), 0);
  EXPECT_EQ(period_ms(test::SineBlock(1000, 0.001, 1)), 250);
  EXPECT_EQ(period_ms(test::SineBlock(1000, 0.001, 1), 20), 0) << "It would have had more crossings.";
  EXPECT_EQ(period_ms(test::SineBlock(1000, 0.0005, 1, 90)), 0);
}

TEST(Frequency, FollowsASlowSignalUnderNoiseAndEndsWithIt) {
  constexpr int kRateHz = 5000;
  constexpr int kLength = 1500;
  constexpr int kStep = 500;
  constexpr int kChange = 60 * kStep;
  // A block has 1.05 periods, and later just one.
  std::vector<float> signal = test::GaussianNoise(2 * kChange);
  double turns = 0;
  for (int i = 0; i < std::ssize(signal); ++i) {
    signal[i] = static_cast<float>(0.03 * signal[i] + std::sin(2 * std::numbers::pi * turns));
    turns += (i < kChange ? 3.5 : 10 / 3.0) / kRateHz;
  }
  Reading reading = kUnknown;
  for (int start = 0; start + kLength <= std::ssize(signal); start += kStep) {
    reading = MeasureFrequency(std::span(signal).subspan(start, kLength), kRateHz, 10, 0.001f, reading);
    if (start < 20 * kStep || start + kLength > kChange) continue;
    EXPECT_NEAR(reading.frequency_hz, 3.5, 0.1) << start;
  }
  EXPECT_EQ(reading.frequency_hz, 0);
}

TEST(Frequency, DoesNotDropOutWhileAShaftSlowsDown) {
  constexpr int kRateHz = 1000;
  const struct {
    double from_hz, to_hz;
    int seconds, length, step;
  } cases[] = {{20, 3.6, 10, 300, 100}, {5, 0.55, 60, 2000, 1000}};
  for (const auto& [from_hz, to_hz, seconds, length, step] : cases) {
    for (double start = 0; start < 1; start += 0.05) {
      std::vector<float> pulses((seconds + 10 * step / kRateHz) * kRateHz);
      double turns = start;
      for (int i = 0; i < std::ssize(pulses); ++i) {
        pulses[i] = turns - std::floor(turns) < 0.05;
        turns += std::lerp(from_hz, to_hz, std::min(1.0, double(i) / (seconds * kRateHz))) / kRateHz;
      }
      Reading reading = kUnknown;
      for (int block = 0; block + length <= std::ssize(pulses); block += step) {
        reading = MeasureFrequency(std::span(pulses).subspan(block, length), kRateHz, 10, 0.001f, reading);
        ASSERT_GT(reading.frequency_hz, 0.97 * to_hz) << block << " ms, from " << start;
      }
    }
  }
}

class Freqgauge : public testing::Test {
 protected:
  const RigModule kModule{.inputs = {Sum({Sine(997.3, 1), Dc(2), Noise(0.01, 1)}), Sine(50, 1)}};
  Rig rig_{kModule};
  Client client_;
};

TEST_F(Freqgauge, ShowsAndPublishesTheFrequencyOfTheChosenChannel) {
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "frequency")), std::nullopt) << "before the first reading";
  EXPECT_TRUE(WaitForReading(Control(meter, "frequency"), 997.3, 0.03));
  EXPECT_TRUE(WaitFor([&] { return Control(meter, "channel_level").property("Level").toDouble() > 0.25; }));
  const int published = client_.WaitForChannel("Частота " + client_.Commentary(0));
  EXPECT_EQ(client_.Conversion(published), "Гц");
  EXPECT_EQ(client_.MaxLevel(published), 12'500);
  for (const float hz : client_.ReadNext(published, 100)) ASSERT_NEAR(hz, 997.3, 0.03);

  // Its own channel is the last, and gives way to the one before it.
  Choose(Control<QComboBox>(meter, "channel"), published);
  EXPECT_TRUE(WaitForText(Control(meter, "frequency"), "чст  50.00"));
  EXPECT_EQ(TextOf(Control(meter, "period")), "п 20.0000");
  EXPECT_EQ(TextOf(Control(meter, "channel")), client_.Commentary(1));
  EXPECT_EQ(meter.windowTitle(), "Частотомер - " + client_.Commentary(1));

  const Publisher silent("Silent", 1000);
  Choose(Control<QComboBox>(meter, "channel"), "Silent");
  EXPECT_EQ(TextOf(Control(meter, "frequency")), "чст *****");
  EXPECT_EQ(TextOf(Control(meter, "period")), "п *****");
}

TEST(FreqgaugeAlone, ReadsADigitalInput) {
  const Rig rig(RigModule{.inputs = {Square(50, 2)}, .more_keys = R"("digital_mode": true)"});
  HostedProgram meter("freqgauge");
  EXPECT_TRUE(meter.WaitForValue(50, 0.01));
}

TEST_F(Freqgauge, StaysWithAChannelThatMovesInTheList) {
  auto first = std::make_unique<Publisher>("First", 1000);
  const Publisher chosen("Chosen", 1000), last("Last", 1000);
  client_.WaitForChannel("Last");
  RunningDialog<MainDialog> meter;
  const int index = client_.WaitForChannel("Chosen");
  Choose(Control<QComboBox>(meter, "channel"), index);
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return client_.Commentary(index) == "Last" && meter.channels()[index].name == "Last"; }));
  EXPECT_TRUE(WaitFor([&] { return meter.settings().channel == index - 1; }));
}

TEST_F(Freqgauge, WhileItsModuleIsUnpluggedItShowsAndPublishesNothing) {
  RunningDialog<MainDialog> meter;
  const QString source = client_.Commentary(0);
  const int published = client_.WaitForChannel("Частота " + source);
  EXPECT_TRUE(WaitForReading(Control(meter, "frequency"), 997.3, 0.03));
  rig_.UnplugAll();
  EXPECT_TRUE(WaitForText(Control(meter, "frequency"), "чст *****"));
  EXPECT_EQ(meter.windowTitle(), "Частотомер - " + source + " (отключен)");
  client_.WaitSeconds(published, 3);
  for (const float hz : client_.ReadAt(published, client_.CurrentTime(published), 25'000)) ASSERT_TRUE(std::isnan(hz));

  rig_.Rewrite(kModule);
  EXPECT_TRUE(WaitForReading(Control(meter, "frequency"), 997.3, 0.03));
  EXPECT_EQ(meter.windowTitle(), "Частотомер - " + source);
  EXPECT_TRUE(client_.WaitForLevel("Частота " + source, 25'000, 997.3, 0.03));
}

/// Counts the readings of blocks that end after a given time.
class CountingDialog : public MainDialog {
 public:
  std::atomic<double> from_s = std::numeric_limits<double>::infinity();
  std::atomic<int> measured = 0;
  int shown = 0;

 private:
  Reading Measure(frame::Block& block) override {
    measured += block.end_s > from_s;
    return {.frequency_hz = block.end_s};
  }
  void ShowReading(const Reading& reading) override { shown += reading.frequency_hz > from_s; }
};

TEST_F(Freqgauge, LosesNoReadingWhenItsWindowIsHeldUpAsTheModuleReturns) {
  RunningDialog<CountingDialog> meter;
  meter.Edit([](Settings& s) { s.averaging = Averaging::kFast; });
  rig_.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return meter.channels()[0].is_away; }));
  meter.from_s = client_.CurrentTime(0);
  rig_.Rewrite(kModule);
  ASSERT_TRUE(platform::PollUntil([&] { return meter.measured >= 15; }, kPatience));
  EXPECT_TRUE(WaitFor([&] { return meter.shown == meter.measured; })) << meter.shown << " of " << meter.measured;
}

TEST_F(Freqgauge, TakesNoOtherMetersResultWhenItsChannelHasGone) {
  RunningDialog<MainDialog> first, second;
  const QString source = client_.Commentary(0);
  client_.SetChannelStatus(-1, 0);  // Else its inputs would stay in the list.
  rig_.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 2 && second.channels().Count() == 2; }));
  for (int change = 0; change < 3; ++change) {
    const Publisher shifts_the_list("Other", 1000);
    client_.WaitForChannel("Other");
    QTest::qWait(200);
  }
  for (int channel = 0; channel < 2; ++channel) EXPECT_EQ(client_.Commentary(channel), "Частота " + source);
}

TEST_F(Freqgauge, PublishesNoOtherChannelUnderTheNameOfOneThatHasGone) {
  std::optional<Publisher> chosen(std::in_place, "Chosen", 1000);
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), client_.WaitForChannel("Chosen"));
  client_.WaitForChannel("Частота Chosen");
  chosen.reset();
  EXPECT_TRUE(WaitForText(meter, "Частотомер - канал отключен"));
  EXPECT_EQ(TextOf(Control(meter, "frequency")), "чст *****");
  const int published = client_.WaitForChannel("Частота Chosen");
  client_.WaitSeconds(published, 2);
  for (const float hz : client_.ReadAt(published, client_.CurrentTime(published), 1000)) ASSERT_TRUE(std::isnan(hz));
  chosen.emplace("Chosen", 1000);
  EXPECT_TRUE(WaitForText(meter, "Частотомер - Chosen"));
}

TEST_F(Freqgauge, ClosedRightAfterItsChannelHasGoneItStartsThereAgain) {
  std::optional<Publisher> chosen(std::in_place, "Chosen", 1000);
  client_.WaitForChannel("Chosen");
  {
    RunningDialog<MainDialog> meter;
    Choose(Control<QComboBox>(meter, "channel"), client_.WaitForChannel("Chosen"));
    chosen.reset();
    ASSERT_TRUE(WaitFor([&] { return !meter.channels().Names().contains("Chosen"); }));
  }
  chosen.emplace("Chosen", 1000);
  client_.WaitForChannel("Chosen");
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(TextOf(Control(meter, "channel")), "Chosen");
}

TEST_F(Freqgauge, LeavesNoGapOnTheSlowestSetting) {
  // A made-up channel, so that its seconds need not be waited for.
  const std::vector<float> five_seconds = test::SineBlock(125'000, 0.004, 1000);
  Publisher source("Source", 25'000);
  const int channel = client_.WaitForChannel("Source");
  client_.WaitUntil(channel, source.Append(five_seconds));

  RunningDialog<MainDialog> meter;
  Click(Control(meter, "very_slow"));
  Choose(Control<QComboBox>(meter, "channel"), client_.WaitForChannel("Source"));
  const int published = client_.WaitForChannel("Частота Source");
  EXPECT_TRUE(WaitForReading(Control(meter, "frequency"), 100, 0));
  source.Append(five_seconds);
  for (int round = 0; round < 4; ++round) {
    const double now_s = source.Append(five_seconds);
    std::vector<float> nine_seconds(225'000);
    // Once the list has settled the meter publishes its last block again, and halfway through that the ring lacks its
    // oldest seconds. A gap that the meter left would never close.
    ASSERT_TRUE(WaitFor([&] {
      const double end_s = client_.CurrentTime(published);
      return end_s > now_s - 10 && client_.GetData(published, 0, end_s, nine_seconds) == 0;
    })) << "a gap before "
        << now_s << " s";
    EXPECT_EQ(std::ranges::count(nine_seconds, 100.0f), 225'000);
  }
}

TEST_F(Freqgauge, ObeysAUnitHost) {
  HostedProgram meter("freqgauge");
  meter.SetParam(1, 0);
  meter.SetParam(1, 3);  // ignored: else the next results would take minutes
  meter.SetParam(0, 1);
  for (int result = 0; result < 15; ++result) ASSERT_TRUE(meter.WaitForValue(50, 1e-3));
}

TEST(FreqgaugeAlone, ReadsFiveHertzFromBlocksOfOneAndAHalfPeriods) {
  const Rig rig(RigModule{.inputs = {Sine(5, 1)}});
  HostedProgram meter("freqgauge");
  meter.SetParam(1, 0);
  ASSERT_TRUE(meter.WaitForValue(5, 0.01));
  for (int result = 0; result < 20; ++result) EXPECT_NEAR(meter.NextResult().at(0), 5, 0.01);
}

}  // namespace
}  // namespace qelora::freqgauge
