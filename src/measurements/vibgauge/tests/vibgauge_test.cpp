#include <xcb/xcb.h>

#include <QCheckBox>
#include <QElapsedTimer>
#include <QMessageBox>
#include <QScopeGuard>
#include <algorithm>
#include <cmath>
#include <csignal>
#include <numbers>

#include "frame/entry_guard.h"
#include "measurements/vibgauge/main_dialog.h"
#include "platform/waiting.h"
#include "qxadc/qxadc.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/desktop.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/input.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/suspend.h"
#include "support/trace.h"
#include "support/typed_numbers.h"

namespace qelora::vibgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(vibgauge, .settings_file = "vib01.cfg", .block_size = 668, .copy_data_code = 2,
                           .family = frame::Family::kFrame, .probe = {616, 2});

/// Two sensors of 1 V per m/s² at 100 Hz, and a second module with a channel in mV.
std::vector<RigModule> Modules(double first_peak = 1) {
  return {{.inputs = {Sine(100, first_peak), Sine(100, 2)}}, {.serial = 7, .inputs = {Dc(0)}}};
}

void Pick(QWidget& meter, const QString& combo, int index) {
  Click(Control(meter, combo));
  ASSERT_TRUE(ChooseMenuEntry(index));
}

bool SuspendsAndResumesItsWatch(QWidget& meter) {
  const Lamp& lamp = Control<Lamp>(meter, "displacement_lamp");
  return WaitFor([&] { return lamp.state() == Verdict::kResting; }) &&
         WaitFor([&] { return lamp.state() != Verdict::kResting; });
}

class Vibgauge : public testing::Test {
 protected:
  Vibgauge() { SaveSensors(2, "м/с^2", 1); }

  Rig rig_{Modules()};
};

TEST_F(Vibgauge, ShowsAndPublishesTheThreeQuantities) {
  RunningDialog<MainDialog> meter;
  Client client;
  EXPECT_EQ(Control(meter, "channel").property("TextString"), "Sensor 1;Sensor 2;");
  Pick(meter, "band", 1);
  Pick(meter, "value_kind", 1);
  EXPECT_EQ(Control(meter, "band").property("Caption"), "10.0 - 1000.0 Гц");
  EXPECT_TRUE(WaitFor([&] {
    return TextOf(Control(meter, "acceleration")) == " 0.7071" && TextOf(Control(meter, "velocity")) == "  1.125" &&
           TextOf(Control(meter, "displacement")) == "0.001791";
  }));
  const int velocity = client.WaitForChannel("Скорость Sensor 1");
  EXPECT_EQ(client.Conversion(velocity), "мм/с");
  EXPECT_NEAR(Rms(client.ReadNext(velocity, 25'000)), 1.1253, 2e-4);
  EXPECT_NEAR(Rms(client.ReadNext(client.WaitForChannel("Перемещение Sensor 1"), 5000)), 0.001791, 2e-6);

  Pick(meter, "value_kind", 2);
  EXPECT_NEAR(*NumberIn(Control(meter, "acceleration")), 1, 1e-3);
  Pick(meter, "channel", 1);
  EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 2, 1e-3));
  EXPECT_EQ(meter.windowTitle(), "Виброметр - Sensor 2");
}

TEST_F(Vibgauge, GuardsByNoThresholdButTheTypedOne) {
  frame::EntryGuard guard;
  qApp->installEventFilter(&guard);
  RunningDialog<MainDialog> meter;
  auto& control = Control<QCheckBox>(meter, "threshold_control");
  const auto click = [&] {
    meter.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&meter));
    QTest::mouseClick(meter.windowHandle(), Qt::LeftButton, {}, control.mapTo(&meter, control.rect().center()));
  };
  Retype(Control(meter, "acceleration_threshold"), "0.5 g");
  click();
  EXPECT_FALSE(control.isChecked());
  delete meter.findChild<QMessageBox*>();
  click();
  EXPECT_TRUE(control.isChecked());
}

TEST(VibgaugeInAFreshHome, OffersTheSensorsOfASimulatedShaker) {
  const Rig rig(StandardShaker());
  RunningDialog<MainDialog> meter;
  EXPECT_EQ(Control(meter, "channel").property("TextString"), "Стол;Оснастка;Изделие;");
}

