// Inputs and their calibration, on the real server.

#include <QDateTime>
#include <QDir>
#include <QMetaProperty>
#include <csignal>
#include <thread>

#include "formats/sensors_config.h"
#include "hub.h"
#include "platform/files.h"
#include "platform/registry.h"
#include "platform/window.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/typed_numbers.h"

namespace qelora::devhub {
namespace {

using test::Dc;
using test::Sine;

QString InDevicesFile(const QString& xpath) {
  test::Process xmllint("/usr/bin/xmllint", {"--xpath", "string(" + xpath + ')', DevicesPath()});
  EXPECT_EQ(xmllint.WaitForExit(), 0);
  return xmllint.ReadAll().trimmed();
}

/// Ten whole periods of a sine of 100 Hz.
double RmsOf(test::Client& client, int channel) {
  return test::Rms(client.ReadNext(channel, 2500));
}

class Calibration : public testing::TestWithParam<std::pair<int, const char*>> {};

TEST_P(Calibration, ReachesTheFileAndEveryClientAndSparesAllElse) {
  const auto [serial, name] = GetParam();
  const test::Rig rig({.serial = serial, .inputs = {Sine(100, 1), Dc(0)}, .channels = {{"Вход"}, {"Стол", "g", 0.25}}});
  formats::DeviceConfig device = test::DeviceAsItIs(2, serial);
  device.channels = {{.name = "Вход", .units = "мВ", .Preamplifier = 1, .AFCH = "/curves/7.dtu"}};
  test::SaveDevicesConfig(device);
  test::WriteFile(DevicesPath(),
                  test::ReadFile(DevicesPath()).replace("</Config>", "<Foreign>kept</Foreign></Config>"));
  test::Client client;
  Hub hub;
  hub.Edit("Вход", "ok", [name = name](QWidget& dialog) {
    Retype(Control(dialog, "name"), name);
    Retype(Control(dialog, "sense"), "0");
    Click(Control(dialog, "ok"));
    EXPECT_EQ(TakeMessage(dialog), "Недопустимое значение: 0");
    Retype(Control(dialog, "sense"), "0,1");
    Pick(dialog, "unit", "g");
    EXPECT_EQ(Shown(dialog, "range"), "Диапазон: 100 g");
  });
  hub.WaitForAutosave();
  EXPECT_EQ(InDevicesFile("//Channel[@id=0]/Sense"), "0.100000001");
  EXPECT_EQ(InDevicesFile("//Channel[@id=0]/Reference"), "2.99999992e-05");
  EXPECT_EQ(InDevicesFile("concat(//Foreign, ' ', //Channel[@id=0]/AFCH, ' ', count(//Device))"),
            "kept /curves/7.dtu 1");
  EXPECT_EQ(InDevicesFile("//Channel[@id=0]/Preamplifier"), "1") << "else its gain would go into the readings";
  EXPECT_EQ(InDevicesFile("concat(//Channel[@id=1]/@name, //Channel[@id=1]/@units, //Channel[@id=1]/Sense)"),
            "Столg0.25");
  ASSERT_TRUE(test::WaitFor([&] { return client.Conversion(0) == "g"; }));
  EXPECT_NEAR(RmsOf(client, client.WaitForChannel(name)), 7.071, 0.005);

  // From nodes that are made anew, of what the server now tells.
  hub.Give("refresh");
  EXPECT_EQ(hub.Rows() + hub.Rows("list"), QStringList());
  ASSERT_TRUE(hub.WaitForRows({QString("SIMULATED ADC № %1").arg(serial), QString(' ') + name, " Стол"}));
  EXPECT_EQ(hub.Details(name), "0.1|g|100|Нет|1|3e-05|0");
  hub.Edit(name, "ok", [](QWidget& dialog) { Retype(Control(dialog, "shift"), "5"); });
  test::WriteFile(DevicesPath(), test::ReadFile(DevicesPath()).replace("0.100000001", "0.25"));
  platform::SendMessage(platform::FindWindow("Диспетчер устройств QEL"), {0x402});
  EXPECT_EQ(InDevicesFile("concat(//Channel[@id=0]/Sense, ' ', //Channel[@id=0]/Shift)"), "0.25 5");
}

INSTANTIATE_TEST_SUITE_P(, Calibration, testing::Values(std::pair(4242, "Вход"), std::pair(70'000, "X;Y|2")),
                         [](const auto& info) { return "Serial" + std::to_string(info.param.first); });

TEST(ChannelPage, TakesASensorOfTheDatabaseAndAnotherChannelAndCancelUndoesBoth) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  Hub hub;
  const QString database = pathctl::ConfigPath(formats::kSensorsConfigName);
  EXPECT_TRUE(test::ReadFile(database).contains("<Sensors />"));
  ASSERT_TRUE(test::InModalDialog([&] { hub.Give("sensors"); },
                                  [](QWidget& dialog) {
                                    auto& list = Control<QTreeWidget>(dialog, "sensors");
                                    EXPECT_FALSE(Control(dialog, "remove").isEnabled());
                                    for (int row = 0; row < 2; ++row) Click(Control(dialog, "add"));
                                    list.setCurrentItem(list.topLevelItem(0));
                                    Click(Control(dialog, "remove"));
                                    // The last editor is still open at OK.
                                    const std::pair<int, QString> cells[] = {{0, "Пьезо"}, {1, "0,05"}, {1, "1,5x"},
                                                                             {2, "Па"},    {3, "ICP"},  {5, "2e-5"},
                                                                             {6, "-3"}};
                                    for (const auto& [column, text] : cells) {
                                      list.setCurrentItem(nullptr);
                                      list.setCurrentItem(list.topLevelItem(0), column);
                                      QTest::keyClick(&list, Qt::Key_F2);
                                      QWidget& editor = *list.indexWidget(list.currentIndex());
                                      editor.metaObject()->userProperty().write(&editor, text);
                                    }
                                    static_cast<QDialog&>(dialog).accept();
                                  }));
  EXPECT_THAT(formats::ReadSensors(database).sensors,
              testing::ElementsAre(formats::SensorRecord{"Пьезо", "Па", 0.05f, 0, 2, 2e-5f, -3}));

  const auto page_of = [](const QWidget& dialog) {
    QStringList texts;
    for (const char* name : {"name", "unit", "sense", "reference", "shift", "amplify"}) texts << Shown(dialog, name);
    return texts.join('|');
  };
  hub.Edit("Sig_1_1", "cancel", [&](QWidget& dialog) {
    EXPECT_FALSE(Control(dialog, "paste").isEnabled());
    Pick(dialog, "name", "Пьезо");
    EXPECT_EQ(page_of(dialog), "Пьезо|Па|0.05|2e-05|-3|1");
    Click(Control(dialog, "copy"));
  });
  hub.Edit("Sig_1_2", nullptr, [&](QWidget& dialog) {
    Click(Control(dialog, "paste"));
    EXPECT_EQ(page_of(dialog), "Пьезо|Па|0.05|2e-05|-3|1");
    EXPECT_EQ(+BlockOf(15).icp_second_mode_mask, 0b10u);
    hub.Give("save");  // It must wait for the outcome.

    for (const auto& [box, typed] : {std::pair("sense", "0"), {"reference", "-1"}, {"shift", "1,5x"}}) {
      const QString before = Shown(dialog, box);
      Retype(Control(dialog, box), typed);
      Click(Control(dialog, "ok"));
      EXPECT_EQ(TakeMessage(dialog), QString("Недопустимое значение: ") + typed);
      Retype(Control(dialog, box), before);
    }
    QTest::keyClick(&Control(dialog, "shift"), Qt::Key_Escape);
  });
  for (const char* row : {"Sig_1_1", "Sig_1_2"}) EXPECT_EQ(hub.Details(row), "0.001|mV|10000|Нет|1|0.001|0");
  EXPECT_EQ(InDevicesFile("concat(//HCPChannel, //Channel[@id=1]/@name)"), "0Sig_1_2");
}

TEST(ChannelPage, AsksForTheSensitivityOfASensorThatHasNoneInTheDatabase) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  const formats::SensorRecord sensors[] = {{"Новый", "Па"}};
  ASSERT_TRUE(formats::WriteSensors(pathctl::ConfigPath(formats::kSensorsConfigName), sensors));
  Hub hub;
  const auto expect_question = [](QWidget& dialog) {
    EXPECT_EQ(Shown(dialog, "name") + Shown(dialog, "sense"), "Новый");
    Click(Control(dialog, "ok"));
    EXPECT_EQ(TakeMessage(dialog), "Введите значение.");
  };
  hub.Edit("Sig_1_1", "cancel", [&](QWidget& dialog) {
    Pick(dialog, "name", "Новый");
    Pick(dialog, "unit", "g");
    expect_question(dialog);
    Click(Control(dialog, "copy"));
  });
  hub.Edit("Sig_1_2", "cancel", [&](QWidget& dialog) {
    Click(Control(dialog, "paste"));
    expect_question(dialog);
  });
}

TEST(ChannelPage, GivesAnInputTheCorrectionFileOfItsSensorOrNone) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  const formats::SensorRecord sensors[] = {{"Микрофон", "Па", 0.05f, 1, 0, 2e-5f, 0, "микрофон.txt"},
                                           {"Датчик", "Па", 0.05f, 1, 0, 2e-5f, 0}};
  ASSERT_TRUE(formats::WriteSensors(pathctl::ConfigPath(formats::kSensorsConfigName), sensors));
  const test::Client client;
  Hub hub;
  const auto wait_for_files = [&](const char* first, const char* second) {
    return test::WaitFor([&] { return client.AFCH(0) == first && client.AFCH(1) == second; });
  };
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) {
    Pick(dialog, "name", "Микрофон");
    Click(Control(dialog, "copy"));
  });
  ASSERT_TRUE(wait_for_files("микрофон.txt", ""));
  hub.Edit("Sig_1_2", "ok", [](QWidget& dialog) { Click(Control(dialog, "paste")); });
  ASSERT_TRUE(wait_for_files("микрофон.txt", "микрофон.txt"));
  hub.Edit("Микрофон", "cancel", [](QWidget& dialog) { Pick(dialog, "name", "Датчик"); });
  hub.Edit("Микрофон", "ok", [](QWidget& dialog) { Retype(Control(dialog, "name"), "Первый"); });
  ASSERT_TRUE(test::WaitFor([&] { return client.Commentary(0) == "Первый"; }));
  ASSERT_TRUE(wait_for_files("микрофон.txt", "микрофон.txt"));
  hub.Edit("Первый", "ok", [](QWidget& dialog) {
    EXPECT_EQ(Shown(dialog, "correction"), "микрофон.txt");
    Retype(Control(dialog, "correction"), "");
  });
  ASSERT_TRUE(wait_for_files("", "микрофон.txt"));
  hub.Edit("Микрофон", "ok", [](QWidget& dialog) { Pick(dialog, "name", "Датчик"); });
  ASSERT_TRUE(wait_for_files("", ""));
}

