#include <gmock/gmock.h>

#include <QTest>
#include <cmath>
#include <numbers>

#include "analysis/histview/main_dialog.h"
#include "analysis/windows/chart_setup.h"
#include "dsp/statistics.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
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

namespace qelora::histview {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(histview, .settings_file = "histview01.cfg", .block_size = 54'368, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {332, 7}, .panel_switch = "-z");

enum Row { kMean, kDeviation, kExcess = 4, kPeakFactor, kFromFile = 11, kQuality = 13 };

double Figure(const QWidget& dialog, Row row) {
  return Control<frame::CListCtrlEx>(dialog, "table").Text(row, 1).remove('%').toDouble();
}

TEST(Histview, ReturnsToAChannelThatWasConfirmedWhileItWasAway) {
  const RigModule stays{.inputs = {Dc(0)}};
  const RigModule leaves{.serial = 1, .inputs = {Dc(0)}};
  const Rig rig(std::vector{leaves, stays});
  RunningDialog<MainDialog> dialog;
  const int chosen = dialog.settings().channel_id;
  const QString title = dialog.windowTitle();
  ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                            [&](QWidget& parameters) {
                              dialog.port().SetChannelStatus(-1, 0);  // Else the list keeps a channel that is gone.
                              rig.Rewrite(stays);
                              ASSERT_TRUE(WaitForText(dialog, "Гистограмма - канал отключен"));
                              Click(Control(parameters, "apply"));
                            }));
  rig.Rewrite(std::vector{leaves, stays});
  EXPECT_TRUE(WaitForText(dialog, title));
  EXPECT_EQ(dialog.settings().channel_id, chosen);
}

TEST(Histview, SavesTheNameAndTheUnitOfAChannelThatHasLeft) {
  const Rig rig({.inputs = {Dc(0)}});
  auto speed = std::make_unique<LivePublisher>(
      "Speed", 1000, [](std::int64_t) { return 3.f; }, "об./мин");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Names().contains("Speed"); }));
  dialog.Edit([&](Settings& settings) {
    settings.channel_id = dialog.channels()[static_cast<int>(dialog.channels().Names().indexOf("Speed"))].id;
    settings.by_voltage = 1;
    settings.step = 100;
  });
  ASSERT_TRUE(WaitFor([&] { return TextOf(Control(dialog, "accumulated")).section('=', 1).toDouble() >= 1; }));
  speed.reset();
  ASSERT_TRUE(WaitForText(dialog, "Гистограмма - канал отключен"));
  const QString path = ChooseFile([&] { Click(Control(dialog, "save")); });
  const QStringList lines = platform::ReadTextLines(path).value();
  EXPECT_TRUE(lines.value(1).startsWith("Speed"));
  EXPECT_TRUE(lines.value(5).startsWith("об./мин\t"));
}

TEST(Histview, CountsOnWhenARangeChangesInItsLastDigitAndKeepsWideColumnsInASmallerOne) {
  const Rig rig({.inputs = {Dc(0)}});
  LivePublisher source("Source", 1000, [](std::int64_t) { return 3.f; });
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Names().contains("Source"); }));
  const int index = static_cast<int>(dialog.channels().Names().indexOf("Source"));
  dialog.Edit([&](Settings& settings) {
    settings.channel_id = dialog.channels()[index].id;
    settings.by_voltage = 1;
    settings.step = 900;
  });
  const auto take_range = [&](float max_level) {
    source.VrtChnInfo(0, "Source", "mV", 1000, max_level, max_level / 32'768, 0.001f);
    return WaitFor([&] { return dialog.channels()[index].max_level == max_level; });
  };
  const auto counted_s = [&] { return TextOf(Control(dialog, "accumulated")).section('=', 1).toDouble(); };
  ASSERT_TRUE(WaitFor([&] { return counted_s() >= 1; }));
  ASSERT_TRUE(take_range(std::nextafter(10'000.f, 0.f)));
  EXPECT_GE(counted_s(), 1);

  ASSERT_TRUE(take_range(5000));
  EXPECT_EQ(dialog.settings().step, 500);
}

TEST(Histview, MeasuresTheChosenOneOfTwoChannelsWithOneIdentity) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  Publisher original("Original", 1000), copy("Copy", 1000);
  for (Publisher* twin : {&original, &copy}) twin->SetID(0, 77);
  client.WaitForChannel("Original");
  client.WaitForChannel("Copy");
  RunningDialog<MainDialog> dialog;
  for (const QString name : {"Original", "Copy"}) {
    ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                              [&](QWidget& parameters) {
                                Choose(Control<QComboBox>(parameters, "channel"), name);
                                Click(Control(parameters, "apply"));
                              }));
    EXPECT_EQ(dialog.windowTitle(), "Гистограмма - " + name);
  }
}

