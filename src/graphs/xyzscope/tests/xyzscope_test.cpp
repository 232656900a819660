#include <QMessageBox>
#include <QTest>
#include <atomic>
#include <cmath>
#include <cstring>
#include <numbers>

#include "frame/entry_guard.h"
#include "graphs/xyzscope/main_dialog.h"
#include "platform/numbers.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/picture.h"
#include "support/rig.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::xyzscope {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(xyzscope, .settings_file = "xyzscope01.cfg", .block_size = 384, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {344, 9}, .fitted = {356, 24});

TEST(Plot, FitsWhatTheViewShows) {
  const graphs::Sweep sweep{.traces = {{{.name = "a"}, {-1, 1, 0, 0.5}}, {.samples = {3, 3, 3, 3}}, {.samples = {7}}}};
  Plot plot;
  plot.SetTimeBase({4, 1, 4}, true);
  const auto fit = [&](int view) {
    for (int axis = 0; axis < kAxes; ++axis) plot.SetRange(axis, {});
    plot.SetView(view);
    plot.AutoScaleView(sweep);
  };
  fit(3);
  EXPECT_FLOAT_EQ(plot.MathLX(), -1.22f);
  EXPECT_FLOAT_EQ(plot.MathDX(), 2.42f);
  EXPECT_FLOAT_EQ(plot.MathDY(), 0.121f);
  EXPECT_EQ(plot.MathDZSignal(), 200);
  fit(9);
  EXPECT_EQ(plot.MathDX(), 200);
  plot.SetMathLZ(0.5);
  plot.SetMathDZ(0.5);
  fit(0);
  EXPECT_FLOAT_EQ(plot.MathDX(), 0.605f);
  EXPECT_EQ(plot.AxesText(sweep), "( a | t )");
}

TEST(Plot, CoversTheRangeOfAChannelWithAShift) {
  Plot plot;
  plot.ShowSweep({.traces = {{.channel = {.max_level = 100, .min_level = 0.1, .middle = -1000}}, {}, {}}});
  EXPECT_EQ(plot.UporXNis(), -1100);
  EXPECT_EQ(plot.UporXVerh(), -900);
}

