#include <QAbstractButton>
#include <QClipboard>
#include <QGuiApplication>
#include <QMessageBox>
#include <QSignalSpy>
#include <QTest>
#include <QTimer>

#include "analysis/common/readout_texts.h"
#include "analysis/windows/tests/host.h"
#include "support/instrument/panel.h"
#include "support/wait.h"

namespace qelora::analysis {
namespace {

using enum Analyser;
using enum WindowKind;

glchart::CGlchartCtrl& ChartOf(const QWidget& window) {
  return test::Control<glchart::CGlchartCtrl>(window, "view");
}

TEST(PassThrough, FollowsTheCursorsLineAndSavesTheLatestLevelsInOrder) {
  Host host(kNarrowspec);
  host.chart.SetPx(80);
  ChildWindow& window = host.Open(kPassThrough);
  EXPECT_EQ(Shown(window, "frequency"), "1000.00");
  EXPECT_EQ(Shown(window, "bandwidth"), "18.750");
  EXPECT_EQ(Shown(window, "span"), "0.17");  // A stored length of 0 gives ten points.

  host.FeedNumbered(1, 12);
  host.chart.SetPx(8);
  emit host.chart.DblClick();
  host.FeedNumbered(13, 13);
  QTest::keyClick(&window, Qt::Key_Return);  // With nothing typed it costs no history.
  const QStringList lines = SavedLines(window);
  ASSERT_EQ(lines.size(), 6 + 10);
  EXPECT_EQ(lines.first(7), QStringList({"Проходная узкополосного спектра", "Вход %s", "Опыт",
                                         ("Частотный диапазон - от 12.500Гц до 12500.00Гц  Шаг по частоте - 12.500Гц  "
                                          "Полоса анализа - 18.750"),
                                         "Время\tУровень\t", "мин\tдБ(0.001мВ)", "0.000000\t4080.000000"}));
  EXPECT_EQ(lines.last(), "0.150000\t13008.000000");
}

TEST(PassThrough, NothingIsReadWhereTheMeasurementHasNotComeYet) {
  for (const Analyser analyser : {kNarrowspec, kOctavespec}) {
    Host host(analyser);
    ChildWindow& window = host.Open(kPassThrough);
    host.FeedNumbered(1, 2);
    const auto copied = [&] {
      ChartOf(window).PushDataToClipBoard();
      return QGuiApplication::clipboard()->text().split('\n', Qt::SkipEmptyParts);
    };
    EXPECT_TRUE(test::WaitFor([&] { return copied().filter("\tnan").size() == copied().size() - 2; })) << int(analyser);
  }
}

TEST(PassThrough, ATypedFrequencyStaysInsideTheSpectrum) {
  const struct {
    Analyser analyser;
    const char* typed;
    const char* frequency;
    const char* bandwidth;
    const char* level;
  } cases[] = {{kNarrowspec, "30000", "12500.00", "18.750", "1999.000000"},
               {kNarrowspec, "19", "19.00", "18.750", "1002.000000"},
               {kOctavespec, "1005,5", "1000.00", "205.67", "1010.000000"},
               {kOctavespec, "0", "100.00", "20.57", "1000.000000"},
               {kOctavespec, "30000", "10000.00", "2056.72", "1020.000000"}};
  for (const auto& [analyser, typed, frequency, bandwidth, level] : cases) {
    SCOPED_TRACE(typed);
    Host host(analyser);
    ChildWindow& window = host.Open(kPassThrough);
    test::Type(test::Control(window, "frequency"), typed);
    EXPECT_EQ(Shown(window, "frequency"), frequency);
    EXPECT_EQ(Shown(window, "bandwidth"), bandwidth);
    EXPECT_EQ(host.windows.preferences().pass_through_length, 60);  // No span is typed shorter than a minute.
    host.FeedNumbered(1, 1);
    EXPECT_EQ(SavedLines(window).last(), QString("0.000000\t") + level);
  }
}

TEST(PassThrough, ABandsHistoryOutlastsAnotherSpanButNotAnotherBand) {
  Host host(kOctavespec);
  host.chart.SetPx(10);
  ChildWindow& window = host.Open(kPassThrough);
  host.FeedNumbered(1, 12);
  test::Type(test::Control(window, "span"), "2");
  host.FeedNumbered(13, 13);
  const QStringList lines = SavedLines(window);
  ASSERT_EQ(lines.size(), 6 + 11);
  EXPECT_EQ(lines[3], "Частота - 1000.00\tПолоса - 205.67");
  EXPECT_EQ(lines[6], "0.000000\t3010.000000");
  EXPECT_EQ(lines.last(), "0.166667\t13010.000000");

  host.chart.SetPx(11);
  emit host.chart.DblClick();
  host.FeedNumbered(14, 14);
  EXPECT_EQ(SavedLines(window).mid(6), QStringList("0.000000\t14011.000000"));
}

TEST(Cepstrum, ShowsMillisecondsAndSavesSeconds) {
  Host host(kNarrowspec);
  ChildWindow& window = host.Open(kCepstrum);
  std::vector<float> cepstrum(500);
  cepstrum[50] = 7;  // An echo after 100 samples.
  host.windows.Feed(Quantity::kCepstrum, cepstrum);
  EXPECT_DOUBLE_EQ(ChartOf(window).Xend(), 40);
  const QStringList lines = SavedLines(window);
  ASSERT_EQ(lines.size(), 6 + 500);
  EXPECT_EQ(lines[0], "Кепстр узкополосного спектра");
  EXPECT_EQ(lines[6 + 50], "0.004000\t7.000000");
}

TEST(FunctionGraph, GetsOnlyItsOwnQuantity) {
  Host host(kCrossspec);
  ChildWindow& phase = host.Open(kPhaseGraph);
  EXPECT_EQ(phase.windowTitle(), "Спектр - Фаза-Вход %s");
  EXPECT_EQ(ChartOf(phase).Mathdy(), 400);
  host.FeedNumbered(1, 1, Quantity::kPhase);
  host.FeedNumbered(5, 5, Quantity::kReal);
  ChartOf(phase).AutoScaleY();
  EXPECT_NEAR(ChartOf(phase).Mathly() + ChartOf(phase).Mathdy() / 2, 1500, 2);

  const QSignalSpy own_noise(&host.windows, &ChildWindows::OwnNoiseToggled);
  Press(host.Open(kCoherenceGraph), "own_noise");
  EXPECT_EQ(own_noise.size(), 1);
  EXPECT_EQ(host.Open(kResponseGraph).findChild<QWidget*>("own_noise"), nullptr);
}

TEST(ChildWindows, ThePanelHearsOfEachOpeningAndClosingOnce) {
  Host host(kCrossoctave);
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  ChildWindow& graph = host.Open(kRealGraph);
  host.Open(kRealGraph);
  QTest::keyClick(&graph, Qt::Key_Escape);
  EXPECT_TRUE(graph.isVisible() && host.windows.Wants(Quantity::kReal));
  EXPECT_FALSE(host.windows.HasOpenSpectrogram());
  graph.close();
  EXPECT_FALSE(host.windows.IsOpen(kRealGraph) || host.windows.Wants(Quantity::kReal));
  host.windows.SetOpen(kRealGraph, false);

  Press(host.Open(kCoherenceSpectrogram), "time_section");
  EXPECT_TRUE(host.windows.HasOpenSpectrogram());
  host.RequestClose();

  ASSERT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW, 6));
  std::map<std::int64_t, std::vector<std::int64_t>> states;
  for (const auto& message : panel.Received(frame::WM_PANEL_WINDOW)) states[message.wparam].push_back(message.lparam);
  EXPECT_EQ(states.size(), 3);
  for (const auto& [window, heard] : states) EXPECT_EQ(heard, (std::vector<std::int64_t>{1, 0}));
}

TEST(ChildWindows, SaveNothingBeforeTheFirstSpectrum) {
  Host host(kNarrowspec);
  for (const WindowKind kind : {kPassThrough, kCepstrum}) {
    EXPECT_TRUE(test::InModalDialog([&] { Press(host.Open(kind), "save"); },
                                    [](QWidget& box) { EXPECT_EQ(test::TextOf(box), kNothingToSaveText); }));
  }
}

TEST(ChildWindows, AFailedSaveIsReported) {
  Host host(kNarrowspec);
  ChildWindow& window = host.Open(kPassThrough);
  host.FeedNumbered(1, 1);
  QString complaint;
  QTimer watch;
  QObject::connect(&watch, &QTimer::timeout, [&] {
    if (auto* box = host.findChild<QMessageBox*>()) {
      complaint = box->text();
      box->reject();
    }
  });
  watch.start(5);
  test::ChooseFile([&] { Press(window, "save"); }, "/proc/self/result.dtu");
  EXPECT_TRUE(complaint.contains("result.dtu"));
}

}  // namespace
}  // namespace qelora::analysis
