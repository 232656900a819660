#include <gmock/gmock.h>

#include <QApplication>
#include <QFile>
#include <QTest>
#include <cmath>
#include <numbers>

#include "analysis/crosslag/main_dialog.h"
#include "analysis/crosslag/parameters_dialog.h"
#include "dsp/statistics.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/floating_windows.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::crosslag {
namespace {

using namespace test;
using testing::DoubleNear;
using testing::Lt;

QELORA_INSTRUMENT_SCENARIO(crosslag, .settings_file = "crosslag01.cfg", .block_size = 54'840, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {788, 1024});

constexpr int kCountKind = 7;
constexpr int kLevelKind = 9;
constexpr int kEnvelopeKind = 10;
/// Where the delays of 0, 4 and 12 ms lie with the default N.
constexpr int kZero = 2048;
constexpr int kDirect = kZero + 100;
constexpr int kEcho = kZero + 300;

QStringList TwoPaths(double rms_v = 1) {
  return {Noise(rms_v, 1), Sum({Noise(rms_v, 1, 0.004), Noise(0.3 * rms_v, 1, 0.012)})};
}

/// The first level curve after these commands.
std::vector<float> LevelAfter(HostedProgram& host, std::initializer_list<std::pair<int, double>> commands) {
  host.SetParam(kCountKind);
  host.DropResults();
  host.NextResult(kCountKind);
  host.DropResults();
  for (const auto& [code, value] : commands) host.SetParam(code, value);
  host.SetParam(kLevelKind);
  return host.NextResult(kLevelKind);
}

TEST(Crosslag, FindsTwoPathsAndCompensatesTheFirst) {
  const Rig rig({.inputs = TwoPaths()});
  HostedProgram host("crosslag");
  EXPECT_EQ(host.NextResult(kCountKind), std::vector<float>{4096});
  const std::vector<float> level = LevelAfter(host, {{1, 1}});
  EXPECT_NEAR(level.at(kDirect), 1e6, 0.05e6) << "in the first average after the change of channel";
  EXPECT_NEAR(level.at(kEcho), 0.3e6, 0.04e6);

  const QString path = ScratchPath("table.dtu");
  host.SetText(16, path);
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(path); }));
  EXPECT_THAT(PythonNumbers(R"(
import sys, numpy as np
lines = open(sys.argv[1], encoding="utf-8-sig").read().splitlines()
assert lines[3] == "Длительность - от -81.92мс до 81.92мс.  Временное разрешение - 0.04мс."
assert lines[6:8] == ["Частота\tУровень", "мс\tmV*mV"]
delay, level = np.loadtxt(lines[8:]).T
print(delay[0], delay[-1], delay[level.argmax()], level.max()))",
                            {path}),
              testing::ElementsAre(-81.92, 81.88, 4, DoubleNear(1e6, 0.05e6)));
  host.SetText(16, ScratchPath("here") + "/missing/a.dtu");
  EXPECT_TRUE(WaitFor([] { return CountInJournal("Не удалось записать файл") == 1; }));

  const std::vector<float> compensated = LevelAfter(host, {{12, 1}});
  EXPECT_LT(std::abs(compensated.at(kDirect)), 0.02e6);
  EXPECT_NEAR(compensated.at(kEcho), 0.29e6, 0.04e6);
}

