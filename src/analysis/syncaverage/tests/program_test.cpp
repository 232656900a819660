#include <gmock/gmock.h>

#include <QApplication>
#include <QFile>
#include <QFileDialog>

#include <QTest>
#include <cmath>
#include <numbers>

#include "analysis/syncaverage/main_dialog.h"
#include "dsp/statistics.h"
#include "frame/editable_table.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/floating_windows.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/picture.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::syncaverage {
namespace {

using namespace test;
using testing::DoubleNear;
using testing::Lt;

QELORA_INSTRUMENT_SCENARIO(syncaverage, .settings_file = "order01.cfg", .block_size = 1328, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {356, 17}, .fitted = {1320, 8});

QString Machine() {
  return Sum({Sine(25, 1), Sine(75, 0.5), Sine(137.3, 1)});
}

/// Its edges lie between samples.
QString Tachometer(double hz = 25) {
  return Square(hz, 1, 0.1);
}

/// Drops the results of earlier settings. Only after the command `kExportCommand` do those of this kind come.
std::vector<float> Ask(HostedProgram& host, ResultKind kind, std::initializer_list<std::pair<int, double>> commands) {
  const ResultKind other = kind == kPeriodResult ? kOrdersResult : kPeriodResult;
  host.SetParam(kExportCommand, other);
  host.DropResults();
  host.NextResult(other);
  host.DropResults();
  for (const auto& [code, value] : commands) host.SetParam(code, value);
  host.SetParam(kExportCommand, kind);
  return host.NextResult(kind);
}

/// The highest of the orders but those named.
float HighestBut(std::vector<float> levels, std::initializer_list<int> orders) {
  for (const int order : orders) levels.at(order - 1) = 0;
  return dsp::Maximum(levels).value;
}

void ExpectLabelUnderPeak(const QImage& picture) {
  constexpr int kReadoutHeight = 25, kLabelHeight = 10, kHalfLabel = 8;
  const QRect curve = RedBounds(picture, picture.rect().adjusted(0, kReadoutHeight, 0, 0));
  const int peak = RedBounds(picture, {0, curve.top(), picture.width(), 2}).center().x();
  const QRect label(peak - kHalfLabel, picture.height() - kLabelHeight, 2 * kHalfLabel, kLabelHeight);
  QImage blank(label.size(), picture.format());
  blank.fill(picture.pixel(label.topLeft()));
  EXPECT_NE(picture.copy(label), blank) << peak;
}

TEST(Syncaverage, GivesItsHostTheOrdersThePeriodAndTheSpeed) {
  const Rig rig({{.inputs = {Machine(), Tachometer()}}, {.serial = 7, .rate_hz = 2500, .inputs = {Square(25, 1, 1)}}});
  HostedProgram host("syncaverage");
  const std::vector<float> orders = Ask(host, kOrdersResult, {{1, 1}, {4, 0}});
  ASSERT_EQ(orders.size(), 33u);
  EXPECT_NEAR(orders[0], 707, 7);
  EXPECT_NEAR(orders[2], 354, 7);
  EXPECT_LT(HighestBut(orders, {1, 3}), 25);

  // At 90° the two tones that belong to the shaft give 1000 - 500 mV.
  const std::vector<float> rising = Ask(host, kPeriodResult, {});
  const std::vector<float> falling = Ask(host, kPeriodResult, {{2, 0}});
  ASSERT_EQ(falling.size(), 8192u);
  EXPECT_NEAR(rising.at(2048), 500, 50);
  for (const int i : {1000, 2048, 3000}) EXPECT_NEAR(falling[i], rising[i + 4096], 80);

  EXPECT_NEAR(Ask(host, kOrdersResult, {{13, 1}}).at(0), 707, 7);
  host.DropResults();
  EXPECT_NEAR(host.NextResult(kSpeedResult).at(0), 1500, 1);

  EXPECT_NEAR(Ask(host, kOrdersResult, {{13, 0}, {1, 2}}).at(0), 707, 7) << "against the slower module";
  host.DropResults();
  EXPECT_NEAR(host.NextResult(kSpeedResult).at(0), 1500, 1);
}

TEST(Syncaverage, AFasterReferenceShortensTheBlockToItsRing) {
  const Rig rig({{.inputs = {Machine()}}, {.serial = 7, .rate_hz = 50'000, .inputs = {Tachometer()}}});
  HostedProgram host("syncaverage");
  EXPECT_NEAR(Ask(host, kOrdersResult, {{1, 1}, {4, 0}}).at(0), 707, 7);
  EXPECT_TRUE(host.WaitForValue(1500, 1, kSpeedResult));
}

TEST(Syncaverage, APauseOfTheModulesCostsItOneInterval) {
  const Rig rig({.inputs = {Machine(), Tachometer()}, .dac_outputs = 1});
  HostedProgram host("syncaverage");
  Ask(host, kOrdersResult, {{1, 1}, {5, 0.2}});
  Client client;
  ASSERT_EQ(client.ConnectDac(0), 0);
  const double paused_s = client.CurrentTime(0);
  host.DropResults();
  for (int interval = 0; interval < 10; ++interval) EXPECT_NEAR(host.NextResult(kSpeedResult).at(0), 1500, 1);
  EXPECT_LT(client.CurrentTime(0) - paused_s, 5) << "the last 5 s are read each time";
}

TEST(Syncaverage, OnlyAnotherMeasurementEmptiesItsHistories) {
  const Rig rig({.inputs = {Machine(), Tachometer()}});
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& settings) {
    settings.channels[kReference] = 1;
    settings.averaging_s = 0.2;
    settings.spectrogram = settings.sections = true;
  });
  const auto& rows = Control<activex::SpectrogramView>(ShownWindow("накопление - Спектрограмма"), "view");
  const auto has_row = [&](int age) { return !rows.Row(rows.Rows() - 1 - age).empty(); };
  ASSERT_TRUE(WaitFor([&] { return has_row(5); }));

  const Publisher other("Other", 1000);
  ASSERT_TRUE(WaitFor([&] { return dialog.channels().Count() == 3; }));
  dialog.Edit([](Settings& settings) { settings.comment[0] = u'a'; });
  EXPECT_TRUE(has_row(5));
  EXPECT_EQ(NumberIn(Control(dialog, "speed")), 1500);
  dialog.Edit([](Settings& settings) { settings.averaging_s = 0.4; });
  EXPECT_FALSE(has_row(5));

  ASSERT_TRUE(WaitFor([&] { return has_row(0); }));
  emit dialog.port().FileMode(1);
  EXPECT_FALSE(has_row(0)) << "a record has begun";
  EXPECT_TRUE(InModalDialog([&] { Click(Control(ShownWindow("Проходная гармоник"), "save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));

  ASSERT_TRUE(WaitFor([&] { return has_row(0); }));
  Click(Control(dialog, "stop"));
  QString path;
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); },
                            [&](QWidget& question) {
                              dialog.Edit([](Settings& settings) { settings.averaging_s = 0.3; });
                              path = static_cast<QFileDialog&>(question).selectedFiles().value(0);
                              static_cast<QDialog&>(question).accept();
                            }));
  EXPECT_GT(platform::ReadTextLines(path).value_or(QStringList()).size(), 100) << "what there was at the press";
  dialog.Edit([](Settings& settings) {
    settings.channels[kSignal] = 1;
    settings.spectrum = true;
  });
  for (const char* title : {"накопление - Спектрограмма", "Уровень гармоник", "Проходная гармоник", "Sig_1_2"}) {
    EXPECT_TRUE(InModalDialog([&] { Click(Control(ShownWindow(title), "save")); },
                              [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }))
        << title;
  }
}

TEST(Syncaverage, ItsChartFitsTheFirstSignalOfEachUnit) {
  const Rig rig({.inputs = {Sine(25, 1), Sine(25, 0.003)}, .channels = {{}, {.unit = "g", .sensitivity = 1}}});
  const Client keeps_the_server;
  { RunningDialog<MainDialog> closed_before_its_first_result; }
  RunningDialog<MainDialog> dialog;
  auto& chart = Control<grid::CGridCtrl>(dialog, "chart");
  const auto fits = [&](double peak) {
    return WaitFor([&] { return chart.Mathdy() > 2 * peak && chart.Mathdy() < 3 * peak; });
  };
  EXPECT_TRUE(fits(1000)) << "nobody has chosen a range yet";
  for (const auto& [channel, peak] : {std::pair(0, 1000.0), {1, 0.003}}) {
    dialog.Edit([=](Settings& settings) { settings.channels[kSignal] = channel; });
    Click(Control(dialog, "auto_scale"));
    EXPECT_TRUE(fits(peak));
  }
  chart.SetMathdy(1);
  dialog.Edit([](Settings& settings) { settings.averaging_s = 0.4; });
  Click(Control(dialog, "auto_scale"));
  EXPECT_TRUE(fits(0.003)) << "asked for before there was a signal";
}

TEST(Syncaverage, PlaybackStartsTheAccumulation) {
  const Rig rig({.inputs = {Machine()}});
  RunningDialog<MainDialog> dialog;
  LaggingRecord record(dialog.port());
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().endsWith("Tone1 (Tone1)"); }));
  Click(Control(dialog, "stop"));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitForText(Control(dialog, "speed"), "60000.00"));
}

