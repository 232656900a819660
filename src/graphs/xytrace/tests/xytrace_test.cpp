#include <gtest/gtest.h>

#include <QFileInfo>
#include <QMessageBox>
#include <chrono>
#include <cmath>
#include <csignal>
#include <thread>

#include "activex/xychart/data_file.h"
#include "frame/result_file.h"
#include "graphs/xytrace/main_dialog.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/home.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"

QELORA_INSTRUMENT_SCENARIO(xytrace, .settings_file = "xytrace01.cfg", .block_size = 0, .copy_data_code = 0,
                           .family = qelora::frame::Family::kOlder, .probe = {});

namespace qelora::xytrace {
namespace {

using test::WaitFor;

test::RigModule Inputs(double volts, double hz) {
  return {.inputs = {test::Dc(0), test::Dc(volts), test::Sine(hz, 1), test::Sine(hz, 1, -30)}};
}

class XytraceTest : public testing::Test {
 protected:
  void Choose(const char* list, int index) { test::Choose(test::Control<QComboBox>(program, list), index); }
  void Press(const char* button) { test::Click(test::Control(program, button)); }

  bool WaitForPoint(double x, double y) {
    const xychart::Points& points = plot.model().points;
    return WaitFor([&] {
      return points.count() > 0 && std::abs(points[xychart::kX][0] - x) < 0.5 &&
             std::abs(points[xychart::kY][0] - y) < 0.5;
    });
  }

  QStringList SavedLines() {
    const QString path = test::ChooseFile([&] { Press("save"); });
    EXPECT_EQ(QFileInfo(path).fileName(), "xytrace_1.dtu");
    return platform::ReadTextLines(path).value_or(QStringList());
  }

  const test::Rig rig{Inputs(1, 100)};
  test::Client client;
  test::RunningDialog<MainDialog> program;
  const xychart::CXychartCtrl& plot = test::Control<xychart::CXychartCtrl>(program, "plot");
};

TEST_F(XytraceTest, PlotsAVoltageAgainstAFrequencyAtTheChosenSpeed) {
  Choose("x1", 1);
  Choose("y1", 2);
  Choose("y_instrument", 3);
  Press("start");
  EXPECT_FALSE(test::Control(program, "y_instrument").isEnabled());
  ASSERT_TRUE(WaitForPoint(1000, 100));
  rig.Rewrite(Inputs(2, 200));
  const test::Publisher publisher("other", 100);
  ASSERT_TRUE(WaitForPoint(2000, 200));

  // A loaded machine may part the two readings of a second, so only too many points tell of a wrong speed.
  const int before = plot.CurNumPoints();
  const double from_s = client.CurrentTime(0);
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() >= before + 4; }));
  EXPECT_GT(client.CurrentTime(0) - from_s, 2);

  Press("stop");
  const QStringList lines = SavedLines();
  ASSERT_EQ(lines.size(), 8 + plot.CurNumPoints());
  EXPECT_EQ(lines.mid(0, 3), QStringList({"XY - Плоттер", "X=Вольтметр Пост. Y=Частотомер", ""}));
  EXPECT_EQ(lines[3], QString::asprintf("Время измерения (с)= %4.1f", plot.CurNumPoints() - 1.0));
  EXPECT_EQ(lines[6], "Время\t" + client.Commentary(1) + '\t' + client.Commentary(2));
  EXPECT_EQ(lines[7], "с\t" + client.Conversion(1) + "\tГц");
  for (const QString& line : lines.mid(8)) {
    const std::vector<double> cells = platform::LeadingNumbers(line);
    EXPECT_TRUE(cells.at(1) > 999 && cells.at(2) > 99) << qPrintable(line);
  }
  EXPECT_NEAR(platform::LeadingNumbers(lines[8]).at(2), 100, 0.5);
  EXPECT_NEAR(platform::LeadingNumbers(lines.back()).at(1), 2000, 0.5);

  Choose("y_instrument", 0);
  EXPECT_EQ(plot.CurNumPoints(), 0) << "They are no values of that meter.";
  EXPECT_EQ(test::TextOf(test::Control(program, "y_reading")), "");
  EXPECT_NE(test::TextOf(test::Control(program, "x_reading")), "");
  Choose("x1", 2);
  EXPECT_EQ(test::TextOf(test::Control(program, "x_reading")), "");
  Press("start");
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() > 0; }));
  Choose("x1", 0);
  EXPECT_EQ(plot.CurNumPoints(), 0) << "They are no values of that channel.";
}