TEST_F(Vibgauge, ABurstRaisesJustTheChosenPinForTheHoldTime) {
  constexpr int kForeignPin = 0x02, kPin = 0x20;
  Client client;
  client.SetDigOutEnable(1, kForeignPin);
  client.SetDigOutput(1, kForeignPin);
  const auto pins_are = [&](int pins) { return WaitFor([&] { return client.GetDigInput(1) == pins; }); };
  {
    RunningDialog<MainDialog> meter;
    Pick(meter, "band", 1);
    for (const char* box : {"velocity_threshold", "displacement_threshold"}) Type(Control(meter, box), "1e9");
    EXPECT_EQ(TextOf(Control(meter, "velocity_threshold")), "3183.10");
    Type(Control(meter, "acceleration_threshold"), "3");
    for (const char* box : {"threshold_control", "dry_contact", "contact_channel", "digital_output"}) {
      Click(Control(meter, box));
    }
    Type(Control(meter, "hold_seconds"), "2");
    Choose(Control<QComboBox>(meter, "output_module"), 1);
    Choose(Control<QComboBox>(meter, "output_bit"), 5);
    EXPECT_EQ(TextOf(Control(meter, "output_module")), "Simulated ADC №7");
    const int contact = client.WaitForChannel("СК Sensor 1");
    // Neither of these may end the watch.
    client.TalkAbout(1, server::kDacChanged);
    client.TalkAbout(1, server::kRebuiltBySeek);
    ASSERT_TRUE(SuspendsAndResumesItsWatch(meter));
    EXPECT_TRUE(WaitFor([&] { return client.ReadNext(contact, 100).back() == 0; }));
    EXPECT_EQ(client.GetDigInput(1), kForeignPin);

    QElapsedTimer clock;
    clock.start();
    rig_.Rewrite(Modules(4));
    ASSERT_TRUE(pins_are(kForeignPin | kPin));
    EXPECT_EQ(Control<Lamp>(meter, "acceleration_lamp").state(), Verdict::kExceeded);
    EXPECT_EQ(Control<Lamp>(meter, "velocity_lamp").state(), Verdict::kBelow);
    EXPECT_EQ(client.GetDigOutput(0), 0);
    EXPECT_TRUE(WaitFor([&] { return client.ReadNext(contact, 100).back() == 1; }));
    rig_.Rewrite(Modules());
    ASSERT_TRUE(pins_are(kForeignPin));
    EXPECT_GE(clock.elapsed(), 2000);

    Type(Control(meter, "hold_seconds"), "100");
    rig_.Rewrite(Modules(4));
    ASSERT_TRUE(pins_are(kForeignPin | kPin));
    Choose(Control<QComboBox>(meter, "output_bit"), 0);
    EXPECT_TRUE(pins_are(kForeignPin | 1));
  }
  EXPECT_EQ(client.GetDigInput(1), kForeignPin);
}

TEST(VibgaugeGuard, TheAlarmKeepsToItsModuleWhenOthersComeAndGo) {
  const auto modules = [](std::initializer_list<int> serials) {
    std::vector<RigModule> listed;
    for (const int serial : serials) listed.push_back({.serial = serial, .inputs = {Sine(100, 1)}});
    return listed;
  };
  const Rig rig(modules({3, 5, 7, 9}));
  SaveSensors(1, "g", 1, 5);
  RunningDialog<MainDialog> meter;
  auto& list = Control<QComboBox>(meter, "output_module");
  meter.Edit([](Settings& s) {
    s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.ChooseOutputModule(2);
  });
  EXPECT_EQ(list.currentText(), "Simulated ADC №7");
  rig.Rewrite(modules({5, 7, 9}));
  EXPECT_TRUE(WaitFor([&] { return list.count() == 3 && list.currentText() == "Simulated ADC №7"; }));
  rig.Rewrite(modules({5, 9}));
  EXPECT_TRUE(WaitFor([&] { return list.count() == 2 && list.currentText().isEmpty(); }));
  rig.Rewrite(modules({5, 7, 9}));
  EXPECT_TRUE(WaitFor([&] { return list.count() == 3 && list.currentText() == "Simulated ADC №7"; }));
}

TEST(VibgaugeGuard, StartsOnItsChannelWhateverStandsInItsPlace) {
  const auto modules = [](std::initializer_list<int> serials) {
    std::vector<RigModule> listed;
    for (const int serial : serials) {
      listed.push_back(
          {.serial = serial, .inputs = {Sine(100, serial)}, .channels = {{.unit = "м/с^2", .sensitivity = 1}}});
    }
    return listed;
  };
  const Rig rig(modules({3, 5}));
  const auto start_and_close = [](const std::function<void(MainDialog &&)>& use) {
    use(RunningDialog<MainDialog>());
    ASSERT_TRUE(WaitFor([] { return ProcessesInHome("acqserver").isEmpty(); })) << "The next list is a new one.";
  };
  start_and_close([](MainDialog&& meter) {
    meter.Edit([](Settings& s) { s.channel = 1; });
    EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 5, 0.01));
  });
  rig.Rewrite(modules({5, 3}));
  start_and_close([](MainDialog&& meter) { EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 5, 0.01)); });
  rig.Rewrite(modules({3, 9}));
  start_and_close([&](MainDialog&& meter) {
    QTest::qWait(1000);
    EXPECT_EQ(NumberIn(Control(meter, "acceleration")), std::nullopt);
    rig.Rewrite(modules({3, 9, 5}));
    EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 5, 0.01));
  });
}

