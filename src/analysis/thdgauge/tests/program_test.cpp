#include <gmock/gmock.h>

#include <QTest>
#include <cmath>
#include <numbers>
#include <optional>

#include "analysis/thdgauge/main_dialog.h"
#include "frame/result_file.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"

namespace qelora::thdgauge {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(thdgauge, .settings_file = "thdgauge01.cfg", .block_size = 1176, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {316, 1}, .panel_switch = "-z",
                           .fitted = {1160, 16});

QString FivePerCent(double hz) {
  return Sum({Sine(hz, 1), Sine(2 * hz, 0.03), Sine(3 * hz, 0.04)});
}

TEST(Thdgauge, ShowsAndPublishesTheCoefficient) {
  const Rig rig({.inputs = {FivePerCent(1000)}});
  RunningDialog<MainDialog> dialog;
  auto& table = Control<HarmonicsTable>(dialog, "table");
  const auto coefficient = [&] { return table.Text(9, 2).remove('%').remove("дБ").toDouble(); };
  ASSERT_TRUE(WaitFor([&] { return table.Text(9, 1) == "1000.02"; }));
  EXPECT_NEAR(coefficient(), 5, 0.05);
  EXPECT_EQ(table.Text(2, 0), "3");
  EXPECT_THAT(table.Text(2, 2).toStdString(), testing::MatchesRegex("(3.9|4.0)..%"));

  Type(Control(dialog, "interval"), "0.1");
  Click(Control(dialog, "apply_interval"));
  EXPECT_EQ(TextOf(Control(dialog, "interval")), "0.100");
  Client client;
  const QString name = "КНИ " + client.Commentary(0);
  const int published = client.WaitForChannel(name);
  EXPECT_EQ(client.Conversion(published), "%%");
  EXPECT_THAT(client.ReadNext(published, 50'000), testing::Each(testing::FloatNear(5, 0.05f)));

  Click(Control(dialog, "decibels"));
  EXPECT_NEAR(coefficient(), -26, 0.1);
  EXPECT_TRUE(client.WaitForLevel(name, 25'000, -26, 0.1));
  EXPECT_EQ(dialog.settings().interval_s, 0.1);

  Click(Control(dialog, "stop"));
  rig.Rewrite({.inputs = {Sum({Sine(1000, 1), Sine(2000, 0.1)})}});
  EXPECT_THAT(client.ReadNext(published, 75'000), testing::Each(testing::FloatNear(-26, 0.1f)));
  Click(Control(dialog, "start"));
  EXPECT_TRUE(client.WaitForLevel(name, 25'000, -20, 0.1));
}

TEST(Thdgauge, AnotherChannelGetsNoneOfTheOldOnesResultsWhileStopped) {
  const Rig rig({.inputs = {FivePerCent(1000), Sum({Sine(1000, 1), Sine(2000, 0.1)})}});
  RunningDialog<MainDialog> dialog;
  auto& table = Control<HarmonicsTable>(dialog, "table");
  ASSERT_TRUE(WaitFor([&] { return table.Text(9, 1) == "1000.02"; }));
  Click(Control(dialog, "stop"));
  dialog.Edit([](Settings& settings) {
    settings.channel = 1;
    settings.decibels = true;
  });
  EXPECT_EQ(table.Text(9, 2), " ");

  Client client;
  const QString name = "КНИ " + client.Commentary(1);
  const int published = client.WaitForChannel(name);
  client.WaitSeconds(published, 2);
  EXPECT_THAT(client.ReadAt(published, client.CurrentTime(published), 25'000), testing::Each(testing::IsNan()));
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));
  Click(Control(dialog, "start"));
  EXPECT_TRUE(client.WaitForLevel(name, 25'000, -20, 0.1));
}

TEST(Thdgauge, AStoppedResultStaysWhenItsChannelLeavesAndUntilThereIsAnotherOne) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  const auto signal = [](std::int64_t n) {
    const double angle = 2 * std::numbers::pi * static_cast<double>(n % 25) / 25;
    return static_cast<float>(1000 * std::sin(angle) + 100 * std::sin(2 * angle));
  };
  std::optional<LivePublisher> source(std::in_place, "Source", 25'000, signal);
  const int index = client.WaitForChannel("Source");
  RunningDialog<MainDialog> dialog;
  dialog.Edit([&](Settings& settings) { settings.channel = index; });
  const auto& table = Control<HarmonicsTable>(dialog, "table");
  ASSERT_TRUE(WaitFor([&] { return table.Text(9, 1) == "1000.02"; }));
  Click(Control(dialog, "stop"));
  const QString coefficient = table.Text(9, 2);

  const auto& graph = Control<grid::CGridCtrl>(dialog, "signal");
  const int points = graph.Size();
  dialog.Edit([](Settings& settings) { settings.interval_s = 0.1; });
  EXPECT_EQ(graph.Size(), points) << "another size clears the curve";

  source.reset();
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("канал отключен"); }));
  EXPECT_EQ(table.Text(9, 2), coefficient);
  const QString path = ChooseFile([&] { Click(Control(dialog, "save")); });
  EXPECT_TRUE(ReadFile(path).contains("\nSource "));

  source.emplace("Source", 25'000, signal);
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("Source"); }));
  EXPECT_EQ(table.Text(9, 2), coefficient) << "Its program has only been started again.";
  source->VrtChnInfo(0, "Another", "mV", 25'000, 10'000, 1, 0.001f);
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("Another"); }));
  EXPECT_EQ(table.Text(9, 2), " ");
}

TEST(Thdgauge, AStoppedResultOfAProgramEndsWithTheRecordOrTheLiveSignalsOfWhichItWas) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  const LivePublisher source("Source", 25'000, [](std::int64_t n) {
    return static_cast<float>(1000 * std::sin(2 * std::numbers::pi * static_cast<double>(n % 25) / 25));
  });
  const int index = client.WaitForChannel("Source");
  RunningDialog<MainDialog> dialog;
  dialog.Edit([&](Settings& settings) { settings.channel = index; });
  const auto& table = Control<HarmonicsTable>(dialog, "table");
  ASSERT_TRUE(WaitFor([&] { return table.Text(9, 1) == "1000.02"; }));
  Click(Control(dialog, "stop"));
  const LaggingRecord record(dialog.port());
  EXPECT_TRUE(WaitFor([&] { return table.Text(9, 2) == " "; }));
  EXPECT_TRUE(dialog.windowTitle().contains("Source"));
}

TEST(Thdgauge, ItsGraphsFitTheFirstSignalOfEachUnit) {
  const Rig rig({.inputs = {Sine(1000, 1), Sine(1000, 0.003)}, .channels = {{}, {.unit = "g", .sensitivity = 1}}});
  const Client keeps_the_server;
  { RunningDialog<MainDialog> closed_before_its_first_result; }
  RunningDialog<MainDialog> dialog;
  const auto& graph = Control<grid::CGridCtrl>(dialog, "signal");
  for (const auto& [channel, peak] : {std::pair(0, 1000.0), {1, 0.003}}) {
    dialog.Edit([=](Settings& settings) { settings.channel = channel; });
    EXPECT_TRUE(WaitFor([&] { return graph.Mathdy() > 2 * peak && graph.Mathdy() < 3 * peak; }));
  }
}

TEST(Thdgauge, GivesNoResultTwiceWhenOtherProgramsComeAndGo) {
  const Rig rig({.inputs = {FivePerCent(1000)}});
  HostedProgram host("thdgauge");
  ASSERT_TRUE(host.WaitForValue(5, 0.1, 0, 1));
  Client client;
  const double start_s = client.CurrentTime(0);
  int results = 0;
  QObject::connect(&host, &unit::UnitHost::ResultReceived, [&] { ++results; });
  for (int i = 0; i < 10; ++i) {
    const Publisher guest("guest", 100);
    client.WaitSeconds(0, 0.2);
  }
  EXPECT_LE(results, client.CurrentTime(0) - start_s + 2);
}

TEST(Thdgauge, TheDialogChangesOnlyItsOwnFieldsAndOpensThePolarWindow) {
  const Rig rig({.inputs = {Dc(0), Sum({Sine(1000, 1), Sine(2000, 0.1, 90)})}});
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(InModalDialog([&] { QTest::keyClick(&dialog, Qt::Key_Escape); },
                            [](QWidget& parameters) {
                              EXPECT_EQ(Control<QComboBox>(parameters, "decade").itemText(1), "2.5 кГц");
                              Choose(Control<QComboBox>(parameters, "channel"), 1);
                              Click(Control(parameters, "polar"));
                              Click(Control(parameters, "apply"));
                            }));
  EXPECT_EQ(dialog.settings().interval_s, 1);

  // At 0° the distortion is +100 mV, and the signal's peak is 900 mV at 90°.
  const QWidgetList windows = QApplication::topLevelWidgets();
  const auto polar = std::ranges::find(windows, QString("Полярные координаты"), &QWidget::windowTitle);
  ASSERT_TRUE(polar != windows.end() && (*polar)->isVisible());
  const auto& plot = Control<polar::CPolarCtrl>(**polar, "view");
  EXPECT_TRUE(WaitFor([&] { return std::abs(plot.ValueText().section(' ', -2, -2).toDouble() - 1000) < 5; }));
  (*polar)->close();
  EXPECT_FALSE(dialog.settings().polar);

  dialog.Edit([](Settings& settings) { settings.decade = 3; });
  ASSERT_TRUE(InModalDialog([&] { QTest::mouseClick(&Control(dialog, "signal"), Qt::RightButton); },
                            [](QWidget& parameters) { Click(Control(parameters, "apply")); }));
  EXPECT_EQ(dialog.settings().decade, 3);
}

TEST(Thdgauge, SavesThePeriodOfASquareWaveForItsHost) {
  QStringList odd_harmonics;
  for (int k = 1; k <= 31; k += 2) odd_harmonics << Sine(k * 100.04, 1.0 / k);
  const Rig rig({.inputs = {Sum(odd_harmonics)}});
  HostedProgram host("thdgauge");
  ASSERT_TRUE(host.WaitForValue(46.7, 0.2, 0, 1));

  const QString path = ScratchPath("period.dtu");
  host.SetText(4, path);
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(path); }));
  EXPECT_THAT(PythonNumbers(R"(
import sys, numpy as np
lines = open(sys.argv[1], encoding="utf-8-sig").read().splitlines()
degrees, signal, distortion = np.loadtxt(lines[lines.index("гр.\tmV\tmV") + 1:]).T
tones = [1000 / k * np.sin(k * np.radians(degrees)) for k in range(1, 32, 2)]
print(abs(signal - sum(tones)).max(), abs(distortion - sum(tones[1:])).max()))",
                            {path}),
              testing::ElementsAre(testing::Lt(15), testing::Lt(15)));

  host.SetText(4, ScratchPath("here") + "/missing/a.dtu");
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Не удалось записать файл") == 1; }));
}