TEST(ChannelPage, TakesAWholeNumberOrNothingOfIt) {
  const test::Rig rig({.inputs = {Dc(0)}});
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  test::ExpectTypedNumbers(-1e6, 1e6, [&](const QString& text) {
    hub.Edit("Sig_1_1", nullptr, [&](QWidget& dialog) {
      Retype(Control(dialog, "sense"), text);
      Click(Control(dialog, "ok"));
      if (!TakeMessage(dialog).isEmpty()) Click(Control(dialog, "cancel"));
    });
    return hub.Details("Sig_1_1").section('|', 0, 0).toDouble();
  });
}

TEST(Selection, FollowsTheUserRightAfterOkAndStaysOnARenamedInput) {
  const test::Rig rig({.inputs = QStringList(4, Dc(0))});
  Hub hub;
  hub.View().setCurrentItem(&hub.Row("Sig_1_1"));
  const auto press = [&](Qt::Key key) { QTest::keyClick(hub.focusWidget() ? hub.focusWidget() : &hub, key); };
  const auto edit = [&](const char* box, const char* text) {
    ASSERT_TRUE(test::InModalDialog([&] { hub.Give("properties"); },
                                    [&](QWidget& dialog) {
                                      Retype(Control(dialog, box), text);
                                      Click(Control(dialog, "ok"));
                                    }));
  };
  edit("sense", "0.1");
  press(Qt::Key_Down);
  edit("sense", "0.2");
  QTest::mouseClick(hub.View().viewport(), Qt::LeftButton, {},
                    hub.View().visualItemRect(hub.View().findItems("Sig_1_3", Qt::MatchRecursive).at(0)).center());
  edit("sense", "0.3");
  hub.WaitForAutosave();
  for (const auto& [input, sense] : {std::pair(1, "0.1"), {2, "0.2"}, {3, "0.3"}}) {
    EXPECT_EQ(hub.Details(QString("Sig_1_%1").arg(input)).section('|', 0, 0), sense);
  }

  edit("name", "Стол");
  const QTreeWidgetItem* const renamed = &hub.Row("Стол");
  ASSERT_TRUE(test::WaitFor([&] { return &hub.Row("Стол") != renamed; })) << "the server has learnt the name";
  press(Qt::Key_Down);
  edit("sense", "0.4");
  EXPECT_EQ(hub.Details("Sig_1_4").section('|', 0, 0), "0.4");
}