TEST(VibgaugeGuard, StartsOnItsChannelAndNotOnATwinThatIsListedBeforeIt) {
  const Rig rig({.inputs = {Sine(100, 3)}, .channels = {{.unit = "м/с^2", .sensitivity = 1}}});
  Client client;
  std::optional<Publisher> first(std::in_place, "First", 1000);
  const auto signal = [](std::int64_t n) { return static_cast<float>(5 * std::sin(2 * std::numbers::pi * n / 250)); };
  LivePublisher chosen("Fetched back", 25'000, signal, "м/с^2");
  ASSERT_EQ(chosen.SetID(0, client.ChannelId(0).value()), 0);
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  meter->Edit([&](Settings& s) {
    s.channel = client.WaitForChannel("Fetched back");
    s.band = 1;
  });
  EXPECT_TRUE(WaitForReading(Control(*meter, "acceleration"), 5, 0.01));
  first.reset();
  // Without the event loop, in which the meter would hear that the list has shifted.
  ASSERT_TRUE(platform::PollUntil([&] { return !client.FindChannelByName("First"); }, kPatience));
  const Client keeps_its_number;  // So that the next copy has the same settings file.
  meter.reset();
  meter.emplace();
  EXPECT_TRUE(WaitForReading(Control(*meter, "acceleration"), 5, 0.01));
}

TEST(VibgaugeGuard, StaysOnItsMachineWhenTheProgramThatPublishesItIsStartedAgainOrLater) {
  const Rig rig({.inputs = {Sine(100, 3)}, .channels = {{"Other machine", "g", 1}}});
  Client client;
  std::optional<LivePublisher> machine;
  const auto publish = [&] {
    machine.emplace("Machine", 25'000, [](std::int64_t n) { return 5 * std::sin(2 * std::numbers::pi * n / 250); });
    ASSERT_EQ(machine->SetID(0, 77), 0);
    RunEventsFor(std::chrono::milliseconds(700));  // Until then it is listed in mV.
    ASSERT_EQ(machine->VrtChnInfo(0, "Machine", "g", 25'000, 100, 0.01f, 1), 0);
  };
  publish();
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  meter->Edit([&](Settings& s) {
    s.channel = client.WaitForChannel("Machine");
    s.band = 1;
  });
  for (const bool is_started_again : {false, true}) {
    EXPECT_TRUE(WaitForReading(Control(*meter, "acceleration"), 5, 0.01));
    machine.reset();
    const Client keeps_its_number;  // So that the next copy has the same settings file.
    if (is_started_again) meter.reset();
    if (is_started_again) meter.emplace();
    EXPECT_TRUE(WaitForText(Control(*meter, "acceleration"), ""));
    publish();
    EXPECT_TRUE(WaitForReading(Control(*meter, "acceleration"), 5, 0.01)) << qPrintable(meter->windowTitle());
  }
}

TEST(VibgaugeGuard, KeepsItsThresholdsWhileAnotherSensorStandsInItsChannelsPlace) {
  const RigModule guarded{.serial = 3, .inputs = {Dc(0)}, .channels = {{"Guarded", "g", 0.001}}};
  const RigModule finer{.serial = 5, .inputs = {Dc(0)}, .channels = {{"Finer", "g", 1}}};
  const Rig rig({guarded, finer});
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  meter->Edit([](Settings& s) { s.thresholds[kAcceleration] = 5000; });
  ASSERT_EQ(meter->settings().thresholds[kAcceleration], 5000);
  rig.Rewrite(finer);
  EXPECT_TRUE(WaitFor([&] { return meter->windowTitle().endsWith("Guarded (отключен)"); }));
  EXPECT_EQ(meter->settings().thresholds[kAcceleration], 5000);

  meter.reset();
  ASSERT_TRUE(WaitFor([] { return ProcessesInHome("acqserver").isEmpty(); })) << "The next list is without it.";
  meter.emplace();
  EXPECT_EQ(meter->channels()[0].name, "Finer");
  EXPECT_EQ(meter->settings().thresholds[kAcceleration], 5000);
}

TEST(VibgaugeGuard, WatchesTheChannelThatWasClickedHoweverTheListShiftsMeanwhile) {
  const Rig rig({.inputs = {Dc(0)}});
  std::optional<Publisher> first(std::in_place, "First", 1000, "g"), second(std::in_place, "Second", 1000, "g");
  const Publisher third("Third", 1000, "g"), fourth("Fourth", 1000, "g"), fifth("Fifth", 1000, "g");
  RunningDialog<MainDialog> meter;
  const QWidget& list = Control(meter, "channel");
  ASSERT_TRUE(WaitFor([&] { return list.property("TextString") == "First;Second;Third;Fourth;Fifth;"; }));
  Click(Control(meter, "channel"));
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return list.property("TextString") == "Second;Third;Fourth;Fifth;"; }));
  ASSERT_TRUE(ChooseMenuEntry(2));
  EXPECT_TRUE(WaitFor([&] { return meter.windowTitle().endsWith(" - Third"); })) << qPrintable(meter.windowTitle());

  Click(Control(meter, "channel"));
  second.reset();
  // Without the event loop, in which the meter would hear of it.
  ASSERT_TRUE(platform::PollUntil([&] { return !meter.port().FindChannelByName("Second"); }, kPatience));
  ASSERT_TRUE(ChooseMenuEntry(2));
  EXPECT_EQ(meter.windowTitle(), "Виброметр - Fourth");
  EXPECT_TRUE(WaitFor([&] { return list.property("TextString") == "Third;Fourth;Fifth;"; }));
  EXPECT_EQ(meter.windowTitle(), "Виброметр - Fourth");
}

TEST(VibgaugeGuard, IsOnTheChannelThatItsHostNamedLastBeforeTheModulesWereThere) {
  const Rig rig(std::vector<RigModule>{});
  HostedProgram first("vibgauge"), second("vibgauge");
  first.SetParam(0, 2);
  for (const int channel : {2, 1}) second.SetParam(0, channel);
  first.SetParam(3, 50);
  for (HostedProgram* meter : {&first, &second}) meter->SetParam(7, 1);
  ASSERT_TRUE(WaitFor([] { return CountInJournal("Переходим на полосовой фильтр № 1") == 2; }));
  const RigModule pump{.serial = 3, .inputs = {Sine(100, 1)}, .channels = {{"Pump", "g", 1}}};
  rig.Rewrite(pump);
  for (HostedProgram* meter : {&first, &second}) EXPECT_TRUE(meter->WaitForValue(1, 0.01));
  rig.Rewrite(
      {pump,
       {.serial = 5, .inputs = {Sine(100, 2), Sine(100, 3)}, .channels = {{"Fan", "g", 0.1}, {"Mill", "g", 0.1}}}});
  EXPECT_TRUE(first.WaitForValue(30, 0.1));
  EXPECT_TRUE(second.WaitForValue(20, 0.1));
  EXPECT_EQ(CountInJournal("Новое значение порога по ускорению = 50"), 2) << "The pump's range was no more than 10 g.";
}

TEST(VibgaugeGuard, StaysOnItsMachineWhenItsHostNamesThatAgainWhileItsProgramHasEnded) {
  const Rig rig({.inputs = {Sine(100, 3)}, .channels = {{"Other machine", "g", 1}}});
  Client client;
  std::optional<LivePublisher> machine;
  const auto publish = [&] {
    const auto signal = [](std::int64_t n) { return 5 * std::sin(2 * std::numbers::pi * n / 250); };
    machine.emplace("Machine", 25'000, signal, "g");
    ASSERT_EQ(machine->SetID(0, 77), 0);
  };
  publish();
  HostedProgram meter("vibgauge");
  meter.SetParam(7, 1);
  meter.SetParam(0, client.WaitForChannel("Machine"));
  ASSERT_TRUE(meter.WaitForValue(5, 0.01));
  machine.reset();
  ASSERT_TRUE(WaitFor([&] { return client.QuanChan() == 1; }));
  meter.SetParam(0, 1);
  publish();
  EXPECT_TRUE(meter.WaitForValue(5, 0.01));
}

TEST(VibgaugeGuard, TheLineIsClearedAlsoWhenTheServerIsLost) {
  const RigModule module{.inputs = {Sine(100, 1)}, .trace = ScratchPath("trace")};
  const Rig rig(module);
  const Trace trace{module};
  const auto line_is = [&](std::uint32_t lines) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = trace.PortChanges();
      return !changes.empty() && changes.back().lines == lines;
    });
  };
  SaveSensors(1, "м/с^2", 1);
  RunningDialog<MainDialog>().Edit([](Settings& s) {
    s.band = s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.thresholds = {0.1, 1e3, 1e3};
    s.hold_seconds = 100;
    s.ChooseOutputModule(0);
  });
  const Process program("vibgauge");
  ASSERT_TRUE(line_is(1));
  for (const qint64 server : ProcessesInHome("acqserver")) kill(server, SIGKILL);
  EXPECT_TRUE(line_is(0));
}