class Xyzscope : public testing::Test {
 protected:
  /// Z is X again, on a module of twice the rate.
  const std::vector<RigModule> modules_{{.inputs = {Sine(50, 1, 90), Sine(50, 1)}},
                                        {.serial = 4243, .rate_hz = 50'000, .inputs = {Sine(50, 1, 90)}}};
  Rig rig_{modules_};
  Client client_ = [this] {
    for (const RigModule& module : modules_) ShareStartSignal(module);
    return Client();
  }();
};

TEST_F(Xyzscope, AnIntervalWithItsUnitIsRefusedAloud) {
  frame::EntryGuard guard;
  qApp->installEventFilter(&guard);
  RunningDialog<MainDialog> scope;
  ASSERT_TRUE(QTest::qWaitForWindowActive(&scope));
  Retype(Control(scope, "interval"), "2 s");
  QTest::keyClick(&Control(scope, "interval"), Qt::Key_Escape);
  EXPECT_TRUE(scope.findChild<QMessageBox*>()) << "Escape would take it";
  delete scope.findChild<QMessageBox*>();

  Retype(Control(scope, "interval"), "2 s");
  const QWidget& apply = Control(scope, "apply");
  QTest::mouseClick(scope.windowHandle(), Qt::LeftButton, {}, apply.mapTo(&scope, apply.rect().center()));
  EXPECT_TRUE(scope.findChild<QMessageBox*>());
}

TEST_F(Xyzscope, DrawsAndRecordsACircle) {
  client_.WaitUntil(0, 1.2);
  RunningDialog<MainDialog> scope;
  EXPECT_EQ(ReadFile(pathctl::ConfigPath(QString::asprintf("xyzscope%02d.cfg", scope.InstanceNumber()))).size(), 384);
  auto& chart = Control<xychart::CXychartCtrl>(scope, "chart");
  for (const QString typed : {"1,5", "1.5.2"}) {
    Type(Control(scope, "interval"), typed);
    EXPECT_EQ(TextOf(Control(scope, "interval")), "1.500");
  }
  Type(Control(scope, "interval"), "0.1");
  ASSERT_TRUE(WaitFor([&] { return chart.CurNumPoints() == 2500; }));
  EXPECT_TRUE(
      WaitFor([&] { return std::abs(chart.MathDX() - 2420) < 5 && std::abs(chart.MathDZSignal() - 2420) < 5; }));
  Click(Control(scope, "stop"));
  EXPECT_EQ(TextOf(Control(scope, "stop")), "Старт");
  // It is for the sweeps after this one.
  Type(Control(scope, "interval"), "0.2");

  const QString title = scope.windowTitle();
  scope.Edit([](Settings& s) {
    s.channels[0] = 1;
    s.channel_ids[0] = frame::kUnknownChannelId;
  });
  EXPECT_EQ(scope.windowTitle(), title) << "a stopped sweep keeps its names";
  Click(Control(scope, "square"));
  chart.SetClrGrfBeg(0x0000FF);
  chart.SetClrGrfEnd(0x0000FF);
  const QRect figure = RedBounds(chart.grab().toImage());
  EXPECT_GT(figure.height(), chart.height() / 2);
  EXPECT_NEAR(figure.width(), figure.height(), 3);

  const QString path = ChooseFile([&] { Click(Control(scope, "record")); });
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(path); }));
  const QStringList lines = *platform::ReadTextLines(path);
  ASSERT_EQ(lines.size(), 8 + 2500);
  EXPECT_FALSE(ReadFile(path).startsWith("\xEF\xBB\xBF"));
  EXPECT_EQ(lines[1], client_.Commentary(0) + '+' + client_.Commentary(1) + '+' + client_.Commentary(2));
  EXPECT_EQ(lines[2], QFileInfo(path).fileName());
  EXPECT_EQ(lines[3], "Частотный диапазон - от 0Гц до 12500.000000Гц");
  EXPECT_TRUE(lines[9].startsWith("0.000040\t"));
  for (const QString& line : lines.mid(8)) {
    const std::vector<double> row = platform::LeadingNumbers(line);
    ASSERT_NEAR(std::hypot(row.at(1), row.at(2)), 1000, 1);
    ASSERT_NEAR(row.at(3), row[1], 10);
  }

  // As the chart's own sheet does.
  chart.SetTypeCoord(9);
  EXPECT_TRUE(WaitForText(Control(scope, "view"), "XZT"));
  EXPECT_EQ(scope.windowTitle(),
            "XYZ-Осциллограф - ( " + client_.Commentary(0) + " | " + client_.Commentary(2) + " | t )");

  emit scope.port().StartFile(0);
  emit scope.port().StartFile(0);
  EXPECT_EQ(TextOf(Control(scope, "stop")), "Стоп");
  EXPECT_TRUE(WaitFor([&] { return chart.CurNumPoints() == 5000; }));
}

TEST(XyzscopeRanges, FitTheFirstSignalOfEachUnit) {
  const Rig rig({.inputs = {Sine(50, 1), Sine(50, 0.003)}, .channels = {{}, {.unit = "g", .sensitivity = 1}}});
  const Client keeps_the_server;
  { RunningDialog<MainDialog> closed_before_its_first_sweep; }
  RunningDialog<MainDialog> scope;
  const auto& chart = Control<xychart::CXychartCtrl>(scope, "chart");
  for (const auto& [channel, peak] : {std::pair(0, 1000.0), {1, 0.003}}) {
    scope.Edit([=](Settings& s) {
      s.channels[0] = channel;
      s.channel_ids[0] = frame::kUnknownChannelId;
    });
    EXPECT_TRUE(WaitFor([&] { return chart.MathDX() > 2 * peak && chart.MathDX() < 3 * peak; })) << chart.MathDX();
  }
}