TEST(SwitchedOffInput, IsGreyAndComesBackWithItsCalibrationAndTheNewestEdit) {
  const test::Rig rig({.inputs = {Dc(0), Dc(1), Dc(0), Dc(0)}});
  formats::DeviceConfig device = test::DeviceAsItIs(4);
  device.settings.Channel = 0b0100;
  device.channels = {{.id = 1, .name = "Запас", .units = "g", .enabled = false, .Sense = 0.05}};
  test::SaveDevicesConfig(device);
  test::Client client;
  Hub hub;
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " (Sig_1_1)", " (Запас)", " Sig_1_3", " (Sig_1_4)"}));
  EXPECT_EQ(hub.Details("Запас") + ' ' + hub.Details("Sig_1_4"), "0.05|g|0|Нет|1|0.001|0 0.001|mV|0|Нет|1|0.001|0");
  EXPECT_EQ(hub.Menu("Sig_1_3"), QStringList({"(Отключить)", "", "Свойства"}));
  hub.Edit("Запас", "ok", [&](QWidget& dialog) {
    Click(Control(dialog, "on"));
    client.WaitForChannel("Запас");
    EXPECT_TRUE(test::WaitForText(Control(dialog, "range"), "Диапазон: 200 g"));
    Retype(Control(dialog, "reference"), "0.5");
  });
  // The server has listed it last, and so it gets a new node, perhaps before the save.
  ASSERT_TRUE(test::WaitFor([&] { return client.Reference(1) == 0.5f; }));
  EXPECT_TRUE(client.WaitForLevel("Запас", 100, 20, 0.01));
  EXPECT_EQ(InDevicesFile("concat(//Channel[@id=1]/@enabled, //Channel[@id=1]/Shift, //Channel[@id=3]/Shift)"),
            "true00");

  hub.Menu("Sig_1_3", "Отключить");
  ASSERT_TRUE(test::WaitFor([] { return InDevicesFile("//Device/Channel") == "2"; }));
  hub.Give("refresh");
  EXPECT_TRUE(hub.WaitForRows({kModuleRow, " (Sig_1_1)", " Запас", " (Sig_1_3)", " (Sig_1_4)"}));

  // One that stays off keeps what the user has set for later.
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) { Retype(Control(dialog, "sense"), "0.25"); });
  hub.WaitForAutosave();
  EXPECT_EQ(InDevicesFile("concat(//Channel[@id=0]/@enabled, //Channel[@id=0]/Sense)"), "false0.25");
}

