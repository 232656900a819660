// Modules and their pages, on the real server.

#include <QCheckBox>
#include <QDateTime>
#include <QScopeGuard>
#include <csignal>
#include <thread>

#include "devices/devhub/model/devices_file.h"
#include "devices/devhub/pages/settings_dialog.h"
#include "devices/devhub/wizard.h"
#include "hub.h"
#include "platform/registry.h"
#include "platform/single_instance.h"
#include "server/shared/listed_module.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/suspend.h"

namespace qelora::devhub {
namespace {

using test::Dc;

bool IsChecked(const QWidget& window, const QString& name) {
  return Control<QCheckBox>(window, name).isChecked();
}

QStringList SyncParts(QWidget& dialog) {
  QStringList parts;
  for (const char* name : {"clock", "port", "gps", "ptp"}) {
    if (Page(dialog, "Синхронизация").findChild<QWidget*>(name)) parts << name;
  }
  return parts;
}

TEST(ModulePages, ChangeRatesAndOutputsAtOnceAndCancelPutsThemBack) {
  // The server counts its DAC modules apart, so here the second ADC has the first DAC.
  const test::Rig rig({{.type = 12, .serial = 12, .inputs = {Dc(0)}}, {.inputs = {Dc(0)}, .dac_outputs = 1}});
  test::Client client;
  Hub hub;
  hub.Edit("SIMULATED ADC № 12", "cancel", [](QWidget& dialog) {
    EXPECT_EQ(TabsOf(dialog), QStringList({"Общие", "Частота дискретизации"}));
    EXPECT_EQ(Shown(dialog, "kind") + Shown(dialog, "serial"), "Виброметр/шумомер12");
    EXPECT_FALSE(Control(dialog, "dac rate").isEnabled());
    EXPECT_EQ(Shown(dialog, "dac rate"), "0");
  });

  qxadc::QxSetDigOutput(15, 0, 0b101);
  const auto port = [] { return std::pair(+BlockOf(15).digital_output, +BlockOf(15).digital_output_enable); };
  hub.Edit(kModuleRow, "cancel", [&](QWidget& dialog) {
    EXPECT_EQ(Shown(dialog, "adc rate") + ' ' + Shown(dialog, "dac rate"), "25000 100000");
    for (const int rate_hz : {50'000, 25'000}) {
      client.SetFrequency(1, static_cast<float>(rate_hz));
      EXPECT_TRUE(test::WaitFor([&] { return Shown(dialog, "adc rate") == QString::number(rate_hz); }));
    }
    Pick(Page(dialog, "Частота дискретизации"), "adc rate", "50000");
    EXPECT_TRUE(test::WaitFor([&] { return client.Frequency(1) == 50'000; }));

    Page(dialog, "Цифровой порт");
    EXPECT_EQ(Control<QCheckBox>(dialog, "output").checkState(), Qt::PartiallyChecked);
    Click(Control(dialog, "output 2"));
    Click(Control(dialog, "enable"));
    EXPECT_EQ(port(), std::pair(0b111u, 0xFFu));
    EXPECT_TRUE(IsChecked(dialog, "input 2") && !IsChecked(dialog, "input 4"));
    for (const std::uint32_t outputs : {0xFFu, 0u}) {
      Click(Control(dialog, "output"));
      EXPECT_EQ(port().first, outputs);
    }
    qxadc::QxSetDigOutput(15, 0, 0x80);
    EXPECT_TRUE(test::WaitFor([&] { return IsChecked(dialog, "output 8") && IsChecked(dialog, "input 8"); }));
  });
  EXPECT_EQ(port(), std::pair(0b101u | 0x80u, 0u)) << "the last line was as before when the program switched it";
  EXPECT_TRUE(test::WaitFor([&] { return client.Frequency(1) == 25'000; }));

  hub.Edit(kModuleRow, "ok", [&](QWidget& dialog) {
    Pick(Page(dialog, "Частота дискретизации"), "adc rate", "50000");
    EXPECT_EQ(SyncParts(dialog), QStringList{"port"});
    Click(Control(dialog, "port slave"));
    Click(Control(dialog, "port master"));
    EXPECT_FALSE(IsChecked(dialog, "port slave"));
  });
  hub.WaitForAutosave();
  const qxadc::DeviceInfoBlock block = BlockOf(15);
  EXPECT_EQ(std::tuple(+block.adc_rate_hz, +block.master_sync, +block.dac_external_start, +block.dac_external_clock_hz),
            std::tuple(50'000, 1, 1, 100'000));
  EXPECT_EQ(formats::ReadDevicesConfig(DevicesPath()).at(1).settings.MasterSync, 1);
}

TEST(ModulePages, MeanTheirOwnModuleWhateverIsPluggedInMeanwhile) {
  const test::RigModule meant{.inputs = {Dc(0)}};
  // It comes before the other in the server's list, and has its name and serial number.
  const test::RigModule other{.type = 14, .inputs = {Dc(0), Dc(0)}};
  const test::Rig rig({meant});
  test::Client client;
  Hub hub;
  const auto outputs = [] { return std::pair(+BlockOf(14).digital_output, +BlockOf(15).digital_output); };
  hub.Edit(kModuleRow, "cancel", [&](QWidget& dialog) {
    Page(dialog, "Цифровой порт");
    rig.Rewrite({other, meant});
    ASSERT_TRUE(test::WaitFor([&] { return client.QuanChan() == 3; }));
    Click(Control(dialog, "output 3"));
    EXPECT_EQ(outputs(), std::pair(0u, 0b100u));
  });
  EXPECT_EQ(outputs(), std::pair(0u, 0u));
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_2_1", kModuleRow, " Sig_1_1", " Sig_1_2"}));
  hub.Edit("Sig_2_1", "ok", [](QWidget& dialog) { Retype(Control(dialog, "sense"), "0,25"); });
  hub.WaitForAutosave();
  for (const formats::DeviceConfig& device : formats::ReadDevicesConfig(DevicesPath())) {
    EXPECT_NEAR(device.channels.at(0).Sense, device.type == 15 ? 0.25 : 0.001, 1e-9) << device.type;
  }
}

TEST(ModulePages, LeaveAloneAModuleThatHasTakenTheNumberOfTheirs) {
  const auto module = [](int type, int serial) {
    return test::RigModule{.type = type, .serial = serial, .inputs = {Dc(0), Dc(0)}};
  };
  const test::Rig rig({module(14, 1), module(15, 2)});
  test::Client client;
  Hub hub;
  const auto ask = [](int (*getter)(int, int, int*), int type) {
    int value = -1;
    getter(type, 0, &value);
    return value;
  };
  const auto plug_in = [&](int type14, int type15) {
    rig.Rewrite({module(14, type14), module(15, type15)});
    return test::WaitFor([&] {
      return ask(qxadc::QxGetSerialNumberDSP, 14) == type14 && ask(qxadc::QxGetSerialNumberDSP, 15) == type15;
    });
  };
  hub.Row("SIMULATED ADC № 2");
  hub.Identify("SIMULATED ADC № 1");  // The server keeps its list meanwhile.
  hub.Edit("SIMULATED ADC № 2", "ok", [&](QWidget& dialog) {
    Page(dialog, "Цифровой порт");
    ASSERT_TRUE(plug_in(1, 3));
    Click(Control(dialog, "output 3"));
    EXPECT_NE(client.SetDigOutput(1, 0b100), 0);
    EXPECT_EQ(ask(qxadc::QxGetDigOutput, 15), 0);
    EXPECT_TRUE(test::WaitFor([&] { return !Control(dialog, "output 3").isEnabled(); }));
    client.SetFrequency(1, 50'000);
    EXPECT_EQ(ask(qxadc::AdcGetModify, 15), 0);
  });
  hub.Give("save");
  EXPECT_EQ(formats::ReadDevicesConfig(DevicesPath()).size(), 1) << "module 2 has got the settings of module 3";

  ASSERT_TRUE(plug_in(4, 3));
  test::RunEventsFor(std::chrono::milliseconds(200));
  EXPECT_EQ(ask(qxadc::AdcGetModify, 14), 0) << "the light runs along module 4";
}

TEST(ModulePages, OkOnAnUnchangedPageInterruptsNothing) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  hub.Row(kModuleRow);
  const int before = BlockOf(15).change_counter;
  hub.Edit(kModuleRow, "ok", [](QWidget& dialog) { Page(dialog, "Синхронизация"); });
  hub.WaitForAutosave();
  client.WaitSeconds(0, 0.5);
  EXPECT_EQ(BlockOf(15).change_counter, before);
}

TEST(SensorSupply, IsInTheSameModeAfterAReplug) {
  const test::RigModule module{.type = 14, .inputs = QStringList(3, Dc(0))};
  const test::Rig rig({module});
  test::Client client;
  client.WaitForChannel("Sig_1_3");
  qxadc::QxSetHCPADC(14, 0, 0, 1);
  qxadc::QxSetHCPADC(14, 0, 2, 2);
  Hub hub;
  hub.Row("Sig_1_3");
  hub.Give("save");
  rig.Rewrite({{.serial = 15, .inputs = {Dc(0)}}});
  ASSERT_TRUE(hub.WaitForRows({"SIMULATED ADC № 15", " Sig_1_1"}));
  rig.Rewrite({module});
  EXPECT_TRUE(test::WaitFor([] {
    qxadc::DeviceInfoBlock block{};
    qxadc::QxGetData(14, 0, &block);
    return block.icp_mask == 0b101 && block.icp_second_mode_mask == 0b100;
  }));
}

TEST(NetworkPages, ShowTheClockAndStoreOnlyWhatFitsAndOnlyOnOk) {
  test::RigModule station{.type = 19,
                          .rate_hz = 1000,
                          .inputs = {Dc(0)},
                          .more_keys = R"("network": "ready", "gps": {"satellites": 7}, "ptp": {})"};
  const test::RigModule follower{.serial = 15, .inputs = {Dc(0)}, .more_keys = R"("ptp": {})"};
  const test::Rig rig({station, follower});
  Hub hub;
  const auto stored = [] {
    std::pair<qxadc::EthernetSettings, qxadc::PtpSettings> settings;
    EXPECT_EQ(qxadc::QxReadSettingsEthernet(19, 0, &settings.first), qxadc::kOk);
    EXPECT_EQ(qxadc::QxReadSettingsPTP(19, 0, &settings.second), qxadc::kOk);
    return settings;
  };
  hub.Edit("SIMULATED ADC № 15", "cancel", [](QWidget& dialog) {
    EXPECT_EQ(SyncParts(dialog), QStringList({"clock", "port", "ptp"}));
    EXPECT_TRUE(Control(dialog, "ptp slave").isEnabled() && IsChecked(dialog, "ptp slave"));
  });
  auto expected = stored();
  hub.Edit(kModuleRow, "ok", [&](QWidget& dialog) {
    EXPECT_EQ(TabsOf(dialog), QStringList({"Общие", "Частота дискретизации", "Ethernet", "Синхронизация"}));
    EXPECT_EQ(Shown(dialog, "mac") + ' ' + Shown(dialog, "timeout"), "02-00-00-00-10-92 1");
    EXPECT_EQ(SyncParts(dialog), QStringList({"clock", "gps", "ptp"}));
    EXPECT_TRUE(test::WaitFor([&] { return Control(dialog, "pps").accessibleName() == "PPS есть"; }));
    EXPECT_EQ(Shown(dialog, "satellites"), "7");
    const QDateTime time = QDateTime::fromString(Shown(dialog, "time"), "yyyy-MMM-dd HH:mm:ss");
    EXPECT_TRUE(time.isValid() && std::abs(time.secsTo(QDateTime::currentDateTime())) < 100);
    EXPECT_FALSE(Control(dialog, "ptp slave").isEnabled() || Control(dialog, "priority 1").isEnabled());
    Click(Control(dialog, "ptp master"));
    Retype(Control(dialog, "priority 2"), "");
    Click(Control(dialog, "ptp master"));
    EXPECT_EQ(Shown(dialog, "priority 2"), "128") << "else OK would refuse a locked box";
    Click(Control(dialog, "ptp master"));

    const struct {
      const char* box;
      const char* refused;
      const char* taken;
    } cases[] = {
        {"address", "10.1", "10.1.2.3"}, {"timeout", "1093", "1"}, {"priority 1", "256", "17"}, {"domain", "", "5"}};
    for (const auto& [box, refused, taken] : cases) {
      Retype(Control(dialog, box), refused);
      Click(Control(dialog, "ok"));
      EXPECT_NE(TakeMessage(dialog), "") << box;
      EXPECT_TRUE(Control(dialog, box).isVisible());
      EXPECT_EQ(stored(), expected);
      Retype(Control(dialog, box), taken);
    }
  });
  expected.first.address = 0x0A010203;  // And still 90 s.
  expected.second = {.master_enabled = 1, .domain = 5, .priority1 = 17, .priority2 = 128};
  EXPECT_EQ(stored(), expected);

  hub.Edit(kModuleRow, "ok", [](QWidget& dialog) {
    Retype(Control(Page(dialog, "Ethernet"), "timeout"), "5");
    Click(Control(dialog, "half duplex"));
  });
  expected.first.timeout_s = 300;
  expected.first.full_duplex = 0;
  EXPECT_EQ(stored(), expected);

  hub.Edit(kModuleRow, "cancel", [&](QWidget& dialog) {
    rig.Rewrite({follower});
    ASSERT_TRUE(test::WaitFor([] { return qxadc::QxnetGetReady(19, 0) != qxadc::kLinkReady; }));
    Click(Control(dialog, "ok"));
    EXPECT_EQ(TakeMessage(dialog), "Не удалось записать в устройство параметры Ethernet.");
  });
  EXPECT_TRUE(hub.WaitForRows({"SIMULATED ADC № 15", " Sig_1_1"}));
}

/// Type 14 with its third input off, and both modes of the sensor supply.
class Identification : public testing::Test {
 protected:
  static auto Masks() {
    const qxadc::DeviceInfoBlock block = BlockOf(14);
    return std::array{block.adc_channel_mask, block.icp_mask, block.icp_second_mode_mask};
  }

  void SetUp() override {
    qxadc::QxSetInputADC(14, 0, 2, 0);
    qxadc::QxSetHCPADC(14, 0, 0, 1);
    qxadc::QxSetHCPADC(14, 0, 3, 2);
    ASSERT_EQ(Masks(), kTrueMasks);
  }

  static constexpr std::array kTrueMasks{0b1011u, 0b1001u, 0b1000u};
  const test::Rig rig_{{{.type = 14, .inputs = QStringList(4, Dc(1))}, {.serial = 15, .inputs = {Dc(0)}}}};
  test::Client client_;
};

TEST_F(Identification, RunsALightAndASaveMeanwhileStoresTheTrueMasks) {
  std::vector<int> lit;
  for (int step = 0; step < 8; ++step) lit.push_back(converter::LitInput(step, 4));
  EXPECT_THAT(lit, testing::ElementsAre(0, 1, 2, 3, 2, 1, 0, 1));
  EXPECT_EQ(converter::LitInput(5, 1), 0);

  Hub hub;
  hub.Identify(kModuleRow, QMessageBox::Cancel);
  EXPECT_FALSE(converter::device::blinking()) << "it would stop another program's record";
  hub.Identify(kModuleRow);
  for (const int input : {0, 1, 2, 3, 2, 1, 0}) {
    ASSERT_TRUE(test::WaitFor([&] { return Masks() == std::array{1u << input, 0u, 0u}; })) << input;
  }
  EXPECT_EQ(hub.Menu("SIMULATED ADC № 15").last(), "(Выделить)");
  hub.Give("save");
  const formats::DeviceConfig saved = formats::ReadDevicesConfig(DevicesPath()).at(1);
  EXPECT_EQ(std::tuple(saved.type, saved.settings.Channel, saved.settings.HCPChannel),
            std::tuple(14, 0b1011u, 0b1001u));
  EXPECT_EQ(std::pair(saved.channels.at(0).Preamplifier, saved.channels.at(3).Preamplifier), std::pair(2, 0));

  EXPECT_EQ(hub.Menu(kModuleRow, "Выделить").last(), "*Выделить");
  client_.WaitSeconds(3, 0.3);
  EXPECT_EQ(Masks(), kTrueMasks);
}

TEST(IdentificationAlone, AsksNothing) {
  const test::Rig rig({.inputs = {Dc(0)}});
  Hub hub;
  hub.Menu(kModuleRow, "Выделить");
  EXPECT_TRUE(converter::device::blinking());
}

TEST_F(Identification, LeavesTheServerAndTheInputsAsTheyWereHoweverTheProgramEnds) {
  for (const int signal : {SIGTERM, SIGKILL}) {
    test::RemoteWindow program("devhub");
    program.OpenContextMenu(kModuleRow);
    program.Press("Выделить");
    program.Press("OK");
    ASSERT_TRUE(test::WaitFor([] { return Masks()[0] == 0b100; }));
    program.process().Signal(signal);
    EXPECT_EQ(program.process().WaitForExit() == 0, signal == SIGTERM);
    client_.WaitSeconds(3, 0.3);
    EXPECT_EQ(Masks(), kTrueMasks);
  }
}

TEST(Program, OnlyBringsTheRecorderForwardAndEndsWithTheServer) {
  const test::Rig rig({.inputs = {Dc(0)}});
  {
    test::Process writer("writer");
    const std::uint32_t group = platform::RegisterWindowMessage(platform::kWriterOrReaderInstance);
    ASSERT_TRUE(test::WaitFor([&] { return platform::ActivateRunningInstance(group) != platform::kNoWindow; }));
    EXPECT_EQ(test::Process("devhub", {"sdb"}).WaitForExit(), 0);
    EXPECT_TRUE(writer.IsRunning());
  }
  test::RemoteWindow program("devhub");
  program.OpenContextMenu("Sig_1_1");
  program.Press("Свойства");
  program.Type("shift", "5");
  for (const qint64 server : test::ProcessesInHome("acqserver")) ::kill(static_cast<pid_t>(server), SIGKILL);
  EXPECT_EQ(program.process().WaitForExit(), 0);
  EXPECT_FALSE(QFile::exists(DevicesPath()));
}

TEST(AModuleThatCannotBeAsked, KeepsItsStoredSettingsAndGetsNothingWritten) {
  const test::Rig rig({.inputs = {Dc(0)}});
  dataport::CDataportCtrl unconnected;
  test::Client client;
  factory nodes;
  for (const int serial : {1, 2}) {
    nodes.get(QString::number(serial), Kind::kModule, [&](object& node) {
      node.module->Attach(&client, {.module = 9, .type = 15, .dsp = 9, .serial = serial});
    });
  }
  const formats::DeviceConfig stored{
      "1", 15, 1, {.Channel = 5, .Rate = 20, .KodAmplify = {1}, .PRUS = {2}, .Atten = {3}}, {}};
  ASSERT_TRUE(formats::MergeIntoDevicesConfig(DevicesPath(), std::span(&stored, 1)));
  converter::UnsavedSettings unsaved;
  ASSERT_TRUE(write_devices_cfg(DevicesPath(), nodes, unsaved));
  EXPECT_THAT(formats::ReadDevicesConfig(DevicesPath()), testing::ElementsAre(stored));

  // A control without a connection answers the port's getters with a negative code.
  converter::device module;
  module.Attach(&unconnected, {.module = 0, .type = 15, .dsp = 0, .serial = 4242});
  const converter::device::clipboard record = module.copy();
  ASSERT_EQ(unconnected.Connect(), 0);
  module.paste(record);
  EXPECT_EQ(BlockOf(15).digital_output | BlockOf(15).digital_output_enable, 0u);
}

TEST(DigitalPort, OnlyTheLinesThatWereSetHereAreSaved) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  // A program's heater is on.
  client.SetDigOutput(0, 0b001);
  client.SetDigOutEnable(0, 0b001);
  hub.Edit(kModuleRow, "ok", [](QWidget& dialog) {
    Page(dialog, "Цифровой порт");
    for (const char* box : {"output 3", "enable 3"}) Click(Control(dialog, box));
  });
  EXPECT_EQ(client.GetDigOutput(0), 0b101);
  // It switches that line off before the save.
  client.SetDigOutput(0, 0b001);
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) { Retype(Control(dialog, "name"), "saved"); });
  const auto expect_saved_line_3 = [&] {
    hub.WaitForAutosave();
    const std::vector<formats::DeviceConfig> saved = formats::ReadDevicesConfig(DevicesPath());
    ASSERT_EQ(saved.size(), 1);
    EXPECT_EQ(saved[0].settings.DigitalOutput, 0b100);
    EXPECT_EQ(saved[0].settings.DigitalOutEnable, 0b100);
  };
  expect_saved_line_3();
  client.WaitForChannel("saved");
  EXPECT_EQ(client.GetDigOutput(0), 0b001);

  // From now on a program drives line 3 too.
  for (const char* button : {"cancel", "ok"}) {
    client.SetDigOutput(0, 0b101);
    hub.Edit(kModuleRow, button, [&](QWidget& dialog) {
      Page(dialog, "Цифровой порт");
      client.SetDigOutput(0, 0);
    });
    EXPECT_EQ(client.GetDigOutput(0), 0) << button;
  }
  expect_saved_line_3();
  EXPECT_EQ(client.GetDigOutput(0), 0);
}

TEST(DigitalPort, SettingALineLeavesAloneWhatAProgramSwitchesAtThatMoment) {
  constexpr int kRounds = 1000;
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client, program;
  converter::device module;
  module.Attach(&client, {.module = 0, .type = 15, .dsp = 0, .serial = 4242});
  for (int round = 1; round <= kRounds; ++round) {
    const bool on = round % 2 != 0;
    {
      const std::jthread at_once([&] { on ? program.SetBitDigOutput(0, 0) : program.ClrBitDigOutput(0, 0); });
      module.set_digital_outputs(on ? 0b100 : 0, 0b100);
    }
    ASSERT_EQ(client.GetDigOutput(0), on ? 0b101 : 0) << round;
  }
}

TEST(DigitalPort, EnablingALineLeavesAloneWhatAProgramEnablesAtThatMoment) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  converter::device module;
  module.Attach(&client, {.module = 0, .type = 15, .dsp = 0, .serial = 4242});
  ASSERT_EQ(client.SetDigOutEnable(0, 0b1000), 0);
  // So that both have read the mask before either is served.
  const qint64 host = test::ProcessesInHome("qxhost").value(0);
  const QScopeGuard go_on([=] { kill(host, SIGCONT); });
  ASSERT_TRUE(test::Suspend(host));
  {
    const std::jthread program([] { server::MakeLineOutput(15, 0, 0); });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    const std::jthread click([&] { module.set_digital_output_enables(0b100, 0b1100); });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    kill(host, SIGCONT);
  }
  EXPECT_EQ(client.GetDigOutEnable(0), 0b101);
}

TEST(DigitalPort, EnablingLinesLeavesTheirOutputsToThePrograms) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  for (const char* button : {"cancel", "ok"}) {
    client.SetDigOutput(0, 0b001);
    hub.Edit(kModuleRow, button, [&](QWidget& dialog) {
      Page(dialog, "Цифровой порт");
      client.SetDigOutput(0, 0b010);
      Click(Control(dialog, "enable"));
      EXPECT_EQ(client.GetDigOutput(0), 0b010);
      client.SetDigOutput(0, 0);
    });
    EXPECT_EQ(client.GetDigOutput(0), 0) << "a heater whose program has ended, after " << button;
  }
  hub.WaitForAutosave();
  const formats::DeviceSettings saved = formats::ReadDevicesConfig(DevicesPath()).at(0).settings;
  EXPECT_EQ(saved.DigitalOutput, 0) << "it would come on at each start";
  EXPECT_EQ(saved.DigitalOutEnable, client.GetDigOutEnable(0));

  hub.Edit(kModuleRow, "ok", [&](QWidget& dialog) {
    Page(dialog, "Цифровой порт");
    client.SetDigOutEnable(0, 0b010);
    Click(Control(dialog, "output 1"));
    EXPECT_EQ(client.GetDigOutEnable(0), 0b010);
  });
}

TEST(DigitalPort, CancelPutsALineBackAsItWasJustBeforeItsClick) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  const auto edit = [&](const char* button, const std::function<void(QWidget&)>& act) {
    hub.Edit(kModuleRow, button, [&](QWidget& dialog) { act(Page(dialog, "Цифровой порт")); });
  };
  const auto end_program = [&] {
    client.SetDigOutput(0, 0);
    client.SetDigOutEnable(0, 0);
  };
  const auto switch_on = [](QWidget& page) { Click(Control(page, "output 1")); };
  edit("ok", switch_on);
  end_program();
  edit("cancel", switch_on);
  EXPECT_EQ(client.GetDigOutput(0), 0) << "it was switched on before, too, and is not saved yet";

  for (const bool ends_first : {true, false}) {
    client.SetDigOutput(0, 1);
    client.SetDigOutEnable(0, 1);
    edit("cancel", [&](QWidget& page) {
      if (ends_first) end_program();
      test::RunEventsFor(std::chrono::milliseconds(600));  // Until the page shows that.
      for (const char* box : {"output 1", "enable 1"}) {
        for (int clicks = ends_first ? 1 : 2; clicks > 0; --clicks) Click(Control(page, box));
      }
      EXPECT_EQ(std::pair(client.GetDigOutput(0), client.GetDigOutEnable(0)), std::pair(1, 1));
      if (!ends_first) end_program();
    });
    EXPECT_EQ(std::pair(client.GetDigOutput(0), client.GetDigOutEnable(0)), std::pair(0, 0)) << ends_first;
  }
}

TEST(DigitalPort, CancelSwitchesALineOnAgainOnlyForAProgramThatStillHasItOn) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  for (const bool ends : {false, true}) {
    for (int clicks = 1; clicks <= 3; ++clicks) {
      for (int later_clicks = 0; later_clicks <= 2; ++later_clicks) {
        SCOPED_TRACE(testing::Message() << ends << ' ' << clicks << ' ' << later_clicks);
        std::optional<test::Process> program("client_peer");
        program->WriteLine("connect");
        program->WriteLine("heat 0");
        ASSERT_TRUE(test::WaitFor([&] { return client.GetDigOutput(0) == 1; }));
        hub.Edit(kModuleRow, "cancel", [&](QWidget& dialog) {
          QWidget& box = Control(Page(dialog, "Цифровой порт"), "output 1");
          for (int click = 0; click < clicks; ++click) Click(box);
          if (ends) program.reset();
          test::RunEventsFor(std::chrono::milliseconds(600));  // Until the page shows that.
          for (int click = 0; click < later_clicks; ++click) Click(box);
        });
        EXPECT_EQ(client.GetDigOutput(0), ends ? 0 : 1);
        client.SetDigOutput(0, 0);
      }
    }
  }
}

TEST(DigitalPort, ALineThatAProgramDrivesIsNotSavedAsOn) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  test::Process program("client_peer");
  program.WriteLine("connect");
  program.WriteLine("heat 0");
  ASSERT_TRUE(test::WaitFor([&] { return client.GetDigOutput(0) == 1; }));
  hub.Edit(kModuleRow, "ok", [&](QWidget& dialog) {
    Page(dialog, "Цифровой порт");
    for (const char* box : {"output 1", "output 1", "output 2", "output 3"}) Click(Control(dialog, box));
    client.ClrBitDigOutput(0, 1);  // Another program's heater is not to be on now.
  });
  hub.WaitForAutosave();
  EXPECT_EQ(formats::ReadDevicesConfig(DevicesPath()).at(0).settings.DigitalOutput, 0b100)
      << "it would come on at each start";
  EXPECT_EQ(client.GetDigOutput(0), 0b101);
}