TEST(VibgaugeGuard, GoesOnWatchingWhileTheModulesHostStandsStillAndTheLineFollowsAfterwards) {
  const RigModule module{.inputs = {Dc(0)}, .trace = ScratchPath("trace")};
  const Rig rig(module);
  std::atomic<float> peak = 1;
  const LivePublisher sensor(
      "Sensor", 10'000, [&](std::int64_t n) { return peak * std::sin(2 * std::numbers::pi * n / 100); }, "g");
  Client client;
  RunningDialog<MainDialog> meter;
  meter.Edit([&](Settings& s) {
    s.channel = client.WaitForChannel("Sensor");
    s.band = s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.thresholds = {2, 1e9, 1e9};
    s.hold_seconds = 1;
    s.ChooseOutputModule(0);
  });
  const Lamp& lamp = Control<Lamp>(meter, "acceleration_lamp");
  ASSERT_TRUE(WaitFor([&] { return lamp.state() == Verdict::kBelow && client.GetDigOutEnable(0) == 1; }));

  const qint64 host = ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(Suspend(host));
  QElapsedTimer clock;
  clock.start();
  for (const auto& [level, verdict] : {std::pair(5, Verdict::kExceeded), {1, Verdict::kBelow}}) {
    peak = level;
    EXPECT_TRUE(WaitFor([&] { return lamp.state() == verdict; }));
  }
  EXPECT_LT(clock.elapsed(), 10'000);
  peak = 5;
  kill(host, SIGCONT);
  const auto line_is = [&](std::uint32_t lines) {
    return WaitFor([&] {
      const std::vector<PortChange> changes = Trace(module).PortChanges();
      return !changes.empty() && changes.back().lines == lines;
    });
  };
  EXPECT_TRUE(line_is(1));
  peak = 1;
  EXPECT_TRUE(line_is(0));
}

TEST(VibgaugeGuard, OtherProgramsRaiseNoAlarmAndOnlyABreakInTheSignalSuspendsIt) {
  // 0.0264 mm, on an offset that makes filters at rest overshoot far beyond the threshold. A tenth of a second is no
  // whole number of its periods.
  const Rig rig({.inputs = {Sum({Dc(5), Sine(97, 1)})}, .dac_outputs = 1});
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.channels = {{.name = "Sensor 1", .units = "g", .Sense = 1}};
  SaveDevicesConfig(device);
  RunningDialog<MainDialog> meter;
  Client client;
  meter.Edit([](Settings& s) {
    s.band = s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.thresholds = {1.2, 20, 0.035};
    s.hold_seconds = 100;
  });
  ASSERT_TRUE(SuspendsAndResumesItsWatch(meter));

  const double start_s = client.CurrentTime(0);
  const Publisher other("Other", 100);
  ASSERT_TRUE(WaitFor([&] { return meter.channels().Count() == 5; }));
  const int displacement = client.WaitForChannel("Перемещение Sensor 1");
  const double end_s = client.CurrentTime(0) + 1;
  const std::vector<float> across = client.ReadAt(displacement, end_s, std::min(end_s - start_s, 5.0) * 25'000);
  EXPECT_TRUE(std::ranges::all_of(across, [](float mm) { return std::abs(mm) < 0.03; }));

  // Taking the offset off makes the signal jump. The line stays as the meter has it, so the module goes on.
  device.settings.DigitalOutEnable = 1;
  device.channels[0].Shift = 5;
  SaveDevicesConfig(device);
  ASSERT_TRUE(SuspendsAndResumesItsWatch(meter));
  // Taking a generator's output pauses the module.
  const double pause_s = client.CurrentTime(displacement);
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ASSERT_TRUE(SuspendsAndResumesItsWatch(meter));
  EXPECT_EQ(client.GetDigOutput(0), 0);
  const int published = client.WaitForChannel("Перемещение Sensor 1");
  std::vector<float> since;
  const auto is_known = [](float mm) { return !std::isnan(mm); };
  EXPECT_TRUE(WaitFor([&] {
    const double now_s = client.CurrentTime(published);
    since = client.ReadAt(published, now_s, (now_s - pause_s) * 25'000);
    return is_known(since.back()) && !std::ranges::all_of(since, is_known);
  }));
  EXPECT_TRUE(std::ranges::none_of(since, [](float mm) { return std::abs(mm) > 0.027; }));
}

TEST_F(Vibgauge, DrivesNoPinWhileAnyModuleHasAnExternalClock) {
  Client client;
  RunningDialog<MainDialog> meter;
  meter.Edit([](Settings& s) { s.band = s.threshold_control = s.dry_contact = s.digital_output = s.hold_seconds = 1; });
  ASSERT_TRUE(WaitFor([&] { return client.GetDigOutput(0) == 1; }));
  const int type = client.TypeAdc(2), dsp = client.NumDSP(2);
  ASSERT_EQ(qxadc::QxOpen(type, dsp), 0);
  ASSERT_EQ(qxadc::QxSetEnableExtFreqADC(type, dsp, 1), 0);
  qxadc::QxClose(type, dsp);
  EXPECT_TRUE(WaitFor([&] { return !Control(meter, "digital_output").isEnabled(); }));
  EXPECT_TRUE(WaitFor([&] { return client.GetDigOutput(0) == 0; }));
  client.WaitSeconds(0, 2);
  EXPECT_EQ(Control<Lamp>(meter, "acceleration_lamp").state(), Verdict::kExceeded);
  EXPECT_EQ(client.GetDigOutput(0), 0);
}

TEST_F(Vibgauge, KeepsItsServerWhenItIsTheOnlyClient) {
  RunningDialog<MainDialog> meter;
  EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 1, 0.02));
  const QList<qint64> server = ProcessesInHome("acqserver");
  meter.Edit([](Settings& s) { s.threshold_control = s.dry_contact = s.contact_channel = s.channel = 1; });
  EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), 2, 0.04));
  EXPECT_EQ(meter.port().QuanChan(), 3 + 4);
  EXPECT_EQ(ProcessesInHome("acqserver"), server);
}