TEST(ChannelPage, StepsTheGainLocksType12AndOffersDifferentialInputsOnType10) {
  const test::Rig rig({{.bits = 32, .inputs = {Sine(100, 0.5)}, .channels = {{"Анализатор", "В", 1}}},
                       {.type = 12, .serial = 12, .inputs = {Dc(0)}},
                       {.type = 10, .serial = 10, .inputs = {Dc(0), Dc(0)}, .channels = {{"Чётный"}, {"Нечётный"}}}});
  test::Client client;
  Hub hub;
  const int channel = client.WaitForChannel("Анализатор");
  const double before = RmsOf(client, channel);
  hub.Edit("Анализатор", "cancel", [&](QWidget& dialog) {
    EXPECT_EQ(dialog.focusWidget(), &Control(dialog, "level"));
    EXPECT_EQ(Shown(dialog, "range"), "Диапазон: 10 В");
    EXPECT_FALSE(Control(dialog, "differential").isVisible());
    Click(Control(dialog, "gain up"));
    EXPECT_TRUE(test::WaitForText(Control(dialog, "range"), "Диапазон: 1 В"));
    EXPECT_TRUE(
        test::WaitFor([&] { return std::abs(Control(dialog, "level").property("Level").toDouble() - 0.5) < 0.01; }));
  });
  client.WaitSeconds(channel, 0.2);
  EXPECT_NEAR(RmsOf(client, channel) / before, 1, 0.001);
  EXPECT_EQ(+BlockOf(15).gain[0], 10);

  hub.Edit("Sensor", "cancel", [](QWidget& dialog) {
    Click(Control(dialog, "copy"));
    for (const char* name : {"name", "sense", "on", "icp", "gain up", "paste"}) {
      EXPECT_FALSE(Control(dialog, name).isEnabled());
    }
  });
  hub.Edit("Нечётный", "ok", [](QWidget& dialog) {
    EXPECT_FALSE(Control(dialog, "icp").isVisible() || Control(dialog, "gain up").isEnabled());
    Click(Control(dialog, "differential"));
    EXPECT_FALSE(Control(dialog, "on").isEnabled());
  });
  EXPECT_EQ(+BlockOf(10).differential_mask, 0b10u);
}

TEST(Saving, WaitsForTheUserWithoutAutosaveIsMadeAtExitWithItAndTellsOfAFailure) {
  const test::Rig rig({.inputs = {Dc(0)}});
  const test::Client client;
  const auto set_shift = [](Hub& hub, const char* shift) {
    hub.Edit("Sig_1_1", nullptr, [&](QWidget& dialog) { test::Type(Control(dialog, "shift"), shift); });
  };
  {
    Hub hub;
    EXPECT_EQ(hub.size(), QSize(600, 400));
    EXPECT_FALSE(Control(hub, "save").isVisible());
    set_shift(hub, "1");
    hub.Give("switch view");
    hub.resize(700, 300);
    EXPECT_FALSE(QFile::exists(DevicesPath()));
    EXPECT_EQ(hub.Shutdown(), "");
    EXPECT_EQ(InDevicesFile("//Shift"), "1");
  }
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  EXPECT_EQ(hub.size(), QSize(700, 300));
  EXPECT_TRUE(hub.View("list").isVisible() && !hub.View().isVisible());
  set_shift(hub, "2");
  EXPECT_FALSE(hub.IsSaveDue());
  EXPECT_EQ(InDevicesFile("//Shift"), "1");
  Click(Control(hub, "save"));
  EXPECT_EQ(InDevicesFile("//Shift"), "2");

  ASSERT_TRUE(QFile::remove(DevicesPath()) && QDir().mkdir(DevicesPath()));
  hub.Give("autosave");
  set_shift(hub, "3");
  hub.WaitForAutosave();
  EXPECT_EQ(TakeMessage(hub), "Не удалось сохранить файл " + DevicesPath());
  ASSERT_TRUE(QDir().rmdir(DevicesPath()));
  EXPECT_EQ(hub.Shutdown(), "");
  EXPECT_EQ(InDevicesFile("//Shift"), "3");
}

TEST(Saving, IsNotPutOffByAProgramWhoseChannelComesAndGoes) {
  const test::Rig rig({.inputs = {Dc(0)}});
  const test::Client client;
  Hub hub;
  hub.Edit("Sig_1_1", nullptr, [](QWidget& dialog) { test::Type(Control(dialog, "shift"), "1"); });
  int comings = 0;
  for (; comings < 15 && !QFile::exists(DevicesPath()); ++comings) {
    const test::Publisher other("Other", 1000);
    test::RunEventsFor(std::chrono::milliseconds(400));
  }
  EXPECT_LT(comings, 15);
}

TEST(Saving, IsMadeOnceAlsoWhereNoModuleTakesTheEdit) {
  const test::Rig rig({.inputs = {Dc(0)}});
  rig.UnplugAll();
  const test::Client client;
  Hub hub;
  hub.Edit("Demo 1", "ok", [](QWidget& dialog) { Retype(Control(dialog, "shift"), "1"); });
  hub.WaitForAutosave();
  const QDateTime saved = QFileInfo(DevicesPath()).lastModified();
  test::RunEventsFor(std::chrono::milliseconds(2500));
  EXPECT_EQ(QFileInfo(DevicesPath()).lastModified(), saved);
}