TEST(DigitalPort, ALineThatWasSetIsSavedOnceAlsoWhenItsModuleHasBeenAway) {
  const std::vector<test::RigModule> module{{.inputs = {Dc(0)}}};
  const std::vector<test::RigModule> other{{.serial = 15, .inputs = {Dc(0)}}};
  const test::Rig rig(module);
  const auto store = [](std::uint32_t outputs) {
    formats::DeviceConfig device = test::DeviceAsItIs(1);
    device.settings.DigitalOutput = outputs;
    test::SaveDevicesConfig(device);
  };
  const auto stored = [] { return formats::ReadDevicesConfig(DevicesPath()).at(0).settings.DigitalOutput; };
  store(0b001);
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  const auto click_line_3 = [&] {
    hub.Edit(kModuleRow, "ok", [](QWidget& dialog) {
      Page(dialog, "Цифровой порт");
      Click(Control(dialog, "output 3"));
    });
  };
  const auto unplug = [&] {
    rig.Rewrite(other);
    ASSERT_TRUE(hub.WaitForRows({"SIMULATED ADC № 15", " Sig_1_1"}));
  };
  const auto plug_in = [&] {
    rig.Rewrite(module);
    ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_1_1"}));
  };
  click_line_3();
  unplug();
  store(0b010);
  hub.Give("save");
  EXPECT_EQ(stored(), 0b110u) << "another program has stored the other lines meanwhile";
  plug_in();
  click_line_3();
  unplug();
  plug_in();
  hub.Give("save");
  EXPECT_EQ(stored(), 0b010u) << "it was back before the save";
  click_line_3();
  hub.Give("save");
  store(0b001);
  hub.Give("save");
  EXPECT_EQ(stored(), 0b001u) << "another program has stored it since";
}