TEST(Syncaverage, SavesThePeriodThatItsHostGotLast) {
  const Rig rig({.inputs = {Machine()}});
  const RemoteWindow::Reach reach;
  HostedProgram host("syncaverage");
  std::vector<float> last;
  QObject::connect(&host, &unit::UnitHost::ResultReceived, [&](const unit::UnitResult& result) {
    if (result.kind == kPeriodResult) last = result.values;
  });
  ASSERT_TRUE(host.ShowUnit(true));
  RemoteWindow window(host.ProcessId());
  ASSERT_TRUE(WaitFor([&] { return !last.empty(); }));
  window.Press("stop");
  const QString path = ScratchPath("period.dtu");
  window.Press("save");
  window.ChooseFile(path);
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(path); }));
  const std::vector<double> saved = PythonNumbers(
      "import sys, numpy as np; print(*np.loadtxt(sys.argv[1], skiprows=8, encoding='utf-8-sig')[:, 1])", {path});
  EXPECT_TRUE(WaitFor([&] { return testing::Value(last, testing::Pointwise(DoubleNear(1e-6), saved)); }));
}

TEST(Syncaverage, LocksOntoAShaftBehindGears) {
  const Rig rig({.inputs = {Sum({Sine(50.0 / 3, 1), Sine(25, 1)}), Tachometer(), Sine(9.25, 1)}});
  HostedProgram geared("syncaverage"), typed("syncaverage");
  Ask(typed, kPeriodResult, {{0, 2}, {1, 1}, {15, 0.37}, {14, 1}});
  const std::vector<float> orders = Ask(geared, kOrdersResult, {{1, 1}, {4, 0}, {5, 5}, {16, 2}, {19, 3}});
  EXPECT_NEAR(orders.at(0), 707, 10);
  EXPECT_LT(HighestBut(orders, {1}), 10);
  EXPECT_TRUE(geared.WaitForValue(1000, 0.2, kSpeedResult));

  std::vector<double> phases;
  for (int interval = 0; interval < 10; ++interval) {
    const std::vector<float> period = typed.NextResult(kPeriodResult);
    EXPECT_NEAR(std::hypot(period.at(0), period.at(2048)), 1000, 14);
    phases.push_back(std::atan2(period[0], period[2048]) * 180 / std::numbers::pi);
    EXPECT_NEAR(std::remainder(phases.back() - phases.front(), 360), 0, 2);
  }
}