TEST_F(XytraceTest, AChannelWithAReadingASecondGivesAPointASecondWhateverTheSpeed) {
  const test::LivePublisher slow("Slow", 10, [](std::int64_t) { return 5; });
  client.WaitForChannel("Slow");
  test::Choose(test::Control<QComboBox>(program, "x1"), "Slow");
  Choose("speed", kFast);
  Press("start");
  ASSERT_TRUE(WaitForPoint(5, 0));
  const int before = plot.CurNumPoints();
  const double from_s = client.CurrentTime(0);
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() >= before + 3; }));
  EXPECT_NEAR(client.CurrentTime(0) - from_s, 3, 1.5);
  EXPECT_EQ(plot.DeltaT(), 1);
}

TEST_F(XytraceTest, TheFirstPointIsNotOfAChannelThatWasLeftBeforeIt) {
  const test::LivePublisher slow("Slow", 10, [](std::int64_t) { return 5; });
  client.WaitForChannel("Slow");
  test::Choose(test::Control<QComboBox>(program, "x1"), "Slow");
  Press("start");
  ASSERT_TRUE(WaitFor([&] { return test::TextOf(test::Control(program, "y_reading")) != ""; }));
  Choose("y1", 1);
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() > 0; }));
  EXPECT_NEAR(plot.model().points[xychart::kY][0], 1000, 0.5);
}

TEST_F(XytraceTest, ThePanelsSettingsClearTheCurveOfAnotherChannelAlone) {
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  Choose("x1", 1);
  Choose("speed", kFast);
  Press("start");
  ASSERT_TRUE(WaitForPoint(1000, 0));
  Press("stop");
  QByteArray settings = panel.RequestSettings().data;
  panel.SendSettings(settings);
  EXPECT_GT(plot.CurNumPoints(), 0);
  const QWidget& reading = test::Control(program, "x_reading");
  EXPECT_NE(test::TextOf(reading), "");

  const QStringList names = program.channels().Names();
  settings.replace(platform::ToAnsi("X1 = " + names[1]), platform::ToAnsi("X1 = " + names[0]));
  panel.SendSettings(settings);
  EXPECT_EQ(plot.CurNumPoints(), 0);
  EXPECT_EQ(test::TextOf(reading), "");
}