TEST(Histview, FollowsTheSignalThroughItsInterval) {
  const Rig rig({.inputs = {Sine(123.457, 5)}});
  Client client;
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(InModalDialog([&] { Click(Control(dialog, "parameters")); },
                            [](QWidget& parameters) {
                              auto& step = Control<QComboBox>(parameters, "step");
                              EXPECT_EQ(TextOf(Control(parameters, "bits")), "16");
                              EXPECT_EQ(step.itemText(0) + step.itemText(step.count() - 1), "11 1");
                              Click(Control(parameters, "scale0"));
                              EXPECT_EQ(step.itemText(step.count() - 1), "0.610352");
                              Choose(step, step.findText("9.7656", Qt::MatchStartsWith));
                              Choose(Control<QComboBox>(parameters, "interval"), 3);
                              Click(Control(parameters, "normal"));
                              Click(Control(parameters, "apply"));
                            }));
  EXPECT_EQ(dialog.settings().step, 9.765625f) << "32 codes, which the list shows rounded";
  ASSERT_TRUE(WaitForText(Control(dialog, "accumulated"), "Инт.=3.0"));
  EXPECT_NEAR(Figure(dialog, kDeviation), 3535, 3);
  EXPECT_NEAR(Figure(dialog, kExcess), -1.5, 0.01);
  const double half_a_column = 9.77 / 2 / 3535;
  EXPECT_NEAR(Figure(dialog, kPeakFactor), std::sqrt(2), 0.005 + half_a_column) << "which has two decimals";

  auto& chart = Control<HistogramChart>(dialog, "chart");
  Click(Control(dialog, "auto_scale"));
  EXPECT_TRUE(WaitFor([&] { return std::abs(chart.Mathlx() + 5000) < 30 && std::abs(chart.Mathdx() - 10'000) < 30; }));

  rig.Rewrite({.inputs = {Noise(1, 7)}});
  ASSERT_TRUE(WaitFor([&] { return Rms(client.ReadNext(0, 2500)) < 2000; }));
  const std::vector<float> excess =
      client.ReadAt(client.WaitForChannel("эксцесс"), client.CurrentTime(0) + 10.1, 75'000);
  EXPECT_TRUE(dsp::AllFinite(excess));
  EXPECT_NEAR(excess.back(), 0, 0.05);
  EXPECT_TRUE(WaitFor([&] { return std::abs(Figure(dialog, kDeviation) - 1000) < 6; }));
  EXPECT_NEAR(Figure(dialog, kExcess), 0, 0.05);
  EXPECT_NEAR(Figure(dialog, kQuality), 1, 0.01);
  EXPECT_EQ(TextOf(Control(dialog, "accumulated")), "Инт.=10.0");

  Click(Control(dialog, "show_table"));
  analysis::SetXView(chart, {0, 9000});
  Click(Control(dialog, "visible_part"));
  EXPECT_TRUE(WaitFor([&] { return std::abs(Figure(dialog, kMean) - 798) < 15; }));
}

TEST(Histview, TheTableAndTheHeightAreThoseOfTheHistogramOnlyWhateverElseChanges) {
  const Rig rig({.inputs = {Noise(1, 7), Dc(0)}});
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& settings) {
    settings.y_mode = YMode::kDensity;
    settings.chi_square_law = 1;
  });
  const auto counted_s = [&] { return TextOf(Control(dialog, "accumulated")).section('=', 1).toDouble(); };
  ASSERT_TRUE(WaitFor([&] { return counted_s() >= 1; }));
  const auto& chart = Control<HistogramChart>(dialog, "chart");
  const double highest =
      dialog.settings().AxisOn(dialog.channels()[0]).Width() / 1000 / std::sqrt(2 * std::numbers::pi);
  EXPECT_TRUE(WaitFor([&] { return chart.Mathdy() > highest && chart.Mathdy() < 3 * highest; }));

  const int listed = dialog.channels().Count();
  const Publisher other("Other", 1000);
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Count() > listed; }));
  EXPECT_GE(counted_s(), 1) << "the list alone has changed";

  Click(Control(dialog, "start_stop"));
  dialog.Edit([&](Settings& settings) { settings.channel_id = dialog.channels()[1].id; });
  EXPECT_EQ(Figure(dialog, kDeviation), 0);
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));
}

TEST(Histview, TheHeightFollowsTheCountsAlsoAfterARestartUntilTheUserTouchesTheChart) {
  const Rig rig({.inputs = {Dc(0)}});
  const Client keeps_the_server;
  double height = 25'000;  // All samples are in one column, and there is a second of them at least.
  for (int start = 0; start < 2; ++start) {
    RunningDialog<MainDialog> dialog;
    auto& chart = Control<HistogramChart>(dialog, "chart");
    ASSERT_TRUE(WaitFor([&] { return chart.Mathdy() > height; })) << start;
    height = chart.Mathdy();
    if (start == 0) continue;
    emit chart.MouseWheel();
    chart.SetMathdy(1000);
  }
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitFor([&] { return TextOf(Control(dialog, "accumulated")).section('=', 1).toDouble() >= 2; }));
  EXPECT_EQ(Control<HistogramChart>(dialog, "chart").Mathdy(), 1000);
}