TEST(Saving, AConfirmedEditOutlastsARefreshAndAReplug) {
  const test::RigModule module{.inputs = {Dc(0)}};
  const test::Rig rig({module});
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) {
    Retype(Control(dialog, "sense"), "2e-5");
    Click(Control(dialog, "icp"));
  });
  hub.Give("refresh");
  hub.Row("Sig_1_1");
  EXPECT_EQ(hub.Details("Sig_1_1").section('|', 0, 0), "2e-05");
  rig.Rewrite({{.serial = 15, .inputs = {Dc(0)}}});
  ASSERT_TRUE(hub.WaitForRows({"SIMULATED ADC № 15", " Sig_1_1"}));
  EXPECT_EQ(hub.Details("Sig_1_1").section('|', 0, 0), "0.001");
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("//Device[@serial=4242]//Sense"), "1.99999995e-05") << "the file had nothing of the module";
  constexpr char kSupply[] = "//Device[@serial=4242]//Preamplifier";
  EXPECT_EQ(InDevicesFile(kSupply), "2") << "the sensor has lost its supply";
  rig.Rewrite({module});
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_1_1"}));
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("//Device[@serial=4242]//Sense"), "1.99999995e-05");
  EXPECT_EQ(InDevicesFile(kSupply), "2");

  const auto switch_supply_and_unplug = [&] {
    hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) { Click(Control(dialog, "icp")); });
    rig.Rewrite({{.serial = 15, .inputs = {Dc(0)}}});
    ASSERT_TRUE(hub.WaitForRows({"SIMULATED ADC № 15", " Sig_1_1"}));
  };
  switch_supply_and_unplug();
  rig.Rewrite({module});
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_1_1"}));
  EXPECT_TRUE(test::WaitFor([] { return BlockOf(15).icp_mask == 0; })) << "it came back before the save";
  switch_supply_and_unplug();
  hub.Give("save");
  EXPECT_EQ(InDevicesFile(kSupply), "2") << "nothing else was changed, and it is away";
  rig.Rewrite({module});
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_1_1"}));
  EXPECT_EQ(+BlockOf(15).icp_mask, 1u);
}

TEST(Saving, WhatIsSwitchedOutlastsEveryLookForModulesAndIsGivenBackOnlyThen) {
  const test::RigModule module{.inputs = {Dc(0), Dc(0)}};
  const test::RigModule other{.serial = 15, .inputs = {Dc(0)}};
  const test::Rig rig({module});
  test::SaveDevicesConfig(test::DeviceAsItIs(2));
  test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  hub.Menu("Sig_1_2", "Отключить");
  hub.Edit("Sig_1_1", "cancel", [](QWidget& dialog) { Click(Control(dialog, "gain up")); });
  hub.Edit(kModuleRow, "ok", [](QWidget& dialog) {
    Page(dialog, "Частота дискретизации");
    Pick(dialog, "adc rate", "50000");
  });
  const auto is_as_set = [] {
    const qxadc::DeviceInfoBlock block = BlockOf(15);
    return block.adc_channel_mask == 0b01 && block.gain_code[0] == 1 && block.adc_rate_hz == 50'000;
  };
  ASSERT_TRUE(is_as_set());
  const QStringList rows{kModuleRow, " Sig_1_1", " (Sig_1_2)"};
  const QStringList other_rows{"SIMULATED ADC № 15", " Sig_1_1"};

  rig.Rewrite({module, other});
  hub.Row("Sig_2_1");
  EXPECT_TRUE(test::WaitFor(is_as_set)) << "another module came";
  rig.Rewrite({other});
  ASSERT_TRUE(hub.WaitForRows(other_rows));
  rig.Rewrite({module});
  ASSERT_TRUE(hub.WaitForRows(rows));
  EXPECT_TRUE(test::WaitFor(is_as_set)) << "it was unplugged itself";

  client.OnOffChannel(0, 1, 1);
  hub.Give("refresh");
  ASSERT_TRUE(hub.WaitForRows({kModuleRow, " Sig_1_1", " Sig_1_2"}));
  EXPECT_EQ(+BlockOf(15).adc_channel_mask, 0b11u) << "another program has switched it on";

  hub.Menu("Sig_1_2", "Отключить");
  rig.Rewrite({other});
  ASSERT_TRUE(hub.WaitForRows(other_rows));
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("//Device[@serial=4242]/Channel"), "1") << "it was away at the save";
}

TEST(Saving, ABreakThatNobodyNoticesCostsNeitherThePagesSwitchesNorTheStoredSettings) {
  const test::RigModule module{.inputs = {Dc(0), Dc(0)}};
  const test::Rig rig({module});
  formats::DeviceConfig device = test::DeviceAsItIs(2);
  device.settings.KodAmplify = {1, 0};
  test::SaveDevicesConfig(device);
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  const auto replug = [&] {
    const auto is_there = [] {
      int serial = 0;
      return qxadc::QxGetSerialNumberDSP(15, 0, &serial) == qxadc::kOk;
    };
    rig.UnplugAll();
    ASSERT_TRUE(test::WaitFor([&] { return !is_there(); }));
    rig.Rewrite(module);
    ASSERT_TRUE(test::WaitFor(is_there));
  };
  const auto is_as_set = [] {
    qxadc::DeviceInfoBlock block{};
    qxadc::QxGetData(15, 0, &block);
    return std::tuple(+block.adc_channel_mask, +block.icp_mask, +block.gain_code[0]) == std::tuple(0b01u, 0b10u, 1);
  };
  hub.Edit("Sig_1_2", "ok", [&](QWidget& dialog) {
    for (const char* box : {"icp", "on"}) Click(Control(dialog, box));
    replug();
    EXPECT_TRUE(test::WaitFor(is_as_set));
  });
  replug();
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("concat(//Device/Channel, ' ', //HCPChannel, ' ', //KodAmplify)").left(5), "1 2 1");
  EXPECT_TRUE(test::WaitFor(is_as_set));

  hub.Edit("Sig_1_1", nullptr, [&](QWidget& dialog) {
    Click(Control(dialog, "icp"));
    rig.UnplugAll();
    ASSERT_TRUE(test::WaitFor([&] { return !Control(dialog, "icp").isEnabled(); }));
    Click(Control(dialog, "cancel"));
  });
  rig.Rewrite(module);
  EXPECT_TRUE(test::WaitFor(is_as_set));
  test::RunEventsFor(std::chrono::milliseconds(300));
  EXPECT_TRUE(is_as_set()) << "a cancelled supply has come on";
}

