#include <QClipboard>
#include <QDir>
#include <QFile>
#include <atomic>
#include <cmath>
#include <numbers>

#include "graphs/multiscope/main_dialog.h"
#include "graphs/multiscope/result_table.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/devices/devices.h"
#include "support/home.h"
#include "support/input.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::multiscope {
namespace {

using namespace test;
using graphs::Sweep;

QELORA_INSTRUMENT_SCENARIO(multiscope, .settings_file = "multiscope01.cfg", .block_size = 492, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {392, 25}, .fitted = {420, 64});

/// The real window, with its sweep on screen to be seen.
class Scope : public RunningDialog<MainDialog> {
 public:
  const Sweep& OnScreen() const { return sweep_; }
  grid::CGridCtrl& Graph(int window) { return Control<grid::CGridCtrl>(*this, QString("graph_%1").arg(window)); }

  /// Settings that come whole, with the visible range of ±2000 and the fast update.
  void Set(const std::function<void(Settings&)>& change) {
    Settings wanted = CollectedSettings();
    std::ranges::fill(wanted.y_bottom, -2000);
    std::ranges::fill(wanted.y_height, 4000);
    wanted.update_index = 0;
    change(wanted);
    Apply(frame::ToBytes(wanted), frame::SettingsSource::kPanel);
  }

  [[nodiscard]] bool WaitForSweep() {
    const double shown_s = sweep_.end_s;
    return WaitFor([&] { return sweep_.end_s != shown_s; });
  }