TEST(VibgaugeWithoutSensors, DoesNotNameItsChannelsAfterThemselves) {
  const Rig rig({.inputs = {Dc(0)}});
  RunningDialog<MainDialog> meter;
  meter.Edit([](Settings& s) { s.channel = 0; });
  ASSERT_TRUE(WaitFor([&] { return meter.channels()[1].name == "Ускорение " + meter.channels()[0].name; }));
  meter.Edit([](Settings& s) { s.channel = 1; });
  EXPECT_EQ(meter.port().Commentary(1), "Ускорение " + meter.channels()[0].name);
}

TEST(VibgaugeWithoutSensors, IsOnTheFirstThatIsDescribedAlsoAfterARestart) {
  const Rig rig({.inputs = {Dc(0), Sine(100, 2)}});
  const Client keeps_the_server;
  const RunningDialog<MainDialog> open;
  std::optional<RunningDialog<MainDialog>> closed(std::in_place);
  closed.reset();
  formats::DeviceConfig device = DeviceAsItIs(2);
  device.channels = {{.name = "Strain", .units = "mV", .Sense = 0.001},
                     {.id = 1, .name = "Pump", .units = "g", .Sense = 1}};
  SaveDevicesConfig(device);
  EXPECT_TRUE(WaitForReading(Control(open, "acceleration"), 2, 0.01)) << qPrintable(open.windowTitle());
  closed.emplace();
  EXPECT_TRUE(WaitForReading(Control(*closed, "acceleration"), 2, 0.01)) << qPrintable(closed->windowTitle());
}