TEST_F(XytraceTest, TheSettingsNameTheMeasuredChannelsAsTheyAreCalledNow) {
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  test::Publisher source("First name", 100);
  test::Choose(test::Control<QComboBox>(program, "x1"), "First name");
  source.VrtChnInfo(0, "Second name", "mV", 100, 10'000, 1, 0.001f);
  ASSERT_TRUE(test::WaitForText(test::Control(program, "x1"), "Second name"));
  const QByteArray settings = panel.RequestSettings().data;
  EXPECT_TRUE(settings.contains("\nX1 = Second name\n")) << settings.mid(304).toStdString();
  EXPECT_TRUE(settings.contains("\nY1 = Sig_1_1\n")) << "Nobody has picked it, but it is measured.";
}

TEST_F(XytraceTest, AMeterReturnsToItsChannelWhenThatIsBack) {
  std::optional<test::Publisher> chosen(std::in_place, "Chosen", 100);
  client.WaitForChannel("Chosen");
  const test::Publisher later("Later", 100);
  ASSERT_TRUE(WaitFor([&] { return program.channels().Names().contains("Later"); }));
  Choose("x1", client.WaitForChannel("Chosen"));
  const QWidget& list = test::Control(program, "x1");
  ASSERT_EQ(test::TextOf(list), "Chosen");
  chosen.reset();
  ASSERT_TRUE(test::WaitForText(list, "Chosen (отключен)"));
  chosen.emplace("Chosen", 100);
  EXPECT_TRUE(test::WaitForText(list, "Chosen"));
}

TEST_F(XytraceTest, TheTimeInWhichAChannelWasAwayStaysAGap) {
  // The other meter reads on meanwhile.
  const test::RigModule other{.serial = 1, .inputs = {test::Dc(0)}};
  rig.Rewrite({Inputs(1, 100), other});
  ASSERT_TRUE(WaitFor([&] { return program.channels().Count() == 5; }));
  Choose("x1", 1);
  Choose("y1", 4);
  Choose("speed", kFast);
  Press("start");
  ASSERT_TRUE(WaitForPoint(1000, 0));
  rig.Rewrite(other);
  ASSERT_TRUE(test::WaitForText(test::Control(program, "x_reading"), ""));
  std::this_thread::sleep_for(std::chrono::seconds(2));
  rig.Rewrite({Inputs(2, 100), other});
  ASSERT_TRUE(WaitForPoint(2000, 0));

  const xychart::Points& points = plot.model().points;
  int newer = 0;
  while (newer < points.count() && !std::isnan(points[xychart::kX][newer])) ++newer;
  int older = newer;
  while (older < points.count() && std::isnan(points[xychart::kX][older])) ++older;
  EXPECT_GE(older - newer, 20);
  EXPECT_NEAR(points[xychart::kX][newer - 1], 2000, 0.5);
  ASSERT_LT(older, points.count());
  EXPECT_NEAR(points[xychart::kX][older], 1000, 0.5);
}

TEST_F(XytraceTest, APauseOfTheModulesIsAGap) {
  Choose("x1", 1);
  Choose("speed", kFast);
  Press("start");
  ASSERT_TRUE(WaitForPoint(1000, 0));
  rig.Rewrite({Inputs(2, 100), {.serial = 1, .inputs = {test::Dc(0)}}});
  ASSERT_TRUE(WaitForPoint(2000, 0));
  const xychart::Points& points = plot.model().points;
  int missing = 0;
  for (int i = 0; i < points.count(); ++i) {
    EXPECT_FALSE(std::isinf(points[xychart::kX][i])) << i;
    missing += std::isnan(points[xychart::kX][i]);
  }
  EXPECT_GE(missing, 3) << "It is as long as the pause.";
}

TEST_F(XytraceTest, ACurveKeepsItsNamesAndUnitsWhenItsInputGetsAnotherSensor) {
  const auto inputs = [](const test::RigChannel& sensor) {
    return test::RigModule{.inputs = {test::Dc(1), test::Dc(0)}, .channels = {sensor, {.name = "Other"}}};
  };
  const auto wait_for_unit = [&](const QString& unit) {
    return WaitFor([&] { return program.channels()[0].unit == unit && program.channels()[0].HasSignal(); });
  };
  rig.Rewrite(inputs({.name = "Force", .unit = "N", .sensitivity = 0.01}));
  ASSERT_TRUE(wait_for_unit("N"));
  Choose("y1", 1);
  Choose("speed", kFast);
  Press("start");
  ASSERT_TRUE(WaitForPoint(100, 0));
  rig.Rewrite(inputs({.name = "Shock", .unit = "g", .sensitivity = 0.1}));
  ASSERT_TRUE(wait_for_unit("g"));
  const auto has_other_values = [&] { return std::abs(plot.model().points[xychart::kX][0] - 100) > 0.5; };
  EXPECT_FALSE(WaitFor(has_other_values, std::chrono::milliseconds(1500)));
  const QStringList lines = SavedLines();
  EXPECT_EQ(lines.value(6), "Время\tForce\tOther");
  EXPECT_EQ(lines.value(7), "с\tN\tmV");
  for (const QString& line : lines.mid(8)) EXPECT_NEAR(platform::LeadingNumbers(line).at(1), 100, 0.5);
  EXPECT_TRUE(plot.model().axes[xychart::kX].format.endsWith(" N"));

  Press("stop");
  Press("start");
  ASSERT_TRUE(WaitForPoint(10, 0));
  EXPECT_TRUE(plot.model().axes[xychart::kX].format.endsWith(" g"));
  EXPECT_FALSE(xychart::ClipboardText(plot.model()).contains("Force")) << "the saved curve's";
}

TEST(Xytrace, TurnsToAStoredChannelAsSoonAsItIsListed) {
  const test::Rig rig(Inputs(1, 100));
  Settings stored;
  stored.sources[kX].channel_names = {"Late", "Unused"};
  test::WriteFile(pathctl::ConfigPath("xytrace01.cfg"), WriteSettings(stored));
  test::RunningDialog<MainDialog> program;
  const QWidget& list = test::Control(program, "x1");
  EXPECT_EQ(test::TextOf(list), "Sig_1_1");
  const auto& plot = test::Control<xychart::CXychartCtrl>(program, "plot");
  test::Click(test::Control(program, "start"));
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() > 0; }));
  const test::Publisher unused("Unused", 100);
  ASSERT_TRUE(test::WaitForText(test::Control(program, "x2"), "Unused"));
  EXPECT_GT(plot.CurNumPoints(), 0) << "A voltmeter has no second channel.";
  const test::Publisher late("Late", 100);
  EXPECT_TRUE(test::WaitForText(list, "Late"));
  EXPECT_EQ(plot.CurNumPoints(), 0) << "Its stand-in's points would pass for its own.";
  EXPECT_EQ(test::TextOf(test::Control(program, "x_reading")), "");
}