TEST(Histview, ASavedHistogramIsItsOwnReference) {
  const Rig rig({.inputs = {Sine(123, 5)}});
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& settings) {
    settings.y_mode = YMode::kDensity;
    settings.step = 6;
    settings.interval_s = 3;
    settings.averaging_s = 0.1f;  // What is counted of a slot that is not over is compared, but not saved.
  });
  ASSERT_TRUE(WaitForText(Control(dialog, "accumulated"), "Инт.=3.0"));
  EXPECT_NEAR(Figure(dialog, kDeviation), 16'384 / std::sqrt(2), 10) << "in codes";

  Click(Control(dialog, "start_stop"));
  const QString path = ChooseFile([&] { Click(Control(dialog, "save")); });
  EXPECT_TRUE(path.endsWith("/histogram1.dtu")) << qPrintable(path);
  ChooseFile([&] { Click(Control(dialog, "read")); }, path);
  auto& table = Control<frame::CListCtrlEx>(dialog, "table");
  ASSERT_TRUE(WaitFor([&] { return table.Text(kFromFile, 1).endsWith('%'); }));
  EXPECT_LT(Figure(dialog, kFromFile), 1);
  EXPECT_EQ(Control<HistogramChart>(dialog, "chart").Number(), 2);

  Click(Control(dialog, "show_table"));
  QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, table.visualItemRect(table.item(kPeakFactor, 0)).center());
  EXPECT_EQ(TextOf(Control(dialog, "description")), "Пик-фактор\nPF = (R/2)/sgm");
}

TEST(Histview, ServesItsHostAndPublishesLongSlotsAtTheMeasuredRate) {
  const Rig rig({{.rate_hz = 10'000, .inputs = {Dc(0)}}, {.serial = 2, .inputs = {Sine(123.457, 5)}}});
  Client client;
  ASSERT_TRUE(WaitFor([&] { return client.Frequency(1) == 25'000; }));
  HostedProgram host("histview");
  for (const auto& [code, value] : std::initializer_list<std::pair<int, double>>{
           {2, *client.ChannelId(1)}, {0, 0}, {1, 0.6104}, {7, 1}, {4, 10}, {4, 501}, {5, 2}}) {
    host.SetParam(code, value);
  }
  ASSERT_TRUE(WaitFor([&] { return client.Frequency(client.WaitForChannel("эксцесс")) == 25'000; }));
  std::vector<float> first;
  ASSERT_TRUE(WaitFor([&] {
    first = host.NextResult(5);
    return first.size() > kDeviation && std::abs(first[kDeviation] - 3535) <= 3;
  }));
  EXPECT_NEAR(first[kMean], 0, 5);
  EXPECT_TRUE(client.WaitForLevel("эксцесс", 200'000, -1.5, 0.01));
  EXPECT_EQ(host.NextResult(3).size(), 32'765);

  host.DropResults();
  host.SetParam(5, 0);
  const std::vector<float> figures = host.NextResult(5);
  ASSERT_EQ(figures.size(), 13);
  EXPECT_NEAR(figures[kPeakFactor], 1.414, 0.02);
  EXPECT_THAT(host.NextResult(0), testing::Contains(testing::FloatNear(-10'000, 1)));

  host.SetText(10, ScratchPath("here") + "/missing/a.dtu");
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Не удалось записать файл") == 1; }));
}

TEST(Histview, TheFinishMessageSavesAndLeavesTheServerButKeepsTheWindow) {
  const Rig rig({.inputs = {Noise(1, 7)}});
  Client client;
  Process program("histview");
  Panel panel;
  ASSERT_TRUE(panel.Attach(program.Id()));
  client.WaitForChannel("эксцесс");
  panel.Send({0x434});
  client.WaitForNoChannel("эксцесс");
  EXPECT_EQ(ReadFile(pathctl::ConfigPath("histview01.cfg")).size(), 54'368);
  client.WaitSeconds(0, 0.5);
  EXPECT_TRUE(panel.Edit<Settings>([](Settings&) {}));
  panel.Send({platform::WM_CLOSE});
  EXPECT_EQ(program.WaitForExit(), 0);
}

TEST(Histview, CountsEverySampleOfARecordAndBeginsAnewAfterASeek) {
  const Rig rig({.inputs = {Dc(0)}});
  RunningDialog<MainDialog> dialog;
  LaggingRecord record(dialog.port());
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().contains("Tone1"); }));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitForText(Control(dialog, "accumulated"), "Инт.=4.0"));
  record.Seek(2.5);
  EXPECT_TRUE(WaitForText(Control(dialog, "accumulated"), "Инт.=0.0"));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitForText(Control(dialog, "accumulated"), "Инт.=4.0"));
}

}  // namespace
}  // namespace qelora::histview