TEST(VibgaugeRates, RedesignsItsFiltersForAnotherRateAndJoinsBlocksOfUnevenLength) {
  // A block of the second sensor has 1562.5 samples.
  const Rig rig({{.inputs = {Dc(0)}},
                 {.type = 12,
                  .serial = 7,
                  .rate_hz = 15'625,
                  .inputs = {Sine(100, 1)},
                  .more_keys = R"("sensor": {"name": "Slower", "unit": "g", "sensitivity": 1})"}});
  SaveSensors(1, "м/с^2", 1);

  RunningDialog<MainDialog> meter;
  Client client;
  Pick(meter, "band", 1);
  const int slower = meter.channels()[0].unit == "g" ? 0 : 1;
  for (const int channel : {1 - slower, slower}) Pick(meter, "channel", channel);
  EXPECT_TRUE(Control(meter, "band").property("TextString").toString().contains("3.0 - 7812."));
  EXPECT_EQ(TextOf(Control(meter, "acceleration_unit")), "  g  ");
  EXPECT_TRUE(WaitForReading(Control(meter, "displacement"), 0.02484, 3e-5));
  const int velocity = client.WaitForChannel("Скорость " + client.Commentary(slower));
  EXPECT_NEAR(Rms(client.ReadNext(velocity, 15'625)), 11.036, 0.005);
}

TEST_F(Vibgauge, IsAfterARecordOnTheChannelThatThePanelHasSentMeanwhile) {
  Client client;
  RunningDialog<MainDialog> meter;
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  const LaggingRecord record(client, "Tone1\nCONVERT g");
  for (const auto& [sent, picks_in_record] : {std::pair{1, false}, {0, false}, {1, true}}) {
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kEnter;
    ASSERT_TRUE(WaitFor([&] { return meter.channels()[0].name == "Tone1"; }));
    if (picks_in_record) Pick(meter, "channel", 0);
    EXPECT_TRUE(panel.Edit<Settings>([&](Settings& s) { s.channel = sent; }));
    EXPECT_EQ(panel.Get<Settings>().channel, sent);
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    EXPECT_TRUE(WaitForReading(Control(meter, "acceleration"), sent + 1, 0.01)) << sent;
  }
}

TEST_F(Vibgauge, ShowsThatARecordIsTooHighButRaisesNoAlarmAndSaysSo) {
  rig_.Rewrite(Modules(0.1));
  RunningDialog<MainDialog> meter;
  meter.Edit([](Settings& s) {
    s.band = 2;
    s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.thresholds = {0.5, 1e9, 1e9};
    s.hold_seconds = 100;
  });
  const Lamp& lamp = Control<Lamp>(meter, "acceleration_lamp");
  ASSERT_TRUE(WaitFor([&] { return lamp.state() == Verdict::kBelow && meter.port().GetDigOutEnable(0) == 1; }));
  const auto guard = [&] { return Control<QGroupBox>(meter, "thresholds").title(); };
  EXPECT_EQ(guard(), "Пороги защиты");
  LaggingRecord record(meter.port(), "Tone1\nCONVERT g");
  ASSERT_TRUE(WaitFor([&] { return meter.windowTitle().endsWith(" - Tone1"); }));
  EXPECT_EQ(guard(), "Пороги защиты не действуют: воспроизводится запись");
  EXPECT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitFor([&] { return lamp.state() == Verdict::kExceeded; }));
  EXPECT_EQ(meter.port().GetDigOutput(0), 0);
}

TEST_F(Vibgauge, RaisesNoAlarmForWhatAnotherProgramMakesOfARecordAndKeepsItsThresholds) {
  constexpr float kThreshold = 0.5;
  rig_.Rewrite(Modules(0.1));
  const HostedProgram doubler("chanmath");
  RunningDialog<MainDialog> meter;
  meter.Edit([channel = Client().WaitForChannel("А+ Sensor 1")](Settings& s) {
    s.channel = channel;
    s.band = 2;
  });
  meter.Edit([](Settings& s) {
    s.threshold_control = s.dry_contact = s.digital_output = 1;
    s.thresholds = {kThreshold, 1e9, 1e9};
    s.hold_seconds = 100;
  });
  const Lamp& lamp = Control<Lamp>(meter, "acceleration_lamp");
  const auto is_on_guard = [&] {
    return lamp.state() == Verdict::kBelow && Control<QGroupBox>(meter, "thresholds").title() == "Пороги защиты";
  };
  ASSERT_TRUE(WaitFor([&] { return is_on_guard() && meter.port().GetDigOutEnable(0) == 1; }));
  LaggingRecord record(meter.port(), "Tone1\nCONVERT g\nMAXLEVEL 0.1");
  ASSERT_TRUE(WaitFor([&] { return meter.windowTitle().endsWith(" - А+ Tone1"); })) << qPrintable(meter.windowTitle());
  EXPECT_EQ(Control<QGroupBox>(meter, "thresholds").title(), "Пороги защиты не действуют: воспроизводится запись");
  EXPECT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitFor([&] { return lamp.state() == Verdict::kExceeded; }));
  meter.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(WaitFor(is_on_guard));
  EXPECT_EQ(meter.port().GetDigOutput(0), 0);
  EXPECT_EQ(meter.settings().thresholds[kAcceleration], kThreshold);
}

TEST_F(Vibgauge, IsAfterARecordWhereItsFileSaysAlsoWhenAnotherChannelStandsThereInTheRecord) {
  Client client;
  const Publisher first("First", 1000, "g"), second("Second", 1000, "g");
  const int place = client.WaitForChannel("First");
  const LaggingRecord record(client, "Tone1\nCONVERT g");
  ASSERT_TRUE(WaitFor([&] { return client.FindChannelByName("Second") == place; }));
  std::optional<RunningDialog<MainDialog>> meter(std::in_place);
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  EXPECT_TRUE(panel.Edit<Settings>([&](Settings& s) { s.channel = place; }));
  meter.reset();
  meter.emplace();
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(WaitFor([&] { return meter->windowTitle().endsWith(" - First"); })) << qPrintable(meter->windowTitle());
}

TEST_F(Vibgauge, IsOnAnothersResultByABlockThatThePanelGotInARecord) {
  Client client;
  RunningDialog<MainDialog> meter;
  const Publisher result("Result", 1000, "g");
  ASSERT_TRUE(WaitFor([&] { return Control(meter, "channel").property("TextString") == "Sensor 1;Sensor 2;Result;"; }));
  Pick(meter, "channel", 2);
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  const int place = meter.settings().channel;
  const LaggingRecord record(client, "Tone1\nCONVERT g");
  ASSERT_TRUE(WaitFor([&] { return meter.settings().channel == place - 1; })) << "The record has a channel less.";
  const QByteArray block = panel.RequestSettings().data;
  panel.SendSettings(block);
  EXPECT_TRUE(meter.windowTitle().endsWith(" - Result")) << qPrintable(meter.windowTitle());
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return meter.settings().channel == place; }));
  Pick(meter, "channel", 0);
  panel.SendSettings(block);
  EXPECT_TRUE(meter.windowTitle().endsWith(" - Result")) << qPrintable(meter.windowTitle());
}