TEST(Saving, WhatIsSwitchedOutlastsAnotherProgramsChangeOfTheFile) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  formats::DeviceConfig device = test::DeviceAsItIs(2);
  test::SaveDevicesConfig(device);
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  hub.Edit("Sig_1_2", "ok", [](QWidget& dialog) { Click(Control(dialog, "icp")); });
  device.settings.KodAmplify = {1, 0};
  test::SaveDevicesConfig(device);
  EXPECT_TRUE(test::WaitFor([] { return BlockOf(15).gain_code[0] == 1 && BlockOf(15).icp_mask == 0b10; }));
}

TEST(Saving, ASwitchThatMissesItsModuleReachesItWhenItIsBack) {
  const test::RigModule module{.inputs = {Dc(0), Dc(0)}};
  const test::Rig rig({module});
  const test::Client client;
  Hub hub;
  hub.Edit("Sig_1_2", "ok", [&](QWidget& dialog) {
    rig.UnplugAll();
    // The page learns of it only later.
    for (int serial = 0; qxadc::QxGetSerialNumberDSP(15, 0, &serial) == qxadc::kOk;)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ASSERT_TRUE(Control(dialog, "icp").isEnabled());
    Click(Control(dialog, "icp"));
  });
  rig.Rewrite({module});
  EXPECT_TRUE(test::WaitFor([] {
    qxadc::DeviceInfoBlock block{};
    qxadc::QxGetData(15, 0, &block);
    return block.icp_mask == 0b10;
  }));
}

TEST(Saving, ASwitchOutlastsALostLinkThatIsBackAtOnce) {
  const auto module = [](const char* link) {
    return test::RigModule{.inputs = {Dc(0)}, .more_keys = QString(R"("network": "%1")").arg(link)};
  };
  const test::Rig rig(module("ready"));
  test::SaveDevicesConfig(test::DeviceAsItIs(1));
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) { Click(Control(dialog, "icp")); });
  const int looks = client.PointAllInfo().Module[0].look;
  rig.Rewrite(module("lost"));
  test::RunEventsFor(std::chrono::milliseconds(200));
  rig.Rewrite(module("ready"));
  ASSERT_TRUE(test::WaitFor([&] { return client.PointAllInfo().Module[0].look != looks; }));
  EXPECT_TRUE(test::WaitFor([] { return BlockOf(15).icp_mask == 1; }));
}

TEST(Saving, SparesWhatAnotherProgramHasStoredWhileAPageWasOpen) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  formats::DeviceConfig device = test::DeviceAsItIs(2);
  device.channels = {{.id = 0, .name = "X", .units = "g"}, {.id = 1, .name = "Y", .units = "g"}};
  test::SaveDevicesConfig(device);
  const test::Client client;
  platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
  Hub hub;
  for (const auto& [button, sense, shifts] :
       {std::tuple("cancel", 0.25, "0.25 0, 0.25 0"), std::tuple("ok", 0.5, "0.5 1, 0.5 0")}) {
    hub.Edit("X", button, [&, sense = sense](QWidget& dialog) {
      Retype(Control(dialog, "shift"), "1");
      for (formats::ChannelConfig& channel : device.channels) channel.Sense = sense;
      test::SaveDevicesConfig(device);
      test::RunEventsFor(std::chrono::milliseconds(300));
    });
    hub.Give("save");
    const QString of_input = "//Channel[@id=%1]/Sense, ' ', //Channel[@id=%1]/Shift";
    EXPECT_EQ(InDevicesFile("concat(" + of_input.arg(0) + ", ', ', " + of_input.arg(1) + ')'), shifts) << button;
  }
}

TEST(Saving, TakesTheListsThatTheFileLacksFromTheModule) {
  const test::Rig rig({.inputs = {Dc(0), Dc(0)}});
  test::SaveDevicesConfig(test::DeviceAsItIs(2));
  const test::Client client;
  Hub hub;
  hub.Row("Sig_1_2");
  qxadc::AdcEditInfo(15, 0, [](qxadc::DeviceInfoBlock& block) { block.gain_code[1] = 2; });
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("//KodAmplify"), "0,2,0,0,0,0,0,0,0,0,0,0,0,0,0,0");
}

TEST(Saving, LeavesAModuleTheRateThatAProgramHasSetForItself) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::SaveDevicesConfig(test::DeviceAsItIs(1));
  test::Client client;
  Hub hub;
  hub.Row("Sig_1_1");
  test::RunEventsFor(std::chrono::milliseconds(300));
  client.SetFrequency(0, 50'000);
  const int look = client.PointAllInfo().Module[0].look;
  hub.Edit("Sig_1_1", "ok", [](QWidget& dialog) { Retype(Control(dialog, "shift"), "1"); });
  ASSERT_TRUE(test::WaitFor([&] { return client.PointAllInfo().Module[0].look >= look + 2; }));
  EXPECT_EQ(+BlockOf(15).adc_rate_hz, 50'000);
}

TEST(Saving, SparesARateThatIsStoredJustAfterTheServersLook) {
  const test::Rig rig({.inputs = {Dc(0)}});
  formats::DeviceConfig device = test::DeviceAsItIs(1);
  test::SaveDevicesConfig(device);
  const test::Client client;
  Hub hub;
  hub.Row("Sig_1_1");
  const auto server = static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0));
  kill(server, SIGSTOP);
  client.PointAllInfo().Module[0].look += 2;
  device.settings.Rate = 100;
  test::SaveDevicesConfig(device);
  test::RunEventsFor(std::chrono::milliseconds(300));
  hub.Give("save");
  EXPECT_EQ(InDevicesFile("//Rate"), "100");
  kill(server, SIGCONT);
}