TEST(XyzscopeRanges, FitTheModulesThatComeAfterTheDemonstration) {
  const Rig rig(std::vector<RigModule>{});
  RunningDialog<MainDialog> scope;
  const auto& chart = Control<xychart::CXychartCtrl>(scope, "chart");
  ASSERT_TRUE(WaitFor([&] { return chart.MathDX() < 10; }));
  rig.Rewrite({.inputs = {Sine(50, 1), Sine(50, 1)}});
  EXPECT_TRUE(WaitFor([&] { return chart.MathDX() > 2000; }));
}

TEST(XyzscopeRanges, FitTheFirstValuesOfAChannelThatBeginsLater) {
  const Rig rig({.inputs = {Sine(50, 1), Sine(50, 1)}});
  Client client;
  std::atomic<bool> pauses = true;
  const auto signal = [&](std::int64_t n) { return pauses ? NAN : static_cast<float>(n % 2 * 1000); };
  const LivePublisher source("Source", 1000, signal);
  const int channel = client.WaitForChannel("Source");
  RunningDialog<MainDialog> scope;
  const auto& chart = Control<xychart::CXychartCtrl>(scope, "chart");
  scope.Edit([=](Settings& s) {
    s.channels[2] = channel;
    s.channel_ids[2] = frame::kUnknownChannelId;
  });
  ASSERT_TRUE(WaitFor([&] { return chart.MathDX() > 2000; }));
  pauses = false;
  EXPECT_TRUE(WaitFor([&] { return chart.MathDZSignal() > 1000; }));
}