TEST_F(Vibgauge, ServesManyChannelsForAHost) {
  HostedProgram meter("vibgauge");
  meter.SetParam(-1, 2);
  meter.SetParam(0, 2);  // in mV, so not measured
  meter.SetParam(-2, 1);
  meter.SetParam(0, 0);
  meter.SetParam(7, 1);
  meter.SetParam(2, 1);
  meter.SetParam(-5, 1);
  meter.SetParam(7, 1);
  meter.SetParam(6, 1);  // ignored in this mode
  EXPECT_TRUE(meter.WaitForValue(1.1253, 2e-4, 1, kVelocity));
  EXPECT_TRUE(meter.WaitForValue(2, 2e-3, 2, kAcceleration));
  meter.SetParam(-2, 1);
  meter.SetParam(0, 1);
  EXPECT_TRUE(meter.WaitForValue(1.4142, 2e-4, 1, kAcceleration));
  EXPECT_EQ(CountInJournal("Переходим на полосовой фильтр № 1"), 2);
  EXPECT_EQ(CountInJournal("Разрешаем пороговый контроль"), 0);
  EXPECT_EQ(Client().QuanChan(), 3) << "a hosted meter publishes nothing";
}

TEST_F(Vibgauge, GuardsTheCurrentOneOfManyChannelsAlsoWhileItsFiltersSettle) {
  constexpr double kBetweenTheSensorsMm = 0.004, kLongestSettlingS = 12;
  HostedProgram meter("vibgauge");
  for (const auto& [code, value] : {std::pair(3, 1e9), {4, 1e9}, {5, kBetweenTheSensorsMm}, {6, 1}, {8, 1}, {11, 1}}) {
    meter.SetParam(code, value);
  }
  Client client;
  const double start_s = client.CurrentTime(0);
  EXPECT_EQ(client.GetDigOutput(0), 0);
  for (const auto& [code, value] : {std::pair(-1, 1), {-5, 0}, {-2, 0}, {0, 1}}) meter.SetParam(code, value);
  EXPECT_TRUE(WaitFor([&] { return client.GetDigOutput(0) != 0; }));
  EXPECT_LT(client.CurrentTime(0) - start_s, kLongestSettlingS / 2);
}