TEST(Thdgauge, TheIntervalFollowsWhatCanBeRead) {
  const Rig rig({.rate_hz = 50'000, .inputs = {FivePerCent(100)}});
  HostedProgram host("thdgauge");
  Panel panel;
  ASSERT_TRUE(panel.Attach(host.ProcessId()));
  ASSERT_TRUE(panel.Edit<Settings>([](Settings& settings) {
    settings.interval_s = 5;
    settings.channel = 1;
  }));
  EXPECT_EQ(panel.Get<Settings>().interval_s, 1);
  EXPECT_EQ(panel.Get<Settings>().channel, 0) << "channel 1 is the program's own";

  for (const auto& [code, value] : {std::pair{2, 1}, {3, 10}, {1, 1}}) host.SetParam(code, value);
  EXPECT_TRUE(host.WaitForValue(-26, 0.2, 0, 1));
  EXPECT_EQ(panel.Get<Settings>().interval_s, 9);
}

TEST(Thdgauge, MeasuresARecordAndAfterASeekWhatComesBeforeIt) {
  const Rig rig({.inputs = {Dc(0)}});
  RunningDialog<MainDialog> dialog;
  LaggingRecord record(dialog.port());
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("Tone1"); }));
  Click(Control(dialog, "stop"));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_FALSE(Control<QPushButton>(dialog, "stop").isChecked());
  const auto& table = Control<HarmonicsTable>(dialog, "table");
  EXPECT_TRUE(WaitFor([&] { return table.Text(9, 1) == "1000.02"; })) << qPrintable(table.Text(9, 1));

  // A shorter interval has wider bins, and only a seek brings a new result now.
  Type(Control(dialog, "interval"), "0.1");
  Click(Control(dialog, "apply_interval"));
  record.Seek(2.5);
  EXPECT_TRUE(WaitFor([&] { return table.Text(9, 1) == "999.45" || table.Text(9, 1) == "1000.98"; }))
      << qPrintable(table.Text(9, 1));
}

}  // namespace
}  // namespace qelora::thdgauge
