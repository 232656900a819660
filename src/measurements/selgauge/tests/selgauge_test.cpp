#include <atomic>
#include <cmath>
#include <csignal>
#include <numbers>
#include <thread>

#include "measurements/selgauge/main_dialog.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/suspend.h"
#include "support/wait.h"

namespace qelora::selgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(selgauge, .settings_file = "sel01.cfg", .block_size = 328, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {304, 2}, .fitted = {320, 8});

TEST(SelectiveVoltmeter, TheBandSetsHowMuchOfTheBlockCounts) {
  // A quarter of the rate, for the first 40 of 100 samples.
  std::vector<float> block(100);
  for (int k = 0; k < 40; k += 2) block[k] = k % 4 == 0 ? 1 : -1;
  const struct {
    Tuning tuning;
    double amplitude;
  } cases[] = {{{1, 0.1f}, 1}, {{1, 0.05f}, 0.5}, {{1, 0}, 0.4}, {{1, 1e-30}, 0.4}, {{1, 5}, 0}, {{0, 0}, 0}};
  SelectiveVoltmeter meter;
  for (const auto& [tuning, amplitude] : cases) {
    EXPECT_NEAR(meter.MeasureAt(tuning, block, 4).rms, amplitude / std::sqrt(2), 1e-6) << tuning.band_hz;
  }
}

TEST(SelectiveVoltmeter, CountsShortPulsesAboutTheirMeanAndAConstantNotAtAll) {
  // Every other pulse stays below the middle of the swing.
  std::vector<float> pulses(100);
  for (int k = 5; k < 100; k += 10) pulses[k] = k % 20 == 5 ? 10 : 5;
  for (int k = 6; k < 100; k += 10) pulses[k] = -3;
  SelectiveVoltmeter meter;
  EXPECT_DOUBLE_EQ(meter.MeasureFundamental(pulses, 1000, {}).tuning.centre_hz, 100);

  const Reading constant = meter.MeasureFundamental(std::vector(100, -2.0f), 1000, {.rms = 1});
  EXPECT_EQ(std::tuple(constant.rms, constant.peak, constant.tuning.centre_hz, constant.tuning.band_hz),
            std::tuple(0, 2, 0, 0));
}

std::vector<float> ToneOnOffset(double hz, double rate_hz, double peak, double offset, double radians) {
  std::vector<float> block(static_cast<std::size_t>(rate_hz));
  for (std::size_t k = 0; k < block.size(); ++k) {
    block[k] = static_cast<float>(offset + peak * std::sin(2 * std::numbers::pi * hz * k / rate_hz + radians));
  }
  return block;
}

TEST(SelectiveVoltmeter, ReadsASineOfAnyFrequencyAndIgnoresItsOffset) {
  SelectiveVoltmeter meter;
  const double rms = 50 / std::numbers::sqrt2;
  for (const double rate_hz : {25'000.0, 3200.0, 1000.0}) {
    std::vector<double> frequencies_hz = {10.3, 8913.7 / 25'000 * rate_hz};
    for (int step = 1; step <= 20; ++step) frequencies_hz.push_back(0.38 * rate_hz * step / 20 - 0.37 * step);
    for (const double hz : frequencies_hz) {
      for (const double offset : {0.0, 5000.0}) {
        const Reading reading =
            meter.MeasureFundamental(ToneOnOffset(hz, rate_hz, 50, offset, hz + offset), rate_hz, {});
        EXPECT_NEAR(reading.rms, rms, 0.001 * rms) << hz << " Hz at " << rate_hz << " on " << offset;
        EXPECT_NEAR(reading.tuning.centre_hz, hz, 0.01);
      }
    }
  }
  EXPECT_NEAR(meter.MeasureAt({50.37, 0}, ToneOnOffset(50.37, 3200, 50, 5000, 0), 3200).rms, rms, 0.01 * rms);
}

TEST(SelectiveVoltmeter, AReadingEndsWithItsSignal) {
  SelectiveVoltmeter meter;
  Reading reading = meter.MeasureFundamental(ToneOnOffset(1.2, 1000, 1000, 0, 0), 1000, {});
  EXPECT_NEAR(reading.rms, 707.1, 0.1);
  // Without a whole period from one edge to the next.
  const std::vector<float> weaker = ToneOnOffset(1, 1000, 10, 0, std::numbers::pi);
  for (int block = 0; block < 21; ++block) reading = meter.MeasureFundamental(weaker, 1000, reading);
  EXPECT_EQ(reading.rms, 0);
  EXPECT_NEAR(reading.peak, 10, 0.01);
}

class Selgauge : public testing::Test {
 protected:
  const RigModule kModule{.bits = 32, .inputs = {Square(50, 1), Sine(1234.5, 1), Sine(8913.7, 0.5)}};
  Rig rig_{kModule};
};

TEST_F(Selgauge, FindsTheFundamentalOfASquareWaveAndIsTunedToItsHarmonic) {
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "averaging"), 0);
  EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 900.3, 0.05));
  EXPECT_TRUE(WaitForReading(Control(meter, "peak"), 1000, 0.05));
  EXPECT_EQ(TextOf(Control(meter, "unit")), meter.port().Conversion(0));
  EXPECT_FALSE(Control(meter, "centre").isEnabled());

  Click(Control(meter, "automatic"));
  EXPECT_NEAR(meter.settings().centre_hz, 50, 1e-3);
  Type(Control(meter, "band"), "10");
  Type(Control(meter, "centre"), "150");
  EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 300.1, 0.05));
  Type(Control(meter, "centre"), "100.1");
  EXPECT_EQ(TextOf(Control(meter, "centre")), "100.1");
  // No reading comes between the two.
  for (int click = 0; click < 2; ++click) Click(Control(meter, "automatic"));
  EXPECT_EQ(meter.settings().centre_hz, 100.1f);

  Click(Control(meter, "automatic"));
  Choose(Control<QComboBox>(meter, "channel"), 1);
  EXPECT_TRUE(WaitForText(Control(meter, "centre"), "1230"));
  meter.RequestApply(meter.CollectedSettings());
  EXPECT_EQ(TextOf(Control(meter, "centre")), "1230");
  EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 707.1, 0.1));
  EXPECT_EQ(meter.windowTitle(), "Селективный вольтметр - " + meter.port().Commentary(1));

  Click(Control(meter, "automatic"));
  EXPECT_NEAR(meter.settings().centre_hz, 1234.5, 0.01);
}