TEST(Xytrace, AFinishedCurveStaysWhenTheStoredChannelIsListed) {
  const test::Rig rig(Inputs(1, 100));
  Settings stored;
  stored.sources[kX].channel_names = {"Late"};
  test::WriteFile(pathctl::ConfigPath("xytrace01.cfg"), WriteSettings(stored));
  test::RunningDialog<MainDialog> program;
  const QWidget& list = test::Control(program, "x1");
  const auto& plot = test::Control<xychart::CXychartCtrl>(program, "plot");
  test::Click(test::Control(program, "start"));
  ASSERT_TRUE(WaitFor([&] { return plot.CurNumPoints() > 0; }));
  test::Click(test::Control(program, "stop"));
  const test::Publisher late("Late", 100);
  ASSERT_TRUE(WaitFor([&] { return program.channels().Names().contains("Late"); }));
  EXPECT_EQ(test::TextOf(list), "Sig_1_1");
  EXPECT_GT(plot.CurNumPoints(), 0);
  test::Click(test::Control(program, "start"));
  EXPECT_EQ(test::TextOf(list), "Late");
  EXPECT_EQ(plot.CurNumPoints(), 0);
}

TEST_F(XytraceTest, ThePhaseMeterGetsBothChannelsAndItsOwnSpeedCommand) {
  EXPECT_FALSE(test::Control(program, "y2").isEnabled());
  Choose("y_instrument", 4);
  Choose("x1", 1);
  Choose("y1", 2);
  Choose("y2", 3);
  Choose("speed", kFast);
  test::Control<QLineEdit>(program, "time").setText("5");
  Press("start");
  ASSERT_TRUE(WaitForPoint(1000, 30));
  EXPECT_EQ(plot.NumPoints(), 50);
  EXPECT_EQ(plot.UporYNis(), -360);
  EXPECT_EQ(plot.UporXVerh(), 10'000) << "the chart reaches all that the channel can give, in mV";
  EXPECT_EQ(plot.model().axes[xychart::kY].format, "Фаза = %7.2fГрад");
  EXPECT_TRUE(test::WaitForReading(test::Control(program, "y_reading"), 30, 0.5));
  EXPECT_TRUE(SavedLines().value(6).endsWith("\t(" + client.Commentary(2) + client.Commentary(3) + ')'));
}

TEST_F(XytraceTest, FailuresAreToldAndTheEndOfAMeterClosesThePlotter) {
  const auto expect_message = [](const std::function<void()>& cause, const QString& text) {
    EXPECT_TRUE(test::InModalDialog(cause, [&](QWidget& box) { EXPECT_EQ(test::TextOf(box), text); }));
  };
  expect_message([&] { Choose("x_instrument", 1); }, "Ошибка подключения виртуального прибора");
  EXPECT_FALSE(program.IsClosing());
  expect_message([&] { Press("save"); }, frame::kNoResultToSaveText);

  Choose("x_instrument", 0);
  Press("start");
  const QList<qint64> meters = test::ProcessesInHome("dcgauge");
  ASSERT_EQ(meters.size(), 2);
  expect_message(
      [&] {
        for (const qint64 meter : meters) kill(static_cast<pid_t>(meter), SIGKILL);
      },
      "One of the programs closed");
  EXPECT_TRUE(WaitFor([&] { return program.IsClosing(); }));
  EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(Xytrace, NoMeterOutlivesAKilledPlotter) {
  const test::Rig rig(Inputs(1, 100));
  test::RemoteWindow program("xytrace");
  program.Press("start");
  ASSERT_TRUE(program.WaitForText("y_reading", "."));
  ASSERT_EQ(test::ProcessesInHome("dcgauge").size(), 2);
  program.process().Kill();
  EXPECT_TRUE(WaitFor([] { return test::ProcessesInHome("dcgauge").isEmpty(); }));
}

TEST(Xytrace, HoldsNoPlaybackUp) {
  const test::Rig rig(Inputs(1, 100));
  test::RunningDialog<MainDialog> program;
  test::LaggingRecord record(program.port());
  ASSERT_TRUE(WaitFor([&] { return program.port().Commentary(0) == "Tone1"; }));
  EXPECT_TRUE(record.PlayToEnd());
}

TEST(Xytrace, ALiveCurveGetsNoValuesOfARecord) {
  const test::RigChannel sensor{.unit = "мВ"};  // As the record's.
  const test::Rig rig({.inputs = {test::Dc(1), test::Dc(0)}, .channels = {sensor, sensor}});
  test::RunningDialog<MainDialog> program;
  const auto& plot = test::Control<xychart::CXychartCtrl>(program, "plot");
  const auto press = [&](const char* button) { test::Click(test::Control(program, button)); };
  const auto has_point = [&](double x) {
    return plot.CurNumPoints() > 0 && std::abs(plot.model().points[xychart::kX][0] - x) < 1;
  };
  test::Choose(test::Control<QComboBox>(program, "speed"), kFast);
  press("start");
  ASSERT_TRUE(WaitFor([&] { return has_point(1000); }));
  test::LaggingRecord record(program.port());
  ASSERT_TRUE(WaitFor([&] { return program.port().Commentary(0) == "Tone1"; }));
  ASSERT_EQ(program.port().Conversion(0), sensor.unit);
  EXPECT_TRUE(record.PlayToEnd());
  EXPECT_FALSE(WaitFor([&] { return has_point(0); }, std::chrono::seconds(1)));

  press("stop");
  press("start");
  EXPECT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitFor([&] { return has_point(0); }));
}

TEST(Xytrace, IsOnItsChannelAfterARecordWhateverWasPickedThere) {
  const test::Rig rig(Inputs(1, 100));
  Settings stored;
  stored.sources[kX].channel_names = {"Sig_1_2"};
  test::WriteFile(pathctl::ConfigPath("xytrace01.cfg"), WriteSettings(stored));
  std::optional<test::RunningDialog<MainDialog>> program(std::in_place);
  const auto picked = [&]() -> const QWidget& { return test::Control(*program, "x1"); };
  const test::Client client;
  const auto place = [&] { return program->channels().Names().indexOf("Sig_1_2"); };
  for (const bool is_restarted : {false, true}) {
    const test::LaggingRecord record(program->port(), "Sig_1_2");
    ASSERT_TRUE(test::WaitForText(picked(), "Tone2"));
    test::Choose(test::Control<QComboBox>(*program, "x1"), 0);
    if (is_restarted) {
      program.reset();
      program.emplace();
      EXPECT_EQ(test::TextOf(picked()), "Sig_1_2") << "the record's channel of that name";
      EXPECT_EQ(place(), 0);
    }
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    ASSERT_TRUE(WaitFor([&] { return place() == 1; }));
    EXPECT_EQ(test::TextOf(picked()), "Sig_1_2");
  }
}

TEST(Xytrace, TheSettingsTextComesBackTheSameThroughThePanelAndTheFile) {
  const QByteArray keys = platform::ToAnsi(
      u"Auto = 0\nColorEnd = 65280\nColorStart = 16711680\nDispDX = 300.5\nDispDY = 40\nDispDZ = 20\nDispX = -100.25\n"
      "DispY = 10\nDispZ = -30\nMode = 3\nSpeed = 0\nTime = 77\nUnlimited = 1\nX = 2\nX1 = Опора 1 слева\nX2 = \nY = "
      "4\n"
      "Y1 = Sig_1_3\nY2 = Sig_1_4\n");
  const QByteArray text = QString::asprintf("%10d\n", int(keys.size())).toLatin1() + keys;
  const auto header = [](const char* identity, std::int32_t word) {
    return QByteArray(identity).leftJustified(300, '\0') + platform::BytesOf(word).toByteArray();
  };
  const test::Rig rig(Inputs(1, 100));
  const test::Client client;
  {
    test::Process process("xytrace");
    test::Panel other_panel;
    ASSERT_TRUE(other_panel.Attach(process.Id()));
    other_panel.Send({frame::WM_PANEL_ATTACH, platform::kNoWindow});

    std::vector<platform::Message> received;
    const platform::Window panel("panel",
                                 [&](const platform::Message& message) { return received.push_back(message), 1; });
    const auto send = [&](const QByteArray& block) {
      return other_panel.Send(platform::CopyData(panel.Id(), 0, block));
    };
    EXPECT_EQ(send(header("xytrace.exe", 5) + text), 0);
    send(header("other.exe", 7) + "Mode = 0\n");
    send(header("xytrace.exe", 9).chopped(1));
    other_panel.Send({frame::WM_PANEL_GETSETTINGS, 3});
    process.Signal(SIGTERM);
    ASSERT_EQ(process.WaitForExit(), 0);

    ASSERT_TRUE(WaitFor([&] { return !received.empty() && received.back().lparam == 7; }));
    EXPECT_EQ(received.back().id, frame::WM_PANEL_WINDOW);
    const auto block = std::ranges::find(received, platform::WM_COPYDATA, &platform::Message::id);
    ASSERT_NE(block, received.end());
    EXPECT_EQ(block->data.toStdString(), (header("xytrace.exe", 3) + text).toStdString());
  }
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("xytrace01.cfg")), text);

  test::Process process("xytrace");
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(process.Id()));
  EXPECT_EQ(panel.RequestSettings().data.mid(304).toStdString(), text.toStdString());
}

}  // namespace
}  // namespace qelora::xytrace