TEST(Syncaverage, ShowsAndSavesInEveryWindow) {
  const Rig rig({.inputs = {Machine(), Tachometer()}});
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(InModalDialog([&] { QTest::keyClick(&dialog, Qt::Key_Escape); },
                            [](QWidget& parameters) {
                              Choose(Control<QComboBox>(parameters, "reference"), 1);
                              for (const char* name : {"spectrum", "spectrogram", "spectrogram_3d", "polar", "wheel"})
                                Click(Control(parameters, name));
                              Click(Control(parameters, "apply"));
                            }));
  EXPECT_FALSE(dialog.settings().decibels) << "the spectrum opens linear";
  ASSERT_TRUE(WaitFor([&] { return NumberIn(Control(dialog, "speed")) != 0; }));
  EXPECT_NEAR(*NumberIn(Control(dialog, "speed")), 1500, 0.1) << "in the first interval";

  QWidget& flat = ShownWindow("накопление - Спектрограмма");
  const auto& rows = Control<activex::SpectrogramView>(flat, "view");
  ASSERT_TRUE(WaitFor([&] { return rows.Cell(0, rows.Rows() - 3) > 0; }));
  Click(Control(dialog, "stop"));
  // The period keeps up to 40 mV of the foreign tone, and lags by up to three samples of 16 mV.
  EXPECT_THAT(PythonNumbers(R"(
import sys, numpy as np
period, orders = (np.loadtxt(path, skiprows=8, encoding="utf-8-sig") for path in sys.argv[1:3])
angle = np.radians(period[:, 0])
print(len(period), abs(period[:, 1] - 1000 * np.sin(angle) - 500 * np.sin(3 * angle)).max(), len(orders), orders[2, 1])
for path in sys.argv[3:]:
    data = open(path, "rb").read()
    columns, rows = np.frombuffer(data, "<u4", 2, offset=8).tolist()
    cells = np.frombuffer(data, "<f4", offset=len(data) - 4 * columns * rows).reshape(rows, columns)
    print(columns, min(rows, 3), abs(cells[:, [0, 2]] - [707, 354]).max()))",
                            {SaveFrom(dialog, "period.dtu"), SaveFrom(ShownWindow("Уровень гармоник"), "orders.dtu"),
                             SaveFrom(flat, "flat.grn"), SaveFrom(ShownWindow("3D Спектрограмма"), "relief.grn")}),
              testing::ElementsAre(8192, Lt(90), 32, DoubleNear(354, 7), 32, 3, Lt(7), 33, 3, Lt(7)));
  EXPECT_EQ(QString::fromUtf16(dialog.settings().result_name), "period.dtu");

  auto& bars = Control<glchart::CGlchartCtrl>(ShownWindow("Уровень гармоник"), "view");
  bars.SetPx(0);
  bars.grab();
  EXPECT_EQ(bars.Px(), 0) << "the cursor reaches order 1";

  Click(Control(flat, "order_cut"));
  auto& cut = Control<grid::CGridCtrl>(ShownWindow("Сечение по гармоникам на   99.00 с"), "view");
  EXPECT_NEAR(cut.Mathly() + cut.Mathdy(), 1.1 * 707, 10);
  analysis::SetXView(cut, {1, 10});
  ExpectLabelUnderPeak(cut.grab().toImage());
  for (const auto& [typed, shown] : {std::pair{"3", "10.0"}, {"5000", "1000.0"}}) {
    Type(Control(flat, "interval"), typed);
    Click(Control(flat, "apply"));
    EXPECT_EQ(TextOf(Control(flat, "interval")), shown);
  }

  auto& plot = Control<polar::CPolarCtrl>(ShownWindow("Полярные координаты"), "view");
  const QImage with_wheel = plot.grab().toImage();
  dialog.Edit([](Settings& settings) { settings.wheel = false; });
  EXPECT_NE(plot.grab().toImage(), with_wheel);
  plot.window()->close();
  EXPECT_FALSE(dialog.CollectedSettings().polar);
}