TEST(Saving, LeavesAModuleItsRateAlsoRightAfterTheServersLook) {
  const test::Rig rig({.inputs = {Dc(0)}});
  test::Client client;
  Hub hub;
  hub.Row("Sig_1_1");
  test::RunEventsFor(std::chrono::milliseconds(1500));
  for (const char* shift : {"1", "2"}) {
    hub.Edit("Sig_1_1", "ok", [&](QWidget& dialog) { Retype(Control(dialog, "shift"), shift); });
    hub.Give("save");
    test::RunEventsFor(std::chrono::milliseconds(400));
    if (*shift == '1') client.SetFrequency(0, 50'000);
  }
  EXPECT_EQ(+BlockOf(15).adc_rate_hz, 50'000);
}

/// Two inputs whose sensor supplies the user switches, and another program stores. Nothing is saved by itself.
class SupplySwitch : public testing::Test {
 protected:
  SupplySwitch() {
    device_.channels = {{.id = 0, .name = "X", .units = "g"}, {.id = 1, .name = "Y", .units = "g"}};
    test::SaveDevicesConfig(device_);
    platform::RegistryKey(platform::Hive::kCurrentUser, "Software\\QEL\\Qelora\\devhub").Write("Autosave", "0");
    hub_.emplace();
    client_.WaitForChannel("Y");
  }

  /// Clicks on input 2's page.
  void Edit(
      const char* button, const QStringList& boxes, const std::function<void()>& then = [] {}) {
    hub_->Edit("Y", nullptr, [&](QWidget& dialog) {
      for (const QString& box : boxes) Click(Control(dialog, box));
      then();
      Click(Control(dialog, button));
    });
  }

  /// Until the server has given out the stored settings after that, and the device manager what is unsaved.
  void AwaitLook(const std::function<void()>& act) {
    const auto& info = client_.PointAllInfo();
    const int look = info.Module[0].look;
    act();
    ASSERT_TRUE(test::WaitFor([&] { return info.adc_module_count.Load() == 1 && info.Module[0].look != look; }));
    test::RunEventsFor(std::chrono::milliseconds(300));
  }

  void Store(std::uint32_t supplies) {
    device_.settings.HCPChannel = supplies;
    AwaitLook([this] { test::SaveDevicesConfig(device_); });
  }

  void Unplug() {
    rig_.UnplugAll();
    ASSERT_TRUE(test::WaitFor([this] { return client_.PointAllInfo().adc_module_count.Load() == 0; }));
  }

  void Replug(const std::function<void()>& meanwhile = [] {}) {
    AwaitLook([&] {
      Unplug();
      meanwhile();
      rig_.Rewrite(module_);
    });
  }

  static std::uint32_t Supplies() { return BlockOf(15).icp_mask; }

  const test::RigModule module_{.inputs = {Dc(0), Dc(0)}};
  const test::Rig rig_{module_};
  formats::DeviceConfig device_ = test::DeviceAsItIs(2);
  test::Client client_;
  std::optional<Hub> hub_;
};

TEST_F(SupplySwitch, IsAsItWasLastConfirmedOrStored) {
  Edit("ok", {"icp"});
  Replug([this] { hub_->Give("save"); });
  EXPECT_EQ(Supplies(), 0b10);
  Edit("ok", {"icp"});
  Replug();
  EXPECT_EQ(Supplies(), 0) << "it was stored as on while the module was away, and then switched off";
  hub_->Give("save");

  Edit("cancel", {"icp"});
  Edit("ok", {"icp", "icp"});
  Store(0b10);
  EXPECT_EQ(Supplies(), 0b10) << "what was undone is no edit";
  Edit("ok", {"icp"}, [this] { Store(0b11); });
  EXPECT_EQ(Supplies(), 0b01);
  Replug();
  EXPECT_EQ(Supplies(), 0b01);
}

TEST_F(SupplySwitch, IsOffWhereTheServerHasUndoneItJustBefore) {
  hub_->Edit("Y", "ok", [](QWidget& dialog) {
    Click(Control(dialog, "icp"));
    qxadc::QxSetHCPADC(15, 0, 1, 0);  // The server tells of it a moment later.
    Click(Control(dialog, "icp"));
  });
  Store(0b01);
  EXPECT_EQ(Supplies(), 0b01);
}

TEST_F(SupplySwitch, IsSavedAsSetWhileTheServerIsUndoingIt) {
  Edit("ok", {"icp"});
  std::int32_t& look = client_.PointAllInfo().Module[0].look;
  ++look;
  qxadc::QxSetHCPADC(15, 0, 1, 0);
  std::thread server([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ++look;
  });
  hub_->Give("save");
  server.join();
  EXPECT_EQ(InDevicesFile("//HCPChannel"), "2");
}

TEST_F(SupplySwitch, IsSavedAsSetAlsoWhereTheServerHasDiedWhileUndoingIt) {
  Edit("ok", {"icp"});
  const auto server = static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0));
  kill(server, SIGSTOP);
  std::int32_t& look = client_.PointAllInfo().Module[0].look;
  ++look;
  qxadc::QxSetHCPADC(15, 0, 1, 0);
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("//HCPChannel"), "2");
  ++look;
  kill(server, SIGCONT);
}

TEST_F(SupplySwitch, IsSparedByCancelWhereAnotherProgramHasStoredIt) {
  Edit("cancel", {}, [this] { Store(0b10); });
  EXPECT_EQ(Supplies(), 0b10);
  Store(0);
  Edit("cancel", {"icp"}, [this] { Store(0b10); });
  EXPECT_EQ(Supplies(), 0b10);
}