TEST_F(Selgauge, ShowsNoReadingOfAnUnpluggedModule) {
  {
    const Publisher keeps_the_inputs_listed("Other", 1000);
    Client client;
    client.WaitForChannel("Other");
    RunningDialog<MainDialog> meter;
    EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 900.3, 0.05));
    rig_.UnplugAll();
    EXPECT_TRUE(WaitForText(Control(meter, "rms"), "скз *****"));
    rig_.Rewrite(kModule);
    EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 900.3, 0.05));
  }
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(NumberIn(Control(meter, "rms")), std::nullopt) << "before the first reading";
  EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 900.3, 0.05));
  // The next one takes ten seconds, be it of another module.
  Choose(Control<QComboBox>(meter, "averaging"), 2);
  rig_.UnplugAll();
  EXPECT_TRUE(WaitForText(Control(meter, "rms"), "скз *****"));
  EXPECT_EQ(TextOf(Control(meter, "peak")), "пик *****");
}

TEST_F(Selgauge, KeepsNoReadingOfAnothersResultWhenARecordBegins) {
  Client client;
  std::atomic<bool> pauses = false;
  const LivePublisher result("Result", 5000, [&](std::int64_t n) {
    while (pauses) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return static_cast<float>(100 * std::sin(2 * std::numbers::pi * 0.1 * static_cast<double>(n % 10)));
  });
  const int place = client.WaitForChannel("Result");
  RunningDialog<MainDialog> meter;
  Choose(Control<QComboBox>(meter, "channel"), place);
  EXPECT_TRUE(WaitForReading(Control(meter, "rms"), 100 / std::numbers::sqrt2, 0.5));
  pauses = true;
  const LaggingRecord record(client);
  EXPECT_TRUE(WaitForText(Control(meter, "rms"), "скз *****"));
  pauses = false;
}

TEST_F(Selgauge, KeepsAChoiceThatIsMadeJustBeforeARecordIsThere) {
  const Client client;
  RunningDialog<MainDialog> dialog;
  const qint64 server = ProcessesInHome("acqserver").at(0);
  ASSERT_TRUE(Suspend(server));
  const LaggingRecord record(dialog.port());
  const int channel = dialog.channels().Count() - 1;
  Choose(Control<QComboBox>(dialog, "channel"), channel);
  const QString title = dialog.windowTitle();
  ::kill(server, SIGCONT);
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("Tone"); }));
  dialog.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(WaitForText(dialog, title));
  EXPECT_EQ(dialog.settings().channel, channel);
}

TEST(SelgaugeAlone, ReadsFiveHertzFromBlocksOfOneAndAHalfPeriods) {
  const Rig rig(RigModule{.bits = 32, .inputs = {Sine(5, 1)}});
  HostedProgram meter("selgauge");
  meter.SetParam(1, 0);
  ASSERT_TRUE(meter.WaitForValue(707.1, 0.1));
  for (int result = 0; result < 20; ++result) EXPECT_NEAR(meter.NextResult().at(0), 707.1, 0.1);
}

TEST_F(Selgauge, ObeysAUnitHost) {
  HostedProgram meter("selgauge");
  for (const auto& [code, value] : {std::pair{1, 0}, {2, 0}, {3, 250}, {4, 50}}) meter.SetParam(code, value);
  EXPECT_TRUE(meter.WaitForValue(180.1, 0.05));
  meter.SetParam(3, -1);
  EXPECT_TRUE(meter.WaitForValue(0, 0));
  meter.SetParam(2, 0.5);
  meter.SetParam(0, 1);
  EXPECT_TRUE(meter.WaitForValue(707.1, 0.1));
  meter.SetParam(0, 2);
  EXPECT_TRUE(meter.WaitForValue(353.55, 0.1));
}

}  // namespace
}  // namespace qelora::selgauge