TEST(Crosslag, EitherFilterFindsTheDelayUnderACommonTone) {
  const QString tone = Sine(440, 1);
  const Rig rig({.inputs = {tone, Sum({tone, Noise(0.3, 1)}), Sum({tone, Noise(0.3, 1, 0.004)})}});
  HostedProgram host("crosslag");
  host.NextResult(kCountKind);  // The first average begins before the histories are full.
  const std::vector<float> cosine = LevelAfter(host, {});
  ASSERT_EQ(cosine.size(), 4096u);
  for (int point = 0; point < 4096; point += 7) {
    ASSERT_NEAR(cosine[point], 0.5e6 * std::cos(2 * std::numbers::pi * 440 * (point - kZero) / 25'000), 2500) << point;
  }
  host.SetParam(kEnvelopeKind, 1);
  EXPECT_THAT(host.NextResult(kEnvelopeKind), testing::Each(testing::FloatNear(0.5e6, 2500)));

  for (std::vector<float> level :
       {LevelAfter(host, {{0, 1}, {1, 2}, {13, 1}}), LevelAfter(host, {{13, 0}, {5, 880}, {4, 1}})}) {
    EXPECT_NEAR(std::exchange(level.at(kDirect), 0), 0.085e6, 0.015e6);
    EXPECT_LT(dsp::MinMax(level).Peak(), 0.02e6);
  }
}

TEST(Crosslag, FindsDelaysBeyondTheRingAndAtALowDecade) {
  const auto tones = [](double delay_s) {
    QStringList terms;
    for (const double hz : {1.0, 2.3, 3.7, 4.9, 6.1, 7.9, 9.0}) terms << Sine(hz, 0.5, -360 * hz * delay_s);
    return Sum(terms);
  };
  const Rig rig({.inputs = TwoPaths() + QStringList{tones(0), tones(0.4)}});
  HostedProgram longest("crosslag"), slowest("crosslag");
  LevelAfter(longest, {{1, 1}, {11, 1e6}});
  LevelAfter(slowest, {{0, 2}, {1, 3}, {11, 128}, {2, 0.5}, {3, 3}});

  EXPECT_TRUE(slowest.WaitForValue(7 * 0.125e6, 0.05e6, kLevelKind, 32 + 10));
  EXPECT_EQ(dsp::Maximum(slowest.NextResult(kLevelKind)).index, 32 + 10u);
  EXPECT_TRUE(longest.WaitForValue(1e6, 0.05e6, kLevelKind, 131'072 + 100));
  EXPECT_EQ(dsp::Maximum(longest.NextResult(kLevelKind)).index, 131'072 + 100u);
}

TEST(Crosslag, ALongBlockIsReadInStepsThatAFasterSecondChannelCanDeliver) {
  const Rig rig(
      {{.rate_hz = 50'000, .inputs = {Sine(100, 1)}}, {.serial = 7, .rate_hz = 250'000, .inputs = {Sine(100, 1)}}});
  HostedProgram host("crosslag");
  EXPECT_EQ(LevelAfter(host, {{1, 1}, {11, 262'144}}).size(), 131'072u);
}

TEST(Crosslag, PlaybackStartsTheAnalysisAndASeekShowsTheAverageBeforeItsTarget) {
  const Rig rig({.inputs = TwoPaths()});
  RunningDialog<MainDialog> dialog;
  LaggingRecord record(dialog.port());
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().endsWith("Tone1*Tone1"); }));
  dialog.Edit([](Settings& s) {
    s.channels[1] = 1;
    s.channel_ids[1] = frame::kUnknownChannelId;
    s.averaging_s = 0.5;
    s.correlogram = true;
  });
  Click(Control(dialog, "stop"));
  const auto& rows = Control<activex::SpectrogramView>(ShownWindow("Коррелограмма - "), "view");
  const auto shows_lag = [&](double degrees) {
    constexpr int kDelay = 6;  // 86.4° of the tone.
    const double level = std::cos((86.4 - degrees) * std::numbers::pi / 180) / 2;
    return WaitFor([&] { return std::abs(rows.Cell(kZero + kDelay, rows.Rows() - 1) - level) < 0.002; });
  };
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(shows_lag(90));
  record.Seek(1.5);
  EXPECT_TRUE(shows_lag(30));
}

TEST(Crosslag, TheWorkerRefillsAfterAGapAndCorrelatesOnlyWholeHistories) {
  const Rig rig({.inputs = TwoPaths()});
  Client client;
  Worker worker(client, {.length = 32'768, .rate_hz = 25'000}, 0, 0.1);
  const double origin_s = client.OriginTime(0);
  const auto process = [&](double age_s, bool continues, double scale_start_s = 0) {
    const double end_s = origin_s + age_s;
    return worker.Process({.samples = {client.ReadAt(0, end_s, 2500), client.ReadAt(1, end_s, 2500)},
                           .channels = {0, 1},
                           .shape = {25'000, 2500, 0.1, 2500},
                           .end_s = end_s,
                           .end = std::llround(end_s * 25'000),
                           .continues = continues,
                           .scale_start_s = scale_start_s});
  };
  EXPECT_FALSE(process(1.2, false));
  EXPECT_FALSE(process(1.3, true));
  EXPECT_NEAR(worker.SecondsToFill(), 32'768 / 25'000.0 - 1.3, 1e-9);
  const Estimate slid = process(1.4, true).value();
  process(1.6, false);
  EXPECT_EQ(process(1.4, false).value().curves.level, slid.curves.level);

  // The channels got another unit half a second after their start.
  EXPECT_FALSE(process(1.5, false, origin_s + 0.5));
  EXPECT_NEAR(worker.SecondsToFill(), 32'768 / 25'000.0 - 1, 1e-4);
}

TEST(Crosslag, APauseOfTheModulesFalsifiesNoCurveAndAChangedListDelaysNone) {
  const Rig rig({.inputs = TwoPaths(), .dac_outputs = 1});
  HostedProgram host("crosslag");
  LevelAfter(host, {{1, 1}, {11, 65'536}, {2, 0.1}});
  const auto expect_true_curve = [&] { EXPECT_NEAR(host.NextResult(kLevelKind).at(16'384 + 100), 1e6, 0.05e6); };
  Client client;
  const Publisher other("Other", 1000);
  host.DropResults();
  const double listed_s = client.CurrentTime(0);
  for (int curve = 0; curve < 5; ++curve) expect_true_curve();
  EXPECT_LT(client.CurrentTime(0) - listed_s, 1.5);
  ASSERT_EQ(client.ConnectDac(0), 0);
  host.DropResults();
  for (int curve = 0; curve < 10; ++curve) expect_true_curve();
}

TEST(Crosslag, TheLevelsFitEachPairOfChannels) {
  const Rig rig({.inputs = {Sine(440, 1), Sine(440, 0.01)}});
  RunningDialog<MainDialog> dialog;
  auto& chart = Control<glchart::CGlchartCtrl>(dialog, "chart");
  // The product of the two peaks, halved, goes up and down.
  EXPECT_TRUE(WaitFor([&] { return chart.Mathdy() > 1e6 && chart.Mathdy() < 1.5e6; }));
  dialog.Edit([&](Settings& s) {
    s.channels[1] = 1;
    s.channel_ids[1] = dialog.channels()[1].id;
  });
  EXPECT_TRUE(WaitFor([&] { return chart.Mathdy() > 1e4 && chart.Mathdy() < 1.5e4; }));

  Click(Control(dialog, "stop"));
  dialog.Edit([](Settings& s) { s.channels = {1, 0}; });
  EXPECT_TRUE(InModalDialog([&] { Click(Control(dialog, "save")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), frame::kNoResultToSaveText); }));
}

TEST(Crosslag, SaysThatAChannelIsAwayAlsoInWhatItSavesThen) {
  const Rig rig({.inputs = {Sine(440, 1), Sine(440, 1)}});
  const Publisher keeps_the_inputs_listed("Other", 1000);
  RunningDialog<MainDialog> dialog;
  auto& chart = Control<glchart::CGlchartCtrl>(dialog, "chart");
  ASSERT_TRUE(WaitFor([&] { return chart.Mathdy() > 1e6 && chart.Mathdy() < 1.5e6; }));
  rig.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return dialog.windowTitle().endsWith(" (отключен)"); }));
  const QStringList lines = platform::ReadTextLines(SaveFrom(dialog, "table.dtu")).value();
  EXPECT_EQ(lines[1].count(" (отключен)"), 2) << lines[1].toStdString();
}

TEST(Crosslag, DrawsCorrelogramsAndFreezesTheMaximumAndTheMean) {
  const Rig rig({.inputs = TwoPaths()});
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitFor([&] { return dialog.port().CurrentTime(0) - dialog.port().OriginTime(0) > 1.5; }));
  ASSERT_TRUE(InModalDialog(
      [&] { QTest::keyClick(&dialog, Qt::Key_Escape); },
      [](QWidget& parameters) {
        Choose(Control<QComboBox>(parameters, "channel2"), 1);
        for (const char* name : {"correlogram", "correlogram_3d", "maximum", "mean", "envelope", "distance"})
          Click(Control(parameters, name));
        Type(Control(parameters, "interval"), "5");
      }));
  ASSERT_EQ(dialog.settings().interval_s, 10);
  ASSERT_TRUE(WaitForText(Control(dialog, "elapsed"), "Ин= 10.0 с"));
  QWidget& flat = ShownWindow("Коррелограмма - ");
  QWidget& relief = ShownWindow("3D-коррелограмма - ");
  const QStringList files{SaveFrom(flat, "flat.gru"), SaveFrom(relief, "relief.gru")};

  rig.Rewrite({.inputs = TwoPaths(1.5)});
  const auto& rows = Control<activex::SpectrogramView>(flat, "view");
  ASSERT_TRUE(WaitFor([&] { return rows.Cell(kDirect, rows.Rows() - 1) > 2e6; }));
  EXPECT_THAT(PythonNumbers(R"(
import sys, numpy as np
delay, level, maximum, mean, envelope = np.loadtxt(sys.argv[3], skiprows=8, encoding="utf-8-sig")[2148]
print(min(level, envelope) > 2e6 and 1 or 0, mean, maximum - mean)
for path in sys.argv[1:3]:
    data = open(path, "rb").read()
    columns, rows = np.frombuffer(data, "<u4", 2, offset=8).tolist()
    cells = np.frombuffer(data, "<f4", offset=len(data) - 4 * columns * rows).reshape(rows, columns)
    x = np.linspace(*np.frombuffer(data, "<f8", 2, offset=16), columns)
    print(min(rows, 10), abs(x[cells.argmax(axis=1)] - 0.66).max()))",
                            files + QStringList{SaveFrom(dialog, "table.dtu")}),
              testing::ElementsAre(1, DoubleNear(1e6, 0.03e6), testing::AllOf(testing::Gt(0), Lt(0.1e6)), 10, Lt(1e-6),
                                   10, Lt(1e-6)));

  QTest::keyClick(&flat, Qt::Key_Return);
  EXPECT_TRUE(dialog.settings().correlogram) << "Enter closes no window";
  EXPECT_FALSE(rows.Row(rows.Rows() - 5).empty()) << "nor does it empty one";
  Type(Control(flat, "interval"), "120");
  EXPECT_EQ(rows.Rows(), 120);

  Click(Control(dialog, "start"));
  EXPECT_EQ(TextOf(Control(dialog, "elapsed")), "");
  dialog.Edit([](Settings& settings) { settings.length = kLongestBlock; });
  Type(Control(relief, "interval"), "1,5");
  EXPECT_EQ(TextOf(Control(relief, "interval")), "10.0");
  EXPECT_EQ(TextOf(Control(flat, "interval")), "38.0") << "as many rows as ten million cells allow";
}

TEST(Crosslag, EnterSavesTheSettings) {
  const Rig rig({.inputs = TwoPaths()});
  {
    RunningDialog<MainDialog> dialog;
    dialog.Edit([](Settings& settings) { settings.length = 1000; });
    QTest::keyClick(&Control(dialog, "start"), Qt::Key_Return);
    EXPECT_TRUE(dialog.IsClosing());
  }
  EXPECT_EQ(RunningDialog<MainDialog>().settings().length, 512);
}

TEST(CrosslagDialog, EachDurationGivesItsOwnLengthAndTheEdgesFollowTheRange) {
  ParametersDialog dialog({.upper_edge_hz = 9000, .lower_edge_hz = 3000},
                          frame::ChannelList({frame::ChannelInfo{.rate_hz = 48'000}}), nullptr);
  auto& durations = Control<QComboBox>(dialog, "duration");
  ASSERT_EQ(durations.count(), 12);
  EXPECT_EQ(durations.currentText(), "85.3333");
  for (int position = 0; position < 12; ++position) {
    durations.setCurrentIndex(position);
    EXPECT_EQ(dialog.Result().length, 256 << position);
  }
  Control<QComboBox>(dialog, "range").setCurrentIndex(1);
  EXPECT_EQ(durations.currentText(), "54613.3");
  EXPECT_EQ(dialog.Result().upper_edge_hz, 2400);
  EXPECT_EQ(dialog.Result().lower_edge_hz, 2400);
}

}  // namespace
}  // namespace qelora::crosslag
