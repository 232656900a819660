// Smart sensors, through the real mbbridge.

#include <QLineEdit>
#include <csignal>

#include "activex/grid/grid_ctrl.h"
#include "formats/sensors_config.h"
#include "hub.h"
#include "platform/bytes.h"
#include "platform/text.h"
#include "support/client/client.h"
#include "support/network.h"
#include "support/remote/remote_window.h"
#include "support/sensors/sensors.h"

namespace qelora::devhub {
namespace {

QString BoardWithSensors() {
  const auto sensor = [](int node, const char* name) {
    return test::SmartSensor(node, {test::SensorChannel(name, 10, "single", test::Dc(1))});
  };
  return test::SensorBoard("spi", "A1", {sensor(2, "Один"), sensor(3, "Другой")});
}

/// The sample settings and the calibration of a published channel's sensor, as it has them now.
QByteArray ReadFromSensor(const test::SensorMapClient& map, int channel) {
  EXPECT_TRUE(map.Read(channel));
  return {map.Field("Примечание"), map.Field("Точка 4") + 8 - map.Field("Примечание")};
}

TEST(SmartSensor, ShowsEveryTypeAndOkChangesExactlyWhatWasEdited) {
  const test::SensorRig rig({BoardWithSensors()});
  test::Client client;
  const test::SensorMapClient map;
  client.WaitForChannel("Другой (3)");
  map.WaitForIdentity(0, 3);
  QByteArray expected = ReadFromSensor(map, 1);
  const QByteArray untouched = ReadFromSensor(map, 0);
  const auto expect_bytes = [&](const QString& caption, QByteArrayView bytes, int offset = 0) {
    expected.replace(map.Field(caption) + offset - map.Field("Примечание"), bytes.size(), bytes);
  };
  expect_bytes("Примечание", platform::ToAnsi(u"Цех 5").append('\0'));
  expect_bytes("Фильтр", platform::BytesOf(2));
  expect_bytes("IP-адрес", platform::BytesOf(0x0A000007));
  expect_bytes("Точка 2", platform::BytesOf(0.f), 4);
  {
    Hub hub;
    ASSERT_TRUE(hub.WaitForRows({"BOARD A1", " Один (2)", " Другой (3)", kModuleRow, " Sig_1_1"}));
    const auto edit = [](QWidget& dialog) {
      QWidget& page = Page(dialog, "Настройки");
      Retype(Control(page, "Примечание"), "Цех 5");
      Pick(page, "Фильтр", "Авто");
      Retype(Control(page, "IP-адрес"), "10.0.0.7");
      Retype(Control(Page(dialog, "Калибровка"), "Точка 2 Y"), "0");
    };
    hub.Edit("Один (2)", "cancel", [&](QWidget& dialog) {
      EXPECT_EQ(dialog.cursor(), Qt::WaitCursor);
      const QWidget& page = Page(dialog, "Настройки");
      EXPECT_EQ(dialog.cursor(), Qt::ArrowCursor);
      EXPECT_EQ(TabsOf(dialog).join(' '), "Общие Измерения Информация Часы Настройки Калибровка");
      const auto& list = *page.findChild<QTreeWidget*>();
      QStringList values;
      for (int row = 0; row < list.topLevelItemCount(); ++row)
        values << test::TextOf(*list.itemWidget(list.topLevelItem(row), 1));
      EXPECT_EQ(values.join('|'),
                "Пример|-2|-3|502|4000000000|1.5|10|8|X|Включён|14.11.2023 22:13|beef|-5000000000|1122334455667788|"
                "192.168.0.1|02-00-5E-10-20-30|Vinto-AH");
      const auto& chart = Control<grid::CGridCtrl>(dialog, "curve");
      EXPECT_EQ(Shown(dialog, "Точка 3 X") + ' ' + Shown(dialog, "Точка 3 Y"), "2 4.5");
      EXPECT_NEAR(chart.Mathly(), 0.5 - 0.75, 1e-9);
      edit(dialog);
      EXPECT_NEAR(chart.Mathly(), -0.8, 1e-9);
      EXPECT_NEAR(chart.Mathdy(), 9.6, 1e-9);

      // Its beginning fits, and must not be written in its place.
      Retype(Control(page, "Порт"), "99999");
      Click(Control(dialog, "ok"));
      EXPECT_EQ(TakeMessage(dialog), "Недопустимое значение: 99999");
    });
    // OK before its own configuration has come must not send those edits anywhere.
    const qint64 bridge = test::ProcessesInHome("mbbridge").value(0);
    ::kill(static_cast<pid_t>(bridge), SIGSTOP);
    hub.Edit("Один (2)", "ok", [](QWidget&) {});
    EXPECT_NE(map->State().load(), formats::MapState::kWriteRequested);
    ::kill(static_cast<pid_t>(bridge), SIGCONT);

    hub.Edit("BOARD A1", "cancel", [](QWidget& dialog) { EXPECT_EQ(Shown(dialog, "serial"), "A1"); });
    hub.Edit("Другой (3)", "ok", edit);
    hub.Edit("Другой (3)", "cancel",
             [](QWidget& dialog) { EXPECT_EQ(Shown(Page(dialog, "Настройки"), "Примечание"), "Цех 5"); });
  }
  EXPECT_EQ(ReadFromSensor(map, 1).toHex(), expected.toHex());
  EXPECT_EQ(ReadFromSensor(map, 0).toHex(), untouched.toHex());
}

TEST(SmartSensor, TellsOfAnEditThatTheSensorDoesNotHoldAfterwards) {
  const test::SensorRig rig({BoardWithSensors()});
  Hub hub;
  const test::SensorMapClient map;
  hub.Row("Один (2)");
  const auto bridge = static_cast<pid_t>(test::ProcessesInHome("mbbridge").value(0));
  formats::SensorMap::Area held{};
  const auto confirm = [&](const QString& note) {
    hub.Edit("Один (2)", "ok", [&](QWidget& dialog) {
      QWidget& page = Page(dialog, "Настройки");
      held = map->values;
      ::kill(bridge, SIGSTOP);  // The test answers in its place.
      Retype(Control(page, "Примечание"), note);
    });
    EXPECT_EQ(map->State(), formats::MapState::kWriteRequested);
  };
  QString told;
  const auto is_told = [&] { return !(told = TakeMessage(hub)).isEmpty(); };

  const auto refuse = [&] {
    map->values = held;
    map->done = 1;
    map->State() = formats::MapState::kIdle;
    EXPECT_TRUE(test::WaitFor(is_told));
    EXPECT_EQ(told, "Датчик не принял параметры: Примечание");
  };

  confirm("Цех 5");
  hub.Give("refresh");  // The tree is forgotten, but not the edit.
  refuse();
  hub.Row("Один (2)");
  EXPECT_EQ(map->done, 1) << "a look at the boards takes no answer away";
  ::kill(bridge, SIGCONT);

  for (const char* const opened : {"Другой (3)", "Один (2)"}) {
    confirm(opened);
    hub.Edit(opened, "cancel", [&](QWidget&) {
      map->State() = formats::MapState::kReadRequested;  // It has been written.
      test::RunEventsFor(std::chrono::milliseconds(200));
      EXPECT_EQ(map->channel, 0) << "the opened pages can wait";
      refuse();
    });
    ::kill(bridge, SIGCONT);
  }

  confirm("Цех 7");
  ::kill(bridge, SIGKILL);
  EXPECT_TRUE(test::WaitFor(is_told));
  EXPECT_EQ(told, "Датчик не подтвердил запись параметров.");
}

TEST(SmartSensor, ADialogClosesAtOnceWhenTheBridgeHasDiedDuringItsRead) {
  const test::SensorRig rig({BoardWithSensors()});
  Hub hub;
  const test::SensorMapClient map;
  hub.Row("Один (2)");
  const auto bridge = static_cast<pid_t>(test::ProcessesInHome("mbbridge").value(0));
  ::kill(bridge, SIGSTOP);
  hub.Edit("Один (2)", "cancel", [&](QWidget& dialog) {
    EXPECT_TRUE(test::WaitFor([&] { return map->State() == formats::MapState::kReadRequested && map->channel == 0; }));
    ::kill(bridge, SIGKILL);
    test::RunEventsFor(std::chrono::milliseconds(200));
    EXPECT_EQ(TabsOf(dialog), QStringList{"Общие"});
    EXPECT_EQ(Shown(dialog, "kind"), "Интеллектуальный датчик");
  });
  EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}

TEST(Pages, ScrollWithoutChangingASetting) {
  const test::SensorRig rig({BoardWithSensors()});
  test::Client client;
  const test::SensorMapClient map;
  client.WaitForChannel("Один (2)");
  map.WaitForIdentity(0, 2);
  const QString database = pathctl::ConfigPath(formats::kSensorsConfigName);
  const formats::SensorRecord sensors[] = {{"Пьезо", "g", 0.05f}, {"Микрофон", "Па", 0.01f}};
  ASSERT_TRUE(formats::WriteSensors(database, sensors));
  const auto state = [&] {
    return std::array{test::ReadFile(DevicesPath()), test::ReadFile(database), ReadFromSensor(map, 0)};
  };
  const auto confirm_pages = [](bool scrolls) {
    for (const auto& [row, page] : {std::pair("Sig_1_1", "Измерительный канал"),
                                    {kModuleRow, "Частота дискретизации"},
                                    {"Один (2)", "Настройки"}}) {
      test::RemoteWindow program("devhub");
      program.OpenContextMenu(row);
      program.Press("Свойства");
      program.Press(page);
      if (scrolls) program.ScrollOverBoxes();
      program.Press("ok");
      EXPECT_TRUE(program.WaitForText("tree", "BOARD A1"));
      program.process().Signal(SIGTERM);
      EXPECT_EQ(program.process().WaitForExit(), 0);
    }
  };
  confirm_pages(false);
  const auto before = state();
  ASSERT_NE(before[0], "");
  confirm_pages(true);
  EXPECT_EQ(state(), before);
}

TEST(SensorGateway, IsGreyUntilItIsSwitchedOn) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  test::GatewayPeer gateway(test::GatewayPeer::Role::kListens, 1, 1000);
  Hub hub;
  hub.Row("VINTOAW 1234");
  EXPECT_TRUE(hub.Rows().contains("(VINTOAW 1234)"));
  EXPECT_EQ(gateway.Ask("links"), "0");
  EXPECT_EQ(hub.Menu("VINTOAW 1234", "Задействовать"), QStringList({"Задействовать", "", "(Свойства)"}));
  ASSERT_TRUE(test::WaitFor([&] { return gateway.Ask("requests") != "0"; }));
  gateway.RestartProbes();
  EXPECT_EQ(hub.Row("Gate (2)").parent()->text(0), "VINTOAW 1234");
  EXPECT_EQ(hub.Menu("VINTOAW 1234"), QStringList({"Отключить", "", "Свойства"}));
}

}  // namespace
}  // namespace qelora::devhub