  /// Returns the path.
  QString Record() {
    const QString path = ChooseFile([this] { Click(Control(*this, "record")); });
    EXPECT_TRUE(WaitFor([&] { return QFile::exists(path); }));
    return path;
  }
};

/// Within a row.
testing::AssertionResult RisesAt(const QList<float>& trace, int row) {
  for (int i = row - 1; i <= row + 1; ++i) {
    if (trace.at(i - 1) <= 0 && trace.at(i) > 0) return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << trace[row - 1] << ", " << trace[row] << " at row " << row;
}

class Multiscope : public testing::Test {
 protected:
  const RigModule first_{.inputs = {Sine(37, 1), Sine(37, 1, 90)}, .channels = {{}, {"Давление", "мм рт. ст."}}};
  /// Channel 2: channel 0 again, at half the rate.
  const RigModule second_{.serial = 4243, .rate_hz = 12'500, .inputs = {Sine(37, 1)}};
  Rig rig_{{first_, second_}};
  Client client_ = [this] {
    for (const RigModule& module : {first_, second_}) ShareStartSignal(module);
    return Client();
  }();
};

TEST_F(Multiscope, ShowsAPauseOfTheModulesAsAGapInAnUnbrokenSignal) {
  Scope scope;
  scope.Set([](Settings& s) {
    s.window_count = 2;
    ChooseChannel(s, 1, 1);
    s.interval_s = 0.5;
  });
  ASSERT_TRUE(scope.WaitForSweep());
  int missing = 0;
  const auto watch_sweeps = [&](int count) {
    for (; count > 0; --count) {
      const double before_s = scope.OnScreen().end_s;
      ASSERT_TRUE(scope.WaitForSweep());
      // On a busy computer one sweep may begin just where the last one ended.
      ASSERT_LT(scope.OnScreen().end_s - before_s, 0.5 + 1e-5) << "every moment is shown";
      const std::vector<graphs::Trace>& traces = scope.OnScreen().traces;
      for (int i = 0; i < traces[0].samples.size(); ++i) {
        // A sine and its cosine.
        const double radius = std::hypot(traces[0].samples[i], traces[1].samples[i]);
        missing += std::isnan(radius);
        ASSERT_TRUE(std::isnan(radius) || std::abs(radius - 1000) < 20) << radius << " at " << i;
      }
    }
  };
  watch_sweeps(2);
  EXPECT_EQ(missing, 0);
  rig_.Rewrite(first_);
  watch_sweeps(10);
  EXPECT_GT(missing, 0);
}

TEST_F(Multiscope, AStoppedSweepKeepsItsNameUnitAndLimits) {
  Scope scope;
  scope.Set([](Settings& s) { s.interval_s = 0.1; });
  ASSERT_TRUE(scope.WaitForSweep());
  Click(Control(scope, "stop"));
  const auto readout = [&] {
    QTest::keyClick(&scope.Graph(0), Qt::Key_T);
    return QGuiApplication::clipboard()->text();
  };
  const QString taken = readout();
  EXPECT_TRUE(taken.contains(client_.Commentary(0)));
  scope.Edit([](Settings& s) { ChooseChannel(s, 0, 1); });
  EXPECT_EQ(readout(), taken);
  Click(Control(scope, "stop"));
  EXPECT_TRUE(WaitFor([&] { return readout().contains("Давление"); }));
}

TEST_F(Multiscope, PutsTheCrossingAtTheOffset) {
  ASSERT_EQ(client_.Frequency(2), 12'500);
  client_.WaitUntil(0, 3);  // The search reaches back for two seconds, where nothing must be missing yet.
  Scope scope;
  const struct {
    int decade;
    double interval_s;
    int update_index, window, combined, rows, row;
  } cases[] = {{0, 0.1, 0, 0, 0, 2500, 625},
               {2, 1, 1, 0, 0, 250, 62},
               {0, 0.1, 0, 1, 0, 2500, 625},
               {2, 1, 0, 1, 0, 250, 62},
               {0, 0.1, 0, 1, 1, 2500, 625}};
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &test - cases);
    scope.Set([&](Settings& s) {
      s.window_count = 2;
      ChooseChannel(s, 1, 2);
      s.decade = test.decade;
      s.interval_s = test.interval_s;
      s.update_index = test.update_index;
      s.trigger_on = 1;
      s.offset_percent = 25;
      s.trigger_window = test.window;
      s.combined = test.combined;
      // A hidden graph has no say.
      if (test.combined) s.y_bottom[1] = 0;
    });
    for (int look = 0; look < 2; ++look) {
      ASSERT_TRUE(scope.WaitForSweep());
      const Sweep table = ParseTable(ReadFile(scope.Record()), 8).value();
      ASSERT_EQ(table.Length(), test.rows);
      for (const graphs::Trace& trace : table.traces) EXPECT_TRUE(RisesAt(trace.samples, test.row));
    }
  }
  EXPECT_DOUBLE_EQ(scope.Graph(0).Xfirst(), -0.025);
  EXPECT_FALSE(scope.Graph(1).isVisible());
}

TEST_F(Multiscope, TriggersTheLongestSweep) {
  Scope scope;
  scope.Set([](Settings& s) {
    s.interval_s = 100;
    s.trigger_on = 1;
    s.offset_percent = 100;
    s.level_percent = 25;
  });
  EXPECT_EQ(TextOf(Control(scope, "interval")), "5.00000");
  // By then the ring has been filled once.
  client_.WaitUntil(0, 11);
  ASSERT_TRUE(scope.WaitForSweep());
  const QList<float>& trace = scope.OnScreen().traces[0].samples;
  ASSERT_EQ(trace.size(), 125'000);
  EXPECT_NEAR(Rms(trace), 707.1, 1);
  EXPECT_NEAR(trace.back(), 495, 6);
}

TEST(MultiscopeRange, IsThatOfAChannelWithAShift) {
  const Rig rig({.inputs = {Sine(50, 1)}});
  formats::DeviceConfig device = DeviceAsItIs(1);
  device.channels = {{.id = 0, .name = "Давление", .units = "Па", .Sense = 0.001, .Shift = 30'000}};
  SaveDevicesConfig(device);
  Scope scope;
  grid::CGridCtrl& graph = scope.Graph(0);
  EXPECT_TRUE(WaitFor([&] { return std::abs(graph.Mathly() + 31'200) < 5 && std::abs(graph.Mathdy() - 2400) < 5; }))
      << graph.Mathly() << ", " << graph.Mathdy();
}

TEST(MultiscopeRange, FitsTheFirstSignalOfEachUnit) {
  const Rig rig({.inputs = {Sine(50, 1), Sine(50, 0.003)}, .channels = {{}, {.unit = "g", .sensitivity = 1}}});
  const Client keeps_the_server;
  { Scope closed_before_its_first_sweep; }
  Scope scope;
  for (const auto& [channel, peak] : {std::pair(0, 1000.0), {1, 0.003}}) {
    scope.Edit([=](Settings& s) { ChooseChannel(s, 0, channel); });
    const grid::CGridCtrl& graph = scope.Graph(0);
    EXPECT_TRUE(WaitFor([&] { return graph.Mathdy() > 2 * peak && graph.Mathdy() < 3 * peak; })) << graph.Mathdy();
  }
}

bool FitsPeak(Scope& scope, double peak) {
  return WaitFor([&] { return scope.Graph(0).Mathdy() > 2 * peak && scope.Graph(0).Mathdy() < 3 * peak; });
}

TEST(MultiscopeRange, FitsTheModulesThatComeAfterTheDemonstration) {
  const Rig rig(std::vector<RigModule>{});
  const Client keeps_the_server;
  for (const bool is_plugged : {false, true}) {
    Scope scope;
    EXPECT_TRUE(FitsPeak(scope, std::numbers::sqrt2));
    if (is_plugged) rig.Rewrite({.inputs = {Sine(50, 1)}});
    EXPECT_TRUE(!is_plugged || FitsPeak(scope, 1000));
  }
}

TEST(MultiscopeRange, FitsTheModulesThatComeAfterAnotherProgramsResult) {
  const Rig rig(std::vector<RigModule>{});
  Client client;
  const LivePublisher result("Result", 1000, [](std::int64_t n) { return n / 10 % 2 == 0 ? 1.f : -1.f; });
  client.WaitForChannel("Result");
  Scope scope;
  EXPECT_TRUE(FitsPeak(scope, 1));
  rig.Rewrite({.inputs = {Sine(50, 1)}});
  EXPECT_TRUE(FitsPeak(scope, 1000));
}

TEST(MultiscopeRange, FitsTheFirstValuesAndNoPause) {
  const Rig rig({.inputs = {Dc(0)}});
  Client client;
  std::atomic<bool> pauses = true;
  const auto signal = [&](std::int64_t n) { return pauses ? NAN : static_cast<float>(n % 2 * 1000); };
  const LivePublisher source("Source", 1000, signal, "g");
  const int channel = client.WaitForChannel("Source");
  Scope scope;
  scope.Edit([=](Settings& s) { ChooseChannel(s, 0, channel); });
  ASSERT_TRUE(scope.WaitForSweep() && scope.WaitForSweep());
  pauses = false;
  EXPECT_TRUE(WaitFor([&] { return scope.Graph(0).Mathdy() > 1000; }));
}

TEST_F(Multiscope, StandsForTwoSecondsWithoutACrossing) {
  Scope scope;
  scope.Set([](Settings& s) {
    s.interval_s = 0.1;
    s.trigger_on = 1;
  });
  ASSERT_TRUE(scope.WaitForSweep());
  // The level moves with the visible range, here above the signal.
  while (scope.Graph(0).Mathly() < -900) QTest::mouseClick(&scope.Graph(0), Qt::LeftButton, {}, {5, 40});
  double gap_s = 0;
  for (int sweep = 0; sweep < 50 && gap_s < 2; ++sweep) {
    const double before_s = scope.OnScreen().end_s;
    ASSERT_TRUE(scope.WaitForSweep());
    gap_s = scope.OnScreen().end_s - before_s;
  }
  EXPECT_GT(gap_s, 2);
  // A free sweep ends with its cycle.
  ASSERT_TRUE(scope.WaitForSweep());
  EXPECT_NEAR(std::remainder(scope.OnScreen().end_s, 0.1), 0, 1e-9);
}

TEST_F(Multiscope, ShowsItsOwnTable) {
  Scope scope;
  Choose(Control<QComboBox>(scope, "count"), 1);
  Type(Control(scope, "interval"), "0,5");
  ASSERT_TRUE(scope.WaitForSweep());
  Click(Control(scope, "stop"));
  for (const int window : {0, 1}) {
    EXPECT_LT(scope.Graph(window).Mathly(), -1000) << "a new window fits its signal";
    EXPECT_NEAR(scope.Graph(window).Mathdy(), 2400, 100);
  }
  const Sweep recorded = scope.OnScreen();
  const QString path = scope.Record();
  Choose(Control<QComboBox>(scope, "count"), 0);
  Type(Control(scope, "interval"), "2");
  EXPECT_TRUE(scope.OnScreen().traces[0].samples == recorded.traces[0].samples);
  EXPECT_EQ(scope.Graph(0).Xend(), 0.5);
  Click(Control(scope, "stop"));
  EXPECT_EQ(scope.OnScreen().Length(), 50'000);

  auto& read = Control<QPushButton>(scope, "read");
  ChooseFile([&] { Click(read); }, WriteFile(ScratchPath("cut.dtu"), ReadFile(path).left(100)));
  EXPECT_FALSE(read.isChecked());
  ChooseFile([&] { Click(read); }, path);
  client_.WaitSeconds(0, 1.2);
  EXPECT_EQ(scope.windowTitle(), "Осциллограф - чтение из файла " + QFileInfo(path).fileName());
  EXPECT_EQ(TextOf(Control(scope, "interval")), "0.50000");
  EXPECT_NEAR(scope.Graph(1).Xend(), 0.5, 1e-6);
  scope.Graph(1).SetPx(100);
  QTest::keyClick(&scope.Graph(1), Qt::Key_T);
  const QString readout = QGuiApplication::clipboard()->text();
  EXPECT_TRUE(readout.contains("Давление") && readout.contains("мм рт. ст.")) << qPrintable(readout);
  for (int row = 0; row < 12'500; ++row) {
    ASSERT_NEAR(scope.OnScreen().traces.at(1).samples.at(row), recorded.traces[1].samples[row], 0.006);
  }

  Click(read);
  EXPECT_EQ(TextOf(Control(scope, "interval")), "2.00000");
  ASSERT_TRUE(scope.WaitForSweep());
  EXPECT_EQ(scope.OnScreen().Length(), 50'000);
}

TEST_F(Multiscope, GoesOnWithoutAChannelThatIsGone) {
  Scope scope;
  scope.Set([](Settings& s) {
    s.interval_s = 0.1;
    ChooseChannel(s, 0, 2);
    s.window_count = 3;
    ChooseChannel(s, 1, 0);
    ChooseChannel(s, 2, 1);
  });
  ASSERT_TRUE(scope.WaitForSweep());
  rig_.Rewrite(first_);
  ASSERT_TRUE(WaitFor([&] { return client_.Kind(2) == dataport::ChannelKind::kGone; }));
  const double gone_s = client_.CurrentTime(0);
  ASSERT_TRUE(WaitFor([&] { return scope.OnScreen().end_s > gone_s + 0.2; }));
  const Sweep before = scope.OnScreen();
  const auto is_kept = [&](int i) { return scope.OnScreen().traces[i].samples.isSharedWith(before.traces[i].samples); };
  ASSERT_TRUE(WaitFor([&] { return !is_kept(2); }));
  EXPECT_TRUE(WaitFor([&] { return std::abs(Rms(scope.OnScreen().traces[1].samples) - 707) < 20; }));
  EXPECT_TRUE(is_kept(0));
}

TEST_F(Multiscope, KeepsTheRateOfAFirstChannelThatHasLeftTheList) {
  std::optional<LivePublisher> first(std::in_place, "slower", 1000, [](std::int64_t) { return 1.0f; });
  const int channel = client_.WaitForChannel("slower");
  Scope scope;
  scope.Set([&](Settings& s) {
    s.interval_s = 0.1;
    s.window_count = 2;
    ChooseChannel(s, 0, channel);
    ChooseChannel(s, 1, 0);
  });
  ASSERT_TRUE(scope.WaitForSweep());
  first.reset();
  client_.WaitForNoChannel("slower");
  for (int sweep = 0; sweep < 3; ++sweep) ASSERT_TRUE(scope.WaitForSweep()) << sweep;
  EXPECT_EQ(scope.OnScreen().rate_hz, 1000);
}

TEST_F(Multiscope, ShowsEachPulseRecordOnce) {
  Publisher source("Pulses", 1000);
  ASSERT_EQ(source.SetStatus(0, dataport::ChannelKind::kPulse), 0);
  const int channel = client_.WaitForChannel("Pulses");
  ASSERT_TRUE(WaitFor([&] { return client_.Kind(channel) == dataport::ChannelKind::kPulse; }));
  Scope scope;
  scope.Set([&](Settings& s) {
    s.window_count = 2;
    ChooseChannel(s, 0, channel);
    ChooseChannel(s, 1, 0);
  });
  for (const int size : {290, 57, 1200}) {
    const QList<float> record(size, size);
    ASSERT_EQ(source.PutPulse(0, client_.WaitSeconds(0, 0.1), record), 0);
    ASSERT_TRUE(WaitFor([&] { return scope.OnScreen().traces[0].samples == record; }));
    EXPECT_EQ(NumberIn(Control(scope, "interval")), size / 1000.0);
    EXPECT_TRUE(std::isnan(Rms(scope.OnScreen().traces[1].samples)));
  }
  // The last one stays, in the interval that the user then chooses, also when another program begins to publish.
  Type(Control(scope, "interval"), "0.5");
  const Publisher newcomer("Newcomer", 1000);
  ASSERT_TRUE(WaitFor([&] { return scope.channels().Names().contains("Newcomer"); }));
  client_.WaitSeconds(0, 0.5);
  EXPECT_TRUE(WaitFor([&] { return scope.OnScreen().traces[0].samples == QList<float>(500, 1200); }));
}

TEST_F(Multiscope, ARecordRunsAStoppedDisplayAlsoAfterASeek) {
  client_.Disconnect();  // A record waits for every reader.
  Scope scope;
  scope.Set([](Settings& s) { s.interval_s = 0.1; });
  Click(Control(scope, "stop"));
  LaggingRecord record(scope.port());
  ASSERT_TRUE(WaitFor([&] { return scope.channels()[0].name == "Tone1"; }));
  ASSERT_TRUE(record.PlayToEnd());
  ASSERT_TRUE(WaitFor([&] { return scope.OnScreen().end_s > 3.8; }));
  EXPECT_NEAR(Rms(scope.OnScreen().traces[0].samples), std::sqrt(0.5), 1e-3);
  record.Seek(2);
  ASSERT_TRUE(WaitFor([&] { return std::abs(scope.OnScreen().end_s - 2) < 0.2; })) << scope.OnScreen().end_s;
  EXPECT_NEAR(Rms(scope.OnScreen().traces[0].samples), std::sqrt(0.5), 1e-3);
}

TEST_F(Multiscope, FitsItsWindowsToTheHeightAndZoomsThemTogether) {
  Scope scope;
  scope.resize(900, 1000);
  Choose(Control<QComboBox>(scope, "count"), 2);
  EXPECT_EQ(Control<activex::CChanpickCtrl>(scope, "channel_2").Channel(), 2);
  const auto time_offset = [&] {
    return Control(scope, "time").mapTo(&scope, QPoint()).x() - Control(scope, "stop").mapTo(&scope, QPoint()).x();
  };
  EXPECT_TRUE(WaitFor([&] { return time_offset() == 0; }));

  grid::CGridCtrl& graph = scope.Graph(1);
  QTest::mouseClick(&graph, Qt::LeftButton, {}, {graph.width() * 5 / 8, graph.height() - 5});
  EXPECT_LT(graph.Mathdx(), 1);
  EXPECT_EQ(scope.Graph(2).Mathdx(), graph.Mathdx());
  EXPECT_FLOAT_EQ(scope.CollectedSettings().x_width, graph.Mathdx());

  scope.resize(900, 230);
  EXPECT_TRUE(WaitFor([&] { return time_offset() > 0; }));
  EXPECT_EQ(TextOf(Control(scope, "count")), "3");
  scope.resize(900, 220);
  EXPECT_TRUE(WaitForText(Control(scope, "count"), "2"));
  scope.resize(900, 230);
  Choose(Control<QComboBox>(scope, "count"), 2);
  EXPECT_EQ(TextOf(Control(scope, "count")), "2");
}

TEST_F(Multiscope, ObeysAUnitHost) {
  HostedProgram scope("multiscope");
  const auto trace = [&](int window) {
    scope.SetParam(graphs::kSendTrace, window);
    return scope.NextResult();
  };
  for (const auto& [code, value] : {std::pair(3, 12.0), {0, 9}, {1, 1}, {2, 0}, {4, 1}, {5, 0.4}, {7, 0}}) {
    scope.SetParam(code, value);
  }
  EXPECT_EQ(scope.NextResult(), std::vector{1000.0f});
  ASSERT_TRUE(WaitFor([&] { return std::abs(Rms(trace(7)) - 707) < 10; }));
  scope.SetParam(graphs::kStop);
  const std::vector<float> stopped = trace(2);
  EXPECT_TRUE(stopped == trace(1));
  client_.WaitSeconds(0, 0.5);
  EXPECT_TRUE(stopped == trace(2));

  scope.SetParam(graphs::kRecord);
  scope.SetParam(graphs::kRecord);
  const QDir results(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult));
  ASSERT_TRUE(WaitFor([&] { return QDir(results.path()).entryList({"multiscope_*.dtu"}).size() == 2; }));
  scope.SetParam(graphs::kRun);
  EXPECT_TRUE(WaitFor([&] { return stopped != trace(2); }));
}

}  // namespace
}  // namespace qelora::multiscope