TEST(SettingsDialog, ClosesByEitherButton) {
  for (const auto& [button, result] : {std::pair("ok", QDialog::Accepted), std::pair("cancel", QDialog::Rejected)}) {
    CSettingsDlg dialog;
    dialog.show();
    Click(Control(dialog, button));
    EXPECT_FALSE(dialog.isVisible());
    EXPECT_EQ(dialog.result(), result);
  }
}

TEST(Wizard, ShowsAModuleThatHasASerialNumberAndOffersOnlyCancel) {
  object node(Kind::kModule, "KALDA № 7", nullptr);
  node.module->Attach(nullptr, {.serial = 0});
  EXPECT_THAT(CWizardSheet(node).pageIds(), testing::IsEmpty());

  node.module->Attach(nullptr, {.type = 14, .serial = 7});
  CWizardSheet wizard(node);
  wizard.show();
  EXPECT_EQ(wizard.focusWidget(), &Control(wizard, "configure"));
  for (const char* link : {"configure", "reuse"}) Click(Control(wizard, link));
  EXPECT_EQ(wizard.currentPage()->title(), "Как использовать KALDA № 7?");
  EXPECT_EQ(Shown(wizard, "kind") + Shown(wizard, "serial"), "Анализатор7");
  EXPECT_FALSE(wizard.button(QWizard::NextButton)->isVisible() || wizard.button(QWizard::BackButton)->isVisible());
  wizard.next();
  EXPECT_TRUE(wizard.button(QWizard::BackButton)->isVisible());
  Click(*wizard.button(QWizard::CancelButton));
  EXPECT_FALSE(wizard.isVisible());
}

}  // namespace
}  // namespace qelora::devhub