TEST_F(SupplySwitch, IsSavedBesideWhatAnotherProgramHasStoredWhileTheModuleIsAway) {
  Edit("ok", {"icp"});
  Replug([this] {
    device_.settings.HCPChannel = 0b01;
    test::SaveDevicesConfig(device_);
    hub_->Give("save");
    EXPECT_EQ(InDevicesFile("//HCPChannel"), "3");
  });
  EXPECT_EQ(Supplies(), 0b11);
}

TEST_F(SupplySwitch, IsSavedAsAnotherProgramHasStoredItJustBefore) {
  hub_->Row("Y");
  device_.settings.HCPChannel = 0b10;
  test::SaveDevicesConfig(device_);
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("//HCPChannel"), "2");
}

TEST_F(SupplySwitch, IsAsAnotherProgramHasStoredItSinceTheSave) {
  hub_->Edit("Y", "ok", [](QWidget& dialog) {
    Click(Control(dialog, "icp"));
    Retype(Control(dialog, "sense"), "0.1");
  });
  const QString settings = "concat(//HCPChannel, ' ', //Channel[@id=1]/Sense)";
  Replug([&] {
    hub_->Give("save");
    EXPECT_EQ(InDevicesFile(settings), "2 0.100000001");
    test::SaveDevicesConfig(device_);
  });
  EXPECT_EQ(Supplies(), 0);
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile(settings), "0 0.00100000005");

  Edit("ok", {"icp"});
  Replug([&] {
    for (const std::uint32_t supplies : {0b10, 0}) {
      device_.settings.HCPChannel = supplies;
      test::SaveDevicesConfig(device_);
      test::RunEventsFor(std::chrono::milliseconds(300));
    }
  });
  EXPECT_EQ(Supplies(), 0) << "the file had it on, and then off";
}

TEST_F(SupplySwitch, IsSavedAsAnotherProgramHasStoredItWhileTheModuleBlinks) {
  Store(0b10);
  hub_->Identify(kModuleRow);
  device_.settings.HCPChannel = 0;
  test::SaveDevicesConfig(device_);
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("//HCPChannel"), "0");
  AwaitLook([this] { hub_->Menu(kModuleRow, "Выделить"); });
  EXPECT_EQ(Supplies(), 0);
}

TEST_F(SupplySwitch, IsSavedAsConfirmedAlsoWhereTheFileHasNothingOfTheModule) {
  AwaitLook([] { QFile::remove(DevicesPath()); });
  qxadc::QxSetHCPADC(15, 0, 1, 1);
  hub_->Edit("Sig_1_2", "ok", [this](QWidget& dialog) {
    Click(Control(dialog, "icp"));
    Unplug();
  });
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("concat(//Device/Channel, ' ', //HCPChannel)"), "3 0");
}

TEST_F(SupplySwitch, IsOffForASensorWithoutSupplyThatWasChosenWhileTheModuleWasAway) {
  const formats::SensorRecord sensors[] = {{"Заряд", "g", 0.1f}};
  ASSERT_TRUE(formats::WriteSensors(pathctl::ConfigPath(formats::kSensorsConfigName), sensors));
  Store(0b10);
  AwaitLook([this] {
    hub_->Edit("Y", "ok", [this](QWidget& dialog) {
      Unplug();
      Pick(dialog, "name", "Заряд");
      EXPECT_FALSE(Control<QCheckBox>(dialog, "icp").isChecked());
    });
    rig_.Rewrite(module_);
  });
  EXPECT_EQ(Supplies(), 0);
}

TEST_F(SupplySwitch, StaysStoredWhileTheModuleLacksItsInput) {
  Store(0b10);
  AwaitLook([this] {
    Unplug();
    rig_.Rewrite({.inputs = {Dc(0)}});
  });
  hub_->Edit("X", "ok", [](QWidget& dialog) { Click(Control(dialog, "icp")); });
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("concat(//Device/Channel, ' ', //HCPChannel)"), "3 3");
}

TEST_F(SupplySwitch, StaysOffWhileTheFileIsDamaged) {
  Store(0b10);
  Edit("ok", {"icp"});
  AwaitLook([] { ASSERT_TRUE(platform::ReplaceFile(DevicesPath(), QByteArray(200, '<'))); });
  EXPECT_EQ(Supplies(), 0);
}

TEST_F(SupplySwitch, KeepsItsModeWhileItsInputIsOff) {
  Edit("ok", {"icp", "on"});
  hub_->Give("save");
  Replug();
  EXPECT_EQ(Supplies(), 0b10);
  EXPECT_EQ(+BlockOf(15).icp_second_mode_mask, 0u);
}

TEST_F(SupplySwitch, LeavesTheModeOfAnotherThatIsOff) {
  device_.channels[1].Preamplifier = 2;
  Store(0);
  hub_->Edit("X", "ok", [](QWidget& dialog) { Click(Control(dialog, "icp")); });
  hub_->Give("save");
  EXPECT_EQ(InDevicesFile("concat(//HCPChannel, ' ', //Channel[@id=1]/Preamplifier)"), "1 2");
}

TEST_F(SupplySwitch, IsUndoneByCancelWhileTheModuleIsAwayAndAGainStepIsNot) {
  AwaitLook([this] {
    Edit("cancel", {"icp", "gain up"}, [this] { Unplug(); });
    rig_.Rewrite(module_);
  });
  EXPECT_EQ(Supplies(), 0);
  EXPECT_EQ(+BlockOf(15).gain_code[1], 1);
}

}  // namespace
}  // namespace qelora::devhub