TEST(XyzscopeRates, AreSimultaneousInEveryDecade) {
  // Y is interpolated from a faster decade than that of X, and Z is taken from one as it is.
  const QStringList tone{Sine(3, 1)};
  const std::vector<RigModule> modules{{.inputs = tone},
                                       {.serial = 4243, .rate_hz = 12'500, .inputs = tone},
                                       {.serial = 4244, .rate_hz = 2500, .inputs = tone}};
  const Rig rig(modules);
  for (const RigModule& module : modules) ShareStartSignal(module);
  Client client;
  ASSERT_EQ(client.Frequency(2), 2500);
  client.WaitUntil(0, 2);
  struct Scope : RunningDialog<MainDialog> {
    using MainDialog::sweep_;
  } scope;
  for (const int decade : {1, 2}) {
    scope.Edit([&](Settings& s) {
      s.decade = decade;
      s.interval_s = 0.4;
    });
    const std::vector<graphs::Trace>& traces = scope.sweep_.traces;
    ASSERT_TRUE(WaitFor([&] { return Rms(traces[0].samples) > 600; }));
    // What the tone moves by in one sample: each ring has its own grid.
    const double tolerance = 1 + 2 * std::numbers::pi * 3 * 1000 / scope.sweep_.rate_hz;
    for (int row = 0; row < scope.sweep_.Length(); ++row) {
      ASSERT_NEAR(traces[1].samples[row], traces[0].samples[row], tolerance) << decade;
      ASSERT_NEAR(traces[2].samples[row], traces[0].samples[row], tolerance) << decade;
    }
  }
}

TEST_F(Xyzscope, DoesNotWaitForAChannelThatItDoesNotShow) {
  std::optional<test::Publisher> silent(std::in_place, "silent", 1000);
  silent->Append(std::vector<float>(100));
  const int channel = client_.WaitForChannel("silent");
  client_.WaitUntil(0, 3);
  struct Scope : RunningDialog<MainDialog> {
    using MainDialog::sweep_;
  } scope;
  const std::vector<graphs::Trace>& traces = scope.sweep_.traces;
  // XY without Z, and YZ without X, whose rate it keeps.
  for (const auto& [view, hidden] : {std::pair(3, 2), {5, 0}}) {
    scope.Edit([&](Settings& s) {
      s.view = view;
      s.interval_s = 0.1;
      for (int axis = 0; axis < kAxes; ++axis) {
        s.channels[axis] = axis == hidden ? channel : axis % 2;
        s.channel_ids[axis] = frame::kUnknownChannelId;
      }
    });
    const QList<float> before = traces[1].samples;
    ASSERT_TRUE(WaitFor([&] { return std::abs(Rms(traces[1].samples) - 707) < 5 && traces[1].samples != before; }));
    EXPECT_TRUE(std::isnan(Rms(traces[hidden].samples)));
  }
  silent.reset();
  client_.WaitForNoChannel("silent");
  for (int sweep = 0; sweep < 3; ++sweep) {
    const QList<float> before = traces[1].samples;
    ASSERT_TRUE(WaitFor([&] { return traces[1].samples != before; })) << sweep;
  }
}

TEST_F(Xyzscope, FollowsTheNameOfAChannel) {
  LivePublisher source("first name", 1000, [](std::int64_t n) { return n % 2; });
  const int channel = client_.WaitForChannel("first name");
  RunningDialog<MainDialog> scope;
  scope.Edit([&](Settings& s) {
    s.channels[1] = channel;
    s.channel_ids[1] = frame::kUnknownChannelId;
  });
  const auto has_in_title = [&](const QString& name) {
    return WaitFor([&] { return scope.windowTitle().contains(name); }, std::chrono::seconds(10));
  };
  EXPECT_TRUE(has_in_title("first name"));
  source.VrtChnInfo(0, "second name", "mV", 1000, 10'000, 1, 0.001f);
  EXPECT_TRUE(has_in_title("second name")) << scope.windowTitle().toStdString();
}

TEST_F(Xyzscope, ShortensTheIntervalToWhatTheRingsDeliver) {
  HostedProgram scope("xyzscope");
  const auto length = [&] {
    scope.SetParam(graphs::kSendLength);
    return scope.NextResult().at(0);
  };
  scope.SetParam(2, 0);
  scope.SetParam(graphs::kSetInterval, 20);
  EXPECT_EQ(length(), 125'000);
  scope.SetParam(graphs::kSetDecade, 9);
  scope.SetParam(graphs::kSetInterval, 0);
  EXPECT_EQ(length(), 2);

  scope.SetParam(graphs::kSetDecade, 1);
  scope.SetParam(graphs::kSetInterval, 60);
  EXPECT_EQ(length(), 45'000);
  scope.SetParam(2, 99);
  constexpr int kShortened = 22'500 - 24;  // The band-limited signal needs neighbours on both sides.
  ASSERT_EQ(length(), kShortened);
  EXPECT_TRUE(WaitFor([&] {
    scope.SetParam(graphs::kSendTrace, 5);
    const std::vector<float> y = scope.NextResult();
    return y.size() == kShortened && std::abs(Rms(std::span(y).last(500)) - 707.1) < 2;
  }));
}

TEST_F(Xyzscope, TellsWhenThereIsNothingToWriteOrNoWayTo) {
  struct Scope : RunningDialog<MainDialog> {
    using RunningDialog::sweep_;
  } scope;
  EXPECT_TRUE(InModalDialog([&] { Click(Control(scope, "record")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));
  ASSERT_TRUE(WaitFor([&] { return scope.sweep_.HasValues(); }));

  QString message;
  QTimer watch;
  watch.callOnTimeout([&] {
    if (auto* box = scope.findChild<QMessageBox*>(QString(), Qt::FindDirectChildrenOnly)) {
      message = box->text();
      box->accept();
    }
  });
  watch.start(10);
  ChooseFile([&] { Click(Control(scope, "record")); }, "/dev/null/report.dtu");
  EXPECT_TRUE(WaitFor([&] { return !message.isEmpty(); }));
  EXPECT_EQ(message, QString("Не удалось записать файл /dev/null/report.dtu: ") + std::strerror(ENOTDIR));
}

}  // namespace
}  // namespace qelora::xyzscope
