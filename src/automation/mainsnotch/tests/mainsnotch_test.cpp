#include <gmock/gmock.h>

#include <QClipboard>
#include <QFile>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTest>
#include <cmath>
#include <complex>
#include <csignal>

#include "automation/mainsnotch/main_dialog.h"
#include "dsp/statistics.h"
#include "dsp/window.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::mainsnotch {
namespace {

using namespace test;

QELORA_INSTRUMENT_SCENARIO(mainsnotch, .settings_file = "mainsnotch01.cfg", .block_size = 624, .copy_data_code = 1,
                           .family = frame::Family::kOlder, .probe = {616, 3});

/// The peak of one tone among others.
double AmplitudeAt(std::span<const float> signal, double cycles_per_sample) {
  std::complex<double> sum;
  for (std::size_t i = 0; i < signal.size(); ++i) {
    const double weight = dsp::WindowWeight(dsp::WindowKind::kHann, i, signal.size());
    sum += weight * signal[i] * std::polar(1.0, 2 * std::numbers::pi * cycles_per_sample * i);
  }
  return 4 * std::abs(sum) / signal.size();
}

TEST(Notch, FindsAndRemovesTheMainsAtOddAndHighRatesAndLeavesAMeanFarAboveThem) {
  constexpr double kMean = 300'000;
  const struct {
    double rate_hz, mains_hz;
    std::size_t steps;
  } cases[] = {{7265.625, 49.7, 20}, {1007, 50.2, 50}, {200'000, 49.9, 10}, {1'000'000, 50.1, 20}};
  for (const auto& [rate_hz, mains_hz, steps] : cases) {
    SCOPED_TRACE(rate_hz);
    const std::size_t length = std::min(5 * rate_hz, 125'000.0), step = rate_hz / 10;
    const std::vector<float> signal = SineBlock(length + steps * step, mains_hz / rate_hz, 1000, 40, kMean);
    Notch notch(rate_hz, length, step);
    std::vector<float> block;
    std::optional<Mains> mains;
    for (std::size_t i = 0; i < steps; ++i) {
      block.assign(signal.begin() + i * step, signal.begin() + i * step + length);
      mains = notch.Clean(block, {100, 0.5});
    }
    EXPECT_NEAR(mains.value().frequency_hz, mains_hz, 0.003);
    EXPECT_NEAR(mains->amplitude, 1000, 5);
    for (const float sample : notch.NewPart(block)) ASSERT_NEAR(sample, kMean, rate_hz < 2000 ? 20 : 5);
  }
}

TEST(Notch, CleansAgainOnceFrequencyAndShapeAreKnownAfterAGap) {
  constexpr double kMainsHz = 49.7;
  const struct {
    double rate_hz, averaging_s;
    int cleaned_from;  ///< The step, of which the first holds the gap.
  } cases[] = {{1007, 1, 11}, {25'000, 0.5, 5}, {58'125, 0.2, 6}, {1'000'000, 0.5, 3}};
  for (const auto& [rate_hz, averaging_s, cleaned_from] : cases) {
    SCOPED_TRACE(rate_hz);
    const std::size_t length = std::min(5 * rate_hz, 125'000.0), step = rate_hz / 10;
    std::vector<float> signal = SineBlock(length + 20 * step, kMainsHz / rate_hz);
    signal[length - 1] = NAN;
    Notch notch(rate_hz, length, step);
    for (int i = 0; i < 20; ++i) {
      std::vector<float> block(signal.begin() + i * step, signal.begin() + i * step + length);
      const std::optional<Mains> mains = notch.Clean(block, {50, averaging_s});
      ASSERT_EQ(mains.has_value(), i >= cleaned_from) << i;
      if (!mains) continue;
      EXPECT_NEAR(mains->frequency_hz, kMainsHz, 0.005);
      EXPECT_LT(dsp::MinMax(notch.NewPart(block)).Peak(), rate_hz < 2000 ? 0.02 : 0.01) << i;
    }
  }
}

TEST(Mainsnotch, RemovesMainsOffItsNominalFrequencyUndisturbedByOtherPrograms) {
  const Rig rig({.bits = 32, .inputs = {Sum({Sine(50.2, 1), Sine(150.6, 0.3), Sine(330, 0.1)})}});
  Client client;
  RunningDialog<MainDialog> window;
  Choose(Control<QComboBox>(window, "frequency_length"), 2);
  Choose(Control<QComboBox>(window, "averaging_length"), 3);
  const int cleaned = client.WaitForChannel("Фильтр 50 Гц" + client.Commentary(0));
  client.WaitUntil(cleaned, client.CurrentTime(0) + 6.5);
  const Publisher other("Other", 1000);

  const std::vector<float> signal = client.ReadNext(cleaned, 50'000);
  EXPECT_LT(AmplitudeAt(signal, 50.2 / 25'000), 1);
  EXPECT_LT(AmplitudeAt(signal, 150.6 / 25'000), 0.3);
  EXPECT_NEAR(AmplitudeAt(signal, 330.0 / 25'000), 100, 1);
  EXPECT_NEAR(NumberIn(Control(window, "frequency")).value(), 50.2, 0.001);
  EXPECT_NEAR(NumberIn(Control(window, "amplitude")).value(), 1000, 5);

  Choose(Control<QComboBox>(window, "frequency_length"), 0);
  client.WaitSeconds(cleaned, 0.5);
  EXPECT_NEAR(NumberIn(Control(window, "amplitude")).value(), 1000, 5);
}

TEST(Mainsnotch, PublishesAndShowsNoMainsAfterAPauseOfTheModules) {
  const Rig rig({.inputs = {Sine(50.2, 1)}, .dac_outputs = 1});
  Client client;
  RunningDialog<MainDialog> window;
  const QString name = "Фильтр 50 Гц" + client.Commentary(0);
  constexpr int kLength = 37'500;
  ASSERT_TRUE(client.WaitForLevel(name, kLength, 0, 5)) << "Its beginning is missing too.";
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  std::vector<float> signal;
  EXPECT_TRUE(WaitFor([&] {
    const int cleaned = client.WaitForChannel(name);
    signal = client.ReadAt(cleaned, client.CurrentTime(cleaned), kLength);
    return dsp::HasNan(signal) && !std::isnan(signal.back());
  }));
  EXPECT_TRUE(std::ranges::none_of(signal, [](float mv) { return std::abs(mv) > 5; }));
  ASSERT_TRUE(WaitFor([&] { return NumberIn(Control(window, "frequency")).has_value(); }));
  EXPECT_NEAR(NumberIn(Control(window, "frequency")).value(), 50.2, 0.003);
  QTest::keyClick(&Control(window, "chart"), Qt::Key_N);
  EXPECT_THAT(QGuiApplication::clipboard()->text().toStdString(),
              testing::ContainsRegex("\t50.[12][^\n]+\n[^\t]+\tnan\t\n([^\t]+\tnan\t\n)*[^\t]+\t50.[12]"))
      << "The chart has a gap too.";
}

TEST(Mainsnotch, TheChartKeepsItsTimeWhileTheModuleIsUnplugged) {
  const RigModule module{.inputs = {Sine(50.2, 1)}};
  const Rig rig(module);
  Client client;
  RunningDialog<MainDialog> window;
  const auto is_measured = [&] { return NumberIn(Control(window, "frequency")).has_value(); };
  /// When the oldest frequency of the chart was measured, in the channel's time.
  const auto beginning_s = [&] {
    QTest::keyClick(&Control(window, "chart"), Qt::Key_N);
    const QStringList rows = QGuiApplication::clipboard()->text().split('\n').filter(QRegularExpression("\t50\\.[12]"));
    return client.CurrentTime(0) - rows.value(rows.size() - 1).section('\t', 0, 0).toDouble();
  };
  ASSERT_TRUE(WaitFor(is_measured));
  const double before_s = beginning_s();
  rig.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return !is_measured(); }));
  QTest::qWait(3000);
  rig.Rewrite(module);
  ASSERT_TRUE(WaitFor(is_measured));
  EXPECT_NEAR(beginning_s(), before_s, 1);
}

TEST(Mainsnotch, OffersOnlyFastChannelsAndTellsNamesakesApart) {
  const Rig rig({.inputs = {Sine(50, 1)}});
  Client client;
  Publisher slow("Slow", 50), first("Twin", 1000), second("Twin", 2000);
  RunningDialog<MainDialog> window;
  auto& list = Control<QComboBox>(window, "channel");
  ASSERT_EQ(list.count(), 3);
  Choose(list, 2);
  const int cleaned = client.WaitForChannel("Фильтр 50 ГцTwin");
  EXPECT_EQ(client.Frequency(cleaned), 2000);

  // The program filters what comes once it reads.
  double from_s = 0;
  ASSERT_TRUE(WaitFor([&] {
    from_s = second.Append(SineBlock(2000, 50.0 / 2000));
    RunEventsFor(std::chrono::milliseconds(100));
    return client.CurrentTime(cleaned) > 0;
  }));
  std::vector<float> signal = SineBlock(4000, 50.0 / 2000);
  signal[1100] = NAN;
  second.Append(signal);
  EXPECT_TRUE(std::isnan(client.ReadAt(cleaned, from_s + 1, 1)[0]));
  EXPECT_LT(Rms(client.ReadAt(cleaned, from_s + 2, 1000)), 0.01);

  window.Edit([&](Settings& s) { s = {.header = {}, .channel = client.WaitForChannel("Slow")}; });
  EXPECT_EQ(window.settings().channel, 0);
}

TEST(Mainsnotch, FollowsItsSourceToANewRate) {
  const Rig rig({.inputs = {Sine(50.2, 1)}});
  Client client;
  RunningDialog<MainDialog> window;
  const QString name = "Фильтр 50 Гц" + client.Commentary(0);
  const float rate_hz = client.SetFrequency(0, client.GetNextFreq(0, 0));
  ASSERT_GT(rate_hz, 25'000);
  ASSERT_TRUE(WaitFor([&] { return client.Frequency(client.WaitForChannel(name)) == rate_hz; }));
  EXPECT_TRUE(client.WaitForLevel(name, 10'000, 0, 5));
}

TEST(Mainsnotch, ObeysAndAnswersAUnitHost) {
  const Rig rig({.inputs = {Dc(0), Sine(49.5, 2)}});
  HostedProgram program("mainsnotch");
  program.SetParam(0, 1);
  program.SetParam(1, 0);
  EXPECT_TRUE(program.WaitForValue(49.5, 0.002));
  EXPECT_TRUE(program.WaitForValue(2000, 20, 0, 1));
}

TEST(Mainsnotch, TwoCopiesKeepTwoFiles) {
  const Rig rig({.inputs = {Sine(50, 1)}});
  Panel panel;
  Process first("mainsnotch");
  ASSERT_TRUE(panel.Attach(first.Id()));
  Process second("mainsnotch");
  ASSERT_TRUE(panel.Attach(second.Id()));
  for (Process* copy : {&first, &second}) {
    copy->Signal(SIGTERM);
    EXPECT_EQ(copy->WaitForExit(), 0);
  }
  EXPECT_TRUE(QFile::exists(pathctl::ConfigPath("mainsnotch01.cfg")));
  EXPECT_TRUE(QFile::exists(pathctl::ConfigPath("mainsnotch02.cfg")));
}

TEST(Mainsnotch, EndsAtOnceWithoutAFastChannel) {
  const Rig rig({.type = 19, .rate_hz = 50, .inputs = {Dc(1)}});
  EXPECT_EQ(Process("mainsnotch").WaitForExit(), 0);
  EXPECT_EQ(CountInJournal("от 100 Гц"), 1);
}

}  // namespace
}  // namespace qelora::mainsnotch