TEST(Syncaverage, TheSectionFollowsAStepOfSpeed) {
  const Rig rig({.inputs = {Sine(25, 1), Tachometer()}});
  RunningDialog<MainDialog> dialog;
  dialog.Edit([](Settings& settings) {
    settings.channels[kReference] = 1;
    settings.averaging_s = 0.2;
    settings.sections = settings.speed_graph = settings.spectrogram = true;
    settings.section_points = 100'000;
    settings.curve_orders = {1, 0, 33, 2};
  });
  ASSERT_TRUE(WaitForReading(Control(dialog, "speed"), 1500, 0.1));
  rig.Rewrite({.inputs = {Sine(30, 0.5), Tachometer(30)}});
  ASSERT_TRUE(WaitForReading(Control(dialog, "speed"), 1800, 0.5));
  QWidget& section = ShownWindow("Проходная гармоник");
  Click(Control(dialog, "stop"));
  RunEventsFor(2 * analysis::kRepaintDelay);

  const QString speeds = ScratchPath("speeds.dtu");
  auto& speed_chart = Control<glchart::CGlchartCtrl>(section, "speed");
  analysis::SetXView(speed_chart, {0.2, 1000});
  ASSERT_EQ(speed_chart.SaveGLDataToFile(speeds), 0);
  const auto& rows = Control<activex::SpectrogramView>(ShownWindow("накопление - Спектрограмма"), "view");
  int intervals = 0;
  while (rows.Cell(0, rows.Rows() - 1 - intervals) > 0) ++intervals;
  EXPECT_THAT(PythonNumbers(R"(
import sys, re, numpy as np
table = np.loadtxt(sys.argv[1], skiprows=8, encoding="utf-8-sig")
first = table[~np.isnan(table[:, 1]), 1]
print(*table.shape, table[-1, 0], len(first), first[0], first[-1], np.nanmax(table[:, 2]))
text = open(sys.argv[2], encoding="utf-8-sig", errors="replace").read().replace(",", ".")
speeds = [float(y) for y in re.findall(r"^ *[-+.e\d]+\t *([-+.e\d]+)\s*$", text, re.M)]
speeds = [speed for speed in speeds if speed > -1e38]
print(len(speeds), speeds[0], speeds[-1]))",
                            {SaveFrom(section, "section.dtu"), speeds}),
              testing::ElementsAre(100'000, 4, 20'000, intervals, DoubleNear(707, 7), DoubleNear(354, 7), 0, intervals,
                                   DoubleNear(1500, 0.5), DoubleNear(1800, 0.5)));
}