/// What is pressed on the desktop, by the keys' places on the keyboard; negative when released.
class Strokes {
 public:
  Strokes() {
    const std::uint32_t keys = XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE;
    xcb_change_window_attributes(x_, xcb_setup_roots_iterator(xcb_get_setup(x_)).data->root, XCB_CW_EVENT_MASK, &keys);
    xcb_flush(x_);
  }
  ~Strokes() { xcb_disconnect(x_); }

  /// Empty when too few have come in time.
  std::vector<int> Next(std::size_t count, std::chrono::milliseconds timeout = kPatience) {
    std::vector<int> strokes;
    const bool have_come = WaitFor(
        [&] {
          while (xcb_generic_event_t* event = xcb_poll_for_event(x_)) {
            const int key = reinterpret_cast<xcb_key_press_event_t*>(event)->detail;
            if (event->response_type == XCB_KEY_PRESS) strokes.push_back(key);
            if (event->response_type == XCB_KEY_RELEASE) strokes.push_back(-key);
            std::free(event);
          }
          return strokes.size() >= count;
        },
        timeout);
    return have_come ? strokes : std::vector<int>();
  }

 private:
  xcb_connection_t* const x_ = xcb_connect(nullptr, nullptr);
};

TEST_F(Vibgauge, AnAlarmPressesControlSpaceOnTheDesktopEvenWhileTheModuleOfItsContactHangs) {
  constexpr int kControl = 37, kSpace = 65;
  const Desktop desktop;
  Strokes strokes;
  Client client;
  Publisher sensor("Sensor", 1000, "g");
  HostedProgram meter("vibgauge");
  // Its line becomes an output by the last of these.
  for (const auto& [code, value] : {std::pair(0, 3), {9, 100}, {6, 1}, {8, 1}, {11, 1}}) meter.SetParam(code, value);
  ASSERT_TRUE(WaitFor([&] { return client.GetDigOutEnable(0) == 1; }));
  const QList<qint64> module_hosts = ProcessesInHome("qxhost");
  for (const qint64 host : module_hosts) kill(host, SIGSTOP);
  const QScopeGuard go_on([&] {
    for (const qint64 host : module_hosts) kill(host, SIGCONT);
  });
  std::vector<float> loud(3000);
  for (std::size_t i = 0; i < loud.size(); ++i) loud[i] = 1000 * std::sin(0.6f * i);
  sensor.Append(loud);
  EXPECT_EQ(strokes.Next(4, std::chrono::seconds(10)), (std::vector{kControl, kSpace, -kControl, -kSpace}));
}

class VibgaugeStart : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, VibgaugeStart, testing::Bool());

TEST_P(VibgaugeStart, BeforeAnyModuleIsNoChoiceOfTheDemonstration) {
  const bool is_closed_meanwhile = GetParam();
  const Rig rig(std::vector<RigModule>{});
  const Client keeps_the_server;
  std::optional<RunningDialog<MainDialog>> window(std::in_place);
  RunEventsFor(std::chrono::milliseconds(500));
  if (is_closed_meanwhile) window.reset();
  rig.Rewrite({.inputs = {Sine(50, 1)}, .channels = {{"Pump", "g", 0.1}}});
  if (is_closed_meanwhile) window.emplace();
  EXPECT_TRUE(WaitFor([&] { return window->windowTitle().endsWith("Pump"); }));
}

}  // namespace
}  // namespace qelora::vibgauge
