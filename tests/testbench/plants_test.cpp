#include <gmock/gmock.h>

#include <QFile>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "peer_writer.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/trace.h"

namespace qelora::test {
namespace {

TEST(StandardShaker, AnswersNoiseAsItsAnalogueModelDoes) {
  const Rig rig(StandardShaker());
  // Three periods of a noise with a line at each hertz up to 10 kHz.
  const QString noise = ScratchPath("noise");
  RunPython(R"(
import sys, numpy as np
lines = np.exp(2j * np.pi * np.random.default_rng(1).random(10000))
period = np.fft.irfft(np.r_[0, lines], 100000)
np.tile(200 * period / period.std(), 3).astype('<f4').tofile(sys.argv[1])
)",
            {noise});
  Client client;
  PeerWriter writer;
  const double end_s = writer.Queue(noise) + 2;
  const int table = client.WaitForChannel(kShakerTable);
  EXPECT_EQ(client.Conversion(table), "g");

  const auto figures =
      PythonNumbers(R"(
import sys, numpy as np
from scipy import signal
hz = np.arange(20, 5001)
drive_mv, table_g = (np.fft.rfft(np.fromfile(path, '<f4'))[hz] for path in sys.argv[1:])
measured = 1000 * table_g / drive_mv
model = signal.freqs([1, 1570.8, 9869604], [1, 314.16, 9869604], 2 * np.pi * hz)[1]
error = measured / (10 * model * np.exp(-2j * np.pi * hz * 0.002))
print(np.abs(20 * np.log10(np.abs(error))).max(), np.abs(np.angle(error, deg=True)).max(), abs(measured[hz == 500][0]))
)",
                    {WriteSamples("drive", client.ReadAt(client.WaitForChannel("Генератор 1"), end_s, 25'000)),
                     WriteSamples("table", client.ReadAt(table, end_s, 25'000))});
  EXPECT_LT(figures.at(0), 0.1);
  EXPECT_LT(figures.at(1), 1);
  EXPECT_NEAR(figures.at(2), 50, 0.1);
}

TEST(Heater, FollowsALineThroughARestartAndThePwmThroughAnEdit) {
  const auto heater = [](double pwm_gain, const QString& trace) {
    return RigModule{.type = 4,
                     .inputs = {LineLoop(2, 1, 0, {Lag(0.5)}), PwmLoop(1, pwm_gain, 0, {Lag(0.5)})},
                     .dac_outputs = 1,
                     .trace = trace};
  };
  const Rig rig(heater(1, "beside_the_rig"));
  const Trace trace(heater(1, ScratchPath("beside_the_rig")));
  Client client;
  ASSERT_EQ(client.SetDigOutEnable(0, 0b100), 0);
  ASSERT_EQ(client.GetPWMEnable(0), 1);
  ASSERT_EQ(client.SetFreqPWM(0, 1, 1000), 0);
  ASSERT_EQ(client.SetOnDutyPWM(0, 1, 250, 0), 0);
  ASSERT_EQ(client.StartPWM(0, 1), 0);
  ASSERT_EQ(client.SetDigOutput(0, 0b100), 0);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);

  const double settled_s = TraceClock() + 4;
  EXPECT_NEAR(trace.InputBetween(1, settled_s - 0.1, settled_s).volts.back(), 0.25, 1e-4);
  const std::vector<PortChange> changes = trace.PortChanges();
  using testing::_, testing::ElementsAre, testing::FieldsAre;
  ASSERT_THAT(changes, ElementsAre(FieldsAre(_, 0, ElementsAre(0, 0.25, 0)), FieldsAre(_, 0b100, _)));
  const TracedSignal heated = trace.Input(0);
  ASSERT_GT(heated.clock_s, changes[1].clock_s);
  for (int n = 0; n < std::ssize(heated.volts); ++n) {
    ASSERT_NEAR(heated.volts[n], 1 - std::exp(-(heated.ClockOf(n) - changes[1].clock_s) / 0.5), 0.005) << n;
  }

  const std::size_t runs = trace.Runs().size();
  rig.Rewrite(heater(0.5, "beside_the_rig"));
  ASSERT_TRUE(client.WaitForLevel("Sig_1_2", 100, 125, 0.3));
  std::vector<float> volts = trace.InputBetween(1, settled_s, TraceClock()).volts;
  const auto is_same = [](float a, float b) { return std::abs(a - b) < 1e-4; };
  volts.erase(std::unique(volts.begin(), volts.end(), is_same), volts.end());
  EXPECT_THAT(volts, ElementsAre(testing::FloatNear(0.25f, 1e-4f), testing::FloatNear(0.125f, 1e-4f)));
  EXPECT_EQ(trace.Runs().size(), runs);
}

TEST(Bursts, ReachAClientOnTheirSamplesDespiteABadEditAndAnotherModulesFullDisk) {
  const std::vector<float> recorded{0.5f, -0.25f, 3e-7f};
  WriteSamples("recorded", recorded);
  const RigModule module{.bits = 32,
                         .inputs = {Gated(Sine(50, 1), 0.1, 0.01, 1), Decaying(Dc(1), 0.1), File("recorded", true)},
                         .trace = ScratchPath("trace")};
  const RigModule starved{.serial = 2, .inputs = {Dc(1)}, .trace = ScratchPath("starved")};
  ASSERT_TRUE(QFile::link("/dev/full", starved.trace + ".in"));
  const Rig rig({module, starved});
  for (const RigModule& each : {module, starved}) ShareStartSignal(each);
  Client client;
  RigModule bad = module;
  bad.inputs[0] = Gated(Dc(1), 0, {}, 0);
  rig.Rewrite(bad);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("modules[0].inputs[0][0].gate.period") == 1; }));

  const double second = std::ceil(client.CurrentTime(0));
  const std::vector<float> bursts = client.ReadAt(0, second + 2, 50'000);
  for (int n = 0; n < 50'000; ++n) {
    const int own = n % 25'000 - 2500;
    ASSERT_NEAR(bursts[n], own >= 0 && own < 250 ? 1000 * std::sin(std::numbers::pi * own / 250) : 0, 0.001) << n;
  }
  EXPECT_THAT(client.ReadAt(3, second + 2, 50'000), testing::Each(testing::FloatNear(1000, 0.2f)));
  EXPECT_EQ(CountInJournal(starved.trace), 1);
  const Trace trace(module);
  EXPECT_NEAR(trace.Input(1).volts.at(2500), 0.36788, 1e-5);
  const std::vector<float> played = trace.Input(2).volts;
  ASSERT_GT(played.size(), 25'000u);
  for (std::size_t n = 0; n < played.size(); ++n) ASSERT_EQ(played[n], recorded[n % 3]) << n;
}

TEST(ExampleRig, NamesItsShakersSensorsUnlessDevicesCfgDoes) {
  qputenv("QELORA_RIG", QELORA_EXAMPLE_RIG);
  Client client;
  EXPECT_EQ(client.WaitForChannel("Подшипник"), 12);
  EXPECT_EQ(client.WaitForChannel(kShakerTable), 13);
  EXPECT_EQ(client.Conversion(13), "g");
  EXPECT_NEAR(Rms(client.ReadNext(13, 10'000)), 0.0005, 0.00005);
  EXPECT_FALSE(QFile::exists(pathctl::ConfigPath(formats::kDevicesConfigName)));

  formats::DeviceConfig shaker = DeviceAsItIs(3, 1515);
  shaker.channels.push_back({.id = 0, .name = "Плита", .units = "м/с^2", .Sense = 0.01});
  SaveDevicesConfig(shaker);
  EXPECT_EQ(client.WaitForChannel("Плита"), 13);
  EXPECT_EQ(client.Conversion(13), "м/с^2");
  EXPECT_EQ(client.Commentary(14), kShakerFixture);
}

}  // namespace
}  // namespace qelora::test