TEST(Syncaverage, TheDialogBoundsWhatIsTyped) {
  const Rig rig({.inputs = {Machine(), Tachometer()}});
  RunningDialog<MainDialog> dialog;
  const auto edit = [&](const std::function<void(QWidget&)>& act) {
    return InModalDialog([&] { QTest::mouseClick(&Control(dialog, "chart"), Qt::RightButton); },
                         [&](QWidget& parameters) {
                           act(parameters);
                           Click(Control(parameters, "apply"));
                         });
  };
  const auto type_and_leave = [](QWidget& control, const char* text) {
    QTest::keyClick(&control, Qt::Key_A, Qt::ControlModifier);
    QTest::keyClicks(&control, text);
    QFocusEvent leave(QEvent::FocusOut);
    QApplication::sendEvent(&control, &leave);
  };
  ASSERT_TRUE(edit([&](QWidget& parameters) {
    EXPECT_FALSE(Control(parameters, "orders").isEnabled());
    for (const char* name : {"sections", "spectrum"}) Click(Control(parameters, name));
    Choose(Control<QComboBox>(parameters, "orders"), 7);
    type_and_leave(Control(parameters, "curves"), "11");
    EXPECT_EQ(Control<frame::CListCtrlEx>(parameters, "curve_list").Text(9, 1), "10");
    type_and_leave(Control(parameters, "section_points"), "3");
    type_and_leave(Control(parameters, "ratio"), "0.37");
  }));
  EXPECT_THAT(dialog.settings().curve_orders, testing::ElementsAre(1, 2, 3, 4, 5, 6, 7, 7, 7, 7));
  EXPECT_EQ(dialog.settings().section_points, 5);
  EXPECT_EQ(AccumulationFor(dialog.settings()).ratio.Value(), 0.37);

  ASSERT_TRUE(edit([&](QWidget& parameters) {
    type_and_leave(Control(parameters, "z4"), "300");
    EXPECT_EQ(TextOf(Control(parameters, "ratio")).simplified(), "= 0.010");
  }));
  EXPECT_EQ(AccumulationFor(dialog.settings()).ratio.Value(), 1.0 / 99);
}

TEST(Syncaverage, WindowsComeBackFromThePanelButNotFromTheFile) {
  const Rig rig({.inputs = {Machine()}});
  for (const bool first_run : {true, false}) {
    RunningDialog<MainDialog> dialog;
    Panel panel;
    ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
    if (first_run) {
      ASSERT_TRUE(panel.Edit<Settings>([](Settings& s) { s.polar = s.sections = s.spectrogram_3d = s.wheel = true; }));
    }
    const auto settings = panel.Get<Settings>();
    EXPECT_TRUE(settings.wheel);
    EXPECT_THAT((std::array{settings.polar, settings.sections, settings.spectrogram_3d}), testing::Each(first_run));
  }
}

}  // namespace
}  // namespace qelora::syncaverage
