#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <algorithm>
#include <csignal>

#include "platform/file_descriptor.h"
#include "platform/registry.h"
#include "qxadc/qxadc.h"
#include "scenario.h"
#include "server/acqserver/devices/device_scan.h"
#include "server/acqserver/devices/device_settings.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "support/process.h"

namespace qelora::test {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

TEST(DevicesCfg, AFileSavedLaterRescalesAChannelWithoutBreakingItsStream) {
  const Rig rig({.inputs = {Ramp(), Sine(100, 1)}});
  Client client;
  const QSignalSpy modified(&client, &Client::Modify);
  formats::DeviceConfig device = DeviceAsItIs(2);
  device.channels = {{.id = 0, .name = "ramp", .units = "mV"},
                     {.id = 1, .name = "Ось X", .units = "g", .Sense = 0.1, .AFCH = "/поправки/x.txt"}};
  client.ReadNext(0, 1250);
  const double saved_s = client.CurrentTime(0);
  SaveDevicesConfig(device);
  ASSERT_TRUE(WaitFor([&] { return !modified.empty(); }));

  EXPECT_EQ(client.AFCH(0), "");
  EXPECT_EQ(client.AFCH(1), "/поправки/x.txt");
  EXPECT_EQ(client.Commentary(1), "Ось X");
  EXPECT_EQ(client.Conversion(1), "g");
  EXPECT_NEAR(std::ranges::max(client.ReadNext(1, 250)), 10, 0.01);
  const double now_s = client.CurrentTime(1);
  const int size = static_cast<int>((now_s - saved_s + 0.04) * 25'000);
  EXPECT_TRUE(IsRamp(client.ReadAt(0, now_s, size), client.MinLevel(0)));
  const std::vector<float> rescaled = client.ReadAt(1, now_s, size);
  const auto gap = std::ranges::find_if(rescaled, [](float sample) { return std::isnan(sample); });
  ASSERT_NE(gap, rescaled.end()) << "a sample is missing, so that nobody joins millivolts and g";
  EXPECT_NEAR(*std::max_element(rescaled.begin(), gap), 1000, 1);
  EXPECT_THAT(std::span(gap + 1, rescaled.end()), Each(testing::AllOf(testing::Gt(-10.01f), testing::Lt(10.01f))));

  const QString path = pathctl::ConfigPath(formats::kDevicesConfigName);
  WriteFile(path, ReadFile(path).replace("</Config>", "</Confg>"));
  ASSERT_TRUE(WaitFor([] { return CountInJournal("поврежден") == 1; }));
  client.WaitSeconds(0, 0.2);
  EXPECT_EQ(client.Conversion(1), "g") << "a slip in the file costs no sensitivity";
}

TEST(DevicesCfg, AShareThatHangsOrFailsCostsNeitherSamplesNorSensitivities) {
  WriteFile(ScratchPath("disk/mounted"), {});
  const QString folder = ScratchPath("share/");
  QDir().mkpath(folder);
  Process share("/usr/bin/unshare", {"-rm", "bindfs", "-f", "--no-allow-other", "-o", "attr_timeout=0,entry_timeout=0",
                                     ScratchPath("disk/"), folder});
  const QString seen_by_share = QString("/proc/%1/root%2").arg(share.Id()).arg(folder);
  ASSERT_TRUE(WaitFor([&] { return !share.IsRunning() || QFile::exists(seen_by_share + "mounted"); }));
  if (!share.IsRunning()) GTEST_SKIP() << "this user may not mount a file system of their own";
  // Without its process the mount would be gone by any other path, and not fail.
  const platform::FileDescriptor mount(::open(QFile::encodeName(seen_by_share), O_PATH | O_CLOEXEC));
  const QString path = QString("/proc/%1/fd/%2/").arg(::getpid()).arg(mount.Get());
  platform::RegistryKey(platform::Hive::kCurrentUser).Write(pathctl::kDirConfig, path);

  const Rig rig({.inputs = {Ramp()}});
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.channels = {{.name = "ramp", .units = "g"}};
  SaveDevicesConfig(device);
  Client client;
  const double held_up_s = client.WaitSeconds(0, 0.1);
  share.Signal(SIGSTOP);
  EXPECT_TRUE(IsRamp(client.ReadAt(0, held_up_s + 1, 25'000), client.MinLevel(0)));
  share.Signal(SIGCONT);
  device.channels[0].units = "Па";
  SaveDevicesConfig(device);
  ASSERT_TRUE(WaitFor([&] { return client.Conversion(0) == "Па"; }));
  share.Kill();
  client.WaitSeconds(0, 0.5);
  EXPECT_EQ(client.Conversion(0), "Па");
}

TEST(DevicesCfg, NewSettingsRestartTheModuleAndTimeNeverFalls) {
  const Rig rig({.inputs = {Dc(0.1), Dc(0.2), Dc(0.3), Dc(0.4)}});
  std::optional<Client> client(std::in_place);
  const double zero_s = client->GetStartTime();
  formats::DeviceConfig device = DeviceAsItIs(4);
  device.settings.Channel = 0b1011;
  device.settings.KodAmplify = {0, 0, 0, 1};
  double time_s = client->WaitSeconds(3, 0.1);
  SaveDevicesConfig(device);
  ASSERT_TRUE(WaitFor([&] {
    const double before_s = std::exchange(time_s, client->CurrentTime(3));
    EXPECT_GE(time_s, before_s);
    return client->Kind(2) == ChannelKind::kSwitchedOff;
  }));

  EXPECT_EQ(client->MaxLevel(3), 1000);
  client->WaitSeconds(3, 0.2);
  EXPECT_THAT(client->ReadNext(3, 100), Each(FloatNear(400, 0.03f)));
  EXPECT_EQ(client->GetStartTime(), zero_s);

  client.reset();
  client.emplace();
  EXPECT_EQ(client->QuanChan(), 3) << "a new server does not list what is switched off";
  EXPECT_EQ(client->Commentary(2), "Sig_1_4");
}

TEST(DevicesCfg, LeavesTheDigitalLinesOfAModuleInUseToThePrograms) {
  const RigModule module{.inputs = {Dc(0)}};
  const Rig rig(module);
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.settings.DigitalOutput = device.settings.DigitalOutEnable = 0b001;
  SaveDevicesConfig(device);
  Client client;
  ASSERT_EQ(client.GetDigOutput(0), 0b001);

  // A program has switched its heater off, and another one's is on.
  client.SetDigOutput(0, 0b100);
  rig.Rewrite({module, {.serial = 7, .inputs = {Dc(0)}}});
  client.WaitForChannel("Sig_2_1");
  EXPECT_EQ(client.GetDigOutput(0), 0b100);
  device.settings.DigitalOutput = 0b011;
  device.channels = {{.name = "saved", .units = "V"}};
  SaveDevicesConfig(device);
  client.WaitForChannel("saved");
  EXPECT_EQ(client.GetDigOutput(0), 0b100);

  // The module loses its power for a moment.
  rig.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return client.GetDigOutput(0) < 0; }));
  rig.Rewrite({module, {.serial = 7, .inputs = {Dc(0)}}});
  EXPECT_TRUE(WaitFor([&] { return client.GetDigOutput(0) == 0b011; }));
}

TEST(DevicesCfg, AModuleInUseKeepsAProgramsRateWhenAnotherComesOrGoes) {
  const RigModule module{.inputs = {Dc(0)}};
  const RigModule other{.serial = 7, .inputs = {Dc(0)}};
  const Rig rig(module);
  const formats::DeviceConfig device = DeviceAsItIs(1);
  SaveDevicesConfig(device);
  Client client;
  client.SetFrequency(0, 50'000);
  ASSERT_TRUE(WaitFor([&] { return client.Frequency(0) == 50'000; }));
  rig.Rewrite({module, other});
  client.WaitForChannel("Sig_2_1");
  EXPECT_EQ(client.Frequency(0), 50'000);
  rig.Rewrite(module);
  ASSERT_TRUE(WaitFor([&] { return client.GetStatus(1) != 0; }));
  EXPECT_EQ(client.Frequency(0), 50'000);
  SaveDevicesConfig(device);
  EXPECT_TRUE(WaitFor([&] { return client.Frequency(0) == 25'000; })) << "the user stores it again";
}

TEST(DevicesCfg, AModuleThatWasWithoutPowerWhileTheServerLookedGetsItsStoredRateAgain) {
  const RigModule module{.inputs = {Dc(0)}};
  const Rig rig(module);
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.settings.Rate /= 2;
  SaveDevicesConfig(device);
  acqserver::DeviceSettings settings(pathctl::ConfigPath(formats::kDevicesConfigName));
  const auto rates_after_look = [&] {
    acqserver::Modules modules = acqserver::OpenDevices();
    settings.ApplySettings(modules.adc);
    std::vector<double> rates_hz;
    for (acqserver::Module& found : modules.adc) {
      found.Refresh();
      rates_hz.push_back(found.info.adc_rate_hz);
    }
    acqserver::CloseDevices(modules);
    return rates_hz;
  };
  const auto wait_for_module = [](int number, bool present) {
    ASSERT_TRUE(WaitFor([=] { return (qxadc::QxOpen(15, number) == qxadc::kOk) == present; }));
  };
  EXPECT_THAT(rates_after_look(), ElementsAre(50'000));
  rig.UnplugAll();
  wait_for_module(0, false);
  rig.Rewrite(module);
  wait_for_module(0, true);
  EXPECT_THAT(rates_after_look(), ElementsAre(50'000));
  rig.Rewrite({module, module});
  wait_for_module(1, true);
  EXPECT_THAT(rates_after_look(), ElementsAre(50'000, 50'000)) << "another one may have the same serial number";
}

TEST(DevicesCfg, AProgramsRateStaysAlsoIfItsModuleWasHeldExclusivelyWhenTheFileWasSaved) {
  const RigModule module{.inputs = {Dc(0)}};
  const Rig rig(module);
  Client client;
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.settings.Rate /= 2;
  device.channels = {{.id = 0, .name = "Ось X", .units = "mV"}};
  ASSERT_EQ(qxadc::QxOpen(15, 0) | qxadc::QxExclusive1Open(15, 0), qxadc::kOk);
  SaveDevicesConfig(device);
  client.WaitForChannel("Ось X");
  ASSERT_EQ(qxadc::QxExclusive1Close(15, 0) | qxadc::QxClose(15, 0), qxadc::kOk);
  client.SetFrequency(0, 100'000);
  ASSERT_TRUE(WaitFor([&] { return client.Frequency(0) == 100'000; }));
  rig.Rewrite({module, {.serial = 7, .inputs = {Dc(0)}}});
  client.WaitForChannel("Sig_2_1");
  EXPECT_EQ(client.Frequency(0), 100'000) << "a shaker's test would stand still";
}

TEST(Calibration, RecordsAreCountedThroughADigitalModule) {
  const Rig rig({{.type = 14, .inputs = {Dc(5), Dc(0)}, .more_keys = R"("digital_mode": true)"},
                 {.type = 15, .inputs = {Dc(1), Dc(1)}}});
  const QString folder = ScratchPath("correct/");
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kDirCorrect, folder);
  WriteFile(ScratchPath("correct/ADC.dat"), "1 9 9\n15 1 100\n");
  WriteFile(ScratchPath("correct/prus.dat"), "15 9\n16 4\n");
  formats::DeviceConfig device = DeviceAsItIs(2);
  device.channels = {{.id = 1, .name = "charge", .units = "g", .Amplify = 2, .Preamplifier = 1, .Shift = 5}};
  SaveDevicesConfig(device);
  Client client;

  ASSERT_EQ(client.QuanChan(), 16);
  EXPECT_EQ(client.Commentary(13), "бит 13");
  EXPECT_EQ(client.Kind(13), ChannelKind::kDigitalBit);
  EXPECT_THAT(client.ReadNext(0, 10), Each(1));
  EXPECT_THAT(client.ReadNext(1, 10), Each(0));
  EXPECT_EQ(client.Commentary(14), "Sig_2_1");
  EXPECT_THAT(client.ReadNext(14, 10), Each(FloatNear(1000 - 100, 0.2f)));
  EXPECT_THAT(client.ReadNext(15, 10), Each(FloatNear(1000.0f / 2 / 4 - 5, 0.2f)));
}

TEST(Calibration, StaysWithItsInputWhileTheServerRuns) {
  const RigModule first{.serial = 1, .inputs = {Dc(1), Dc(1)}};
  const RigModule earlier{.type = 14, .serial = 2, .inputs = {Dc(1)}};
  const Rig rig(first);
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kDirCorrect, ScratchPath("correct/"));
  WriteFile(ScratchPath("correct/ADC.dat"), "1 1 100\n2 1 200\n");
  formats::DeviceConfig device = DeviceAsItIs(2, 1);
  device.settings.Channel = 0b10;
  SaveDevicesConfig(device);
  Client client;
  const auto expect_level = [&](const char* name, float level) {
    const int channel = client.WaitForChannel(name);
    client.WaitSeconds(channel, 0.1);
    EXPECT_THAT(client.ReadNext(channel, 10), Each(FloatNear(level, 0.2f))) << name;
  };
  expect_level("Sig_1_2", 800);
  rig.Rewrite({earlier, first});
  expect_level("Sig_2_2", 800);
  expect_level("Sig_1_1", 1000);
  rig.Rewrite(earlier);
  client.WaitForChannel("Sig_1_1");
  rig.Rewrite({earlier, first});
  expect_level("Sig_2_2", 800);
  device.settings.Channel = 0b11;
  SaveDevicesConfig(device);
  expect_level("Sig_2_1", 900);
}

TEST(Sensor, DescribesItsOwnChannel) {
  const Rig rig(
      {.type = 12,
       .inputs = {Dc(1)},
       .more_keys = R"("sensor": {"name": "Датчик\t№\n1", "unit": "Па", "sensitivity": 0.05, "reference": 2e-5})"});
  Client client;
  EXPECT_EQ(client.Commentary(0), "Датчик № 1") << "as one cell of one line in every table";
  EXPECT_EQ(client.Conversion(0), "Па");
  EXPECT_FLOAT_EQ(client.Reference(0), 2e-5f);
  EXPECT_THAT(client.ReadNext(0, 10), Each(FloatNear(20, 0.01f)));
}

}  // namespace
}  // namespace qelora::test
