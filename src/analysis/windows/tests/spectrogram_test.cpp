#include <QFileInfo>
#include <QTest>

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/common/readout_texts.h"
#include "analysis/common/tests/view_value.h"
#include "analysis/windows/spectrogram_window.h"
#include "analysis/windows/tests/host.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::analysis {
namespace {

using enum Analyser;
using enum WindowKind;
using activex::SpectrogramView;

SpectrogramView& ViewOf(const QWidget& window) {
  return test::Control<SpectrogramView>(window, "view");
}

SectionWindow* SectionOf(ChildWindow& window, SectionAxis axis) {
  return dynamic_cast<SpectrogramWindow&>(window).Section(axis);
}

void MoveCursorRight(const QWidget& window, int columns) {
  for (int step = 0; step < columns; ++step) QTest::keyClick(&ViewOf(window), Qt::Key_Right);
}

TEST(Spectrogram, ATypedIntervalBecomesRowsByTheAnalysersRule) {
  const struct {
    Analyser analyser;
    WindowKind kind;
    double step_s;
    int lines;
    const char* typed;
    int rows;
    const char* shown;
  } cases[] = {
      {kNarrowspec, kSpectrogram, 1, 1000, "0.5", 10, "10.0"},
      {kNarrowspec, kSpectrogram, 1, 1000, "20.6", 21, "21.0"},
      {kNarrowspec, kSpectrogram3D, 1, 1000, "20.6", 20, "20.0"},
      {kNarrowspec, kSpectrogram, 0.1, 1000, "20,5", 205, "20.5"},
      {kNarrowspec, kSpectrogram, 0.1, 65536, "999999999999", 152, "15.2"},
      {kOctavespec, kSpectrogram, 0.1F, 0, "3,0", 30, "3.0"},
      {kOctavespec, kSpectrogram3D, 1, 0, "5000", 1000, "1000.0"},
      {kCrossoctave, kSpectrogram, 0.5, 0, "60", 120, "60.0 с"},
  };
  for (const auto& [analyser, kind, step_s, lines, typed, rows, shown] : cases) {
    SCOPED_TRACE(typed);
    Host host(analyser);
    host.info.row_step_s = step_s;
    host.info.lines = lines;
    host.windows.Describe(host.info);
    ChildWindow& window = host.Open(kind);
    test::Type(test::Control(window, "interval"), typed);
    EXPECT_EQ(ViewOf(window).Rows(), rows);
    EXPECT_EQ(Shown(window, "interval"), shown);
  }
}

TEST(Spectrogram, TakesAWholeNumberAsItsIntervalOrNothingOfIt) {
  Host host(kNarrowspec);
  host.info.row_step_s = 0.1;
  host.info.lines = 100;
  host.windows.Describe(host.info);
  ChildWindow& window = host.Open(kSpectrogram);
  test::ExpectTypedNumbers(2, 2000, [&](const QString& text) {
    test::Type(test::Control(window, "interval"), text);
    return Shown(window, "interval").toDouble();
  });
}

TEST(Spectrogram, HistoryOutlastsSettingsThatDoNotTouchIt) {
  Host host(kOctavespec);
  ChildWindow& window = host.Open(kSpectrogram);
  SpectrogramView& view = ViewOf(window);
  host.info.row_step_s = 0.1;
  host.windows.Describe(host.info);
  test::Type(test::Control(window, "interval"), "3.3");
  host.FeedNumbered(1, 2);
  Press(window, "stop");
  Press(window, "stop");
  host.FeedNumbered(3, 3);
  Press(window, "start");
  host.FeedNumbered(4, 4);

  WindowPreferences stored = host.windows.preferences();
  stored.interval_s = static_cast<float>(stored.interval_s);
  stored.colour_view = false;
  host.windows.SetPreferences(stored);
  host.info.comment = "Другой";
  host.windows.Describe(host.info);
  EXPECT_EQ(view.Cell(5, 31), 2005);
  EXPECT_EQ(view.Cell(5, 32), 4005);
  EXPECT_TRUE(view.Greyscale());

  host.info.channel_title = "Вход 2";
  host.windows.Describe(host.info);
  EXPECT_EQ(view.Cell(5, 32), 4005) << "only the name is new";
  EXPECT_EQ(window.windowTitle(), "Спектр - Спектрограмма - Вход 2");

  host.info.unit = "g";
  host.windows.Describe(host.info);
  EXPECT_EQ(view.Rows(), 33);
  EXPECT_TRUE(view.Row(32).empty());
}

TEST(Spectrogram, EnterAppliesATypedIntervalAndNeverCostsTheHistory) {
  for (const Analyser analyser : {kNarrowspec, kOctavespec, kCrossspec, kCrossoctave}) {
    for (const WindowKind kind : {kSpectrogram, kSpectrogram3D}) {
      SCOPED_TRACE(testing::Message() << static_cast<int>(analyser) << ' ' << static_cast<int>(kind));
      Host host(analyser);
      ChildWindow& window = host.Open(kind);
      const SpectrogramView& view = ViewOf(window);
      host.FeedNumbered(1, 1);
      QTest::keyClick(&window, Qt::Key_Return);
      EXPECT_TRUE(window.isVisible());
      EXPECT_FALSE(view.Row(view.Rows() - 1).empty());
    }
  }
}

TEST(Spectrogram, ARecordBeginsANewHistory) {
  Host host(kOctavespec);
  const SpectrogramView& view = ViewOf(host.Open(kSpectrogram));
  host.FeedNumbered(1, 1);
  ASSERT_EQ(view.Cell(5, view.Rows() - 1), 1005);
  emit host.port().FileMode(1);
  EXPECT_TRUE(view.Row(view.Rows() - 1).empty());
}

TEST(Spectrogram, ColoursStartAtTheMainChartsLevelsAndTheBarFitsThem) {
  Host host(kCrossspec);
  EXPECT_EQ(ViewOf(host.Open(kRealSpectrogram3D)).LevelLow(), -100);
  EXPECT_EQ(ViewOf(host.Open(kCoherenceSpectrogram)).LevelSpan(), 1);

  host.chart.SetTypeYData(0);
  host.chart.SetTypeYAxis(static_cast<int>(glchart::YScale::kLogarithmic));
  host.chart.SetMathly(-1);
  host.chart.SetMathdy(3);
  ChildWindow& window = host.Open(kSpectrogram);
  auto& bar = test::Control<colorbar::CColorbarCtrl>(window, "colour_bar");
  EXPECT_NEAR(bar.Mathly(), 0.1, 1e-9);
  EXPECT_NEAR(bar.Mathdy(), 99.9, 1e-9);

  host.FeedNumbered(1, 2);
  QTest::mouseClick(&bar, Qt::LeftButton, {}, {bar.width() / 2, bar.height() * 9 / 10});
  EXPECT_EQ(bar.Mathly(), 1000);
  EXPECT_EQ(ViewOf(window).LevelSpan(), 1999);
}

TEST(Spectrogram, TheCursorStartsInsideTheView) {
  Host host(kNarrowspec);
  host.chart.SetMathdx(1000);
  host.chart.SetMathlx(2500);
  for (const WindowKind kind : {kSpectrogram, kSpectrogram3D}) {
    const SpectrogramView& view = ViewOf(host.Open(kind));
    EXPECT_EQ(view.XOfColumn(view.CursorColumn()), 2500);
  }
}

TEST(Spectrogram, BothFormsSaveTheirRowsAndWhatWasMeasured) {
  Host host(kNarrowspec);
  const std::pair<WindowKind, const char*> cases[] = {
      {kSpectrogram,
       "Частотный диапазон - от 12.50Гц до 12500.00Гц.  Частотное разрешение - 12.50Гц.  Полоса анализа - 18.75"},
      {kSpectrogram3D, "Частотный диапазон - от 12.50Гц до 10000.00Гц"}};
  for (const auto& [kind, range] : cases) {
    ChildWindow& window = host.Open(kind);
    host.FeedNumbered(1, 3);
    EXPECT_EQ(ViewOf(window).XOfColumn(80), 1000);
    const QString path = Save(window);
    EXPECT_TRUE(QFileInfo(path).fileName().startsWith("narrowspec") && path.endsWith(".gru")) << path.toStdString();
    const formats::Spectrogram file = formats::ReadSpectrogram(path).value();
    ASSERT_EQ(file.cells.size(), 3000);
    EXPECT_EQ(file.cells.back(), 3999);
    EXPECT_EQ(file.comments[0], "Узкополосная спектрограмма");
    EXPECT_EQ(file.comments[1], "Вход %s");
    EXPECT_EQ(file.comments[3], range);
    EXPECT_EQ(file.comments[7], "Гц\tс\tдБ(0.001мВ)");
  }
}

TEST(ChildWindows, ReadLinearLevelsOfAnySizeInPlainDigits) {
  for (const Analyser analyser : {kNarrowspec, kOctavespec, kCrossoctave}) {
    Host host(analyser);
    host.info.decibels = false;
    host.info.unit = "g";
    host.windows.Describe(host.info);
    ChildWindow& spectrogram = host.Open(kSpectrogram);
    Press(spectrogram, "frequency_section");
    Press(spectrogram, "time_section");
    std::vector<const QWidget*> windows{&spectrogram, SectionOf(spectrogram, SectionAxis::kFrequency),
                                        SectionOf(spectrogram, SectionAxis::kTime), &host.Open(kSpectrogram3D)};
    if (analyser != kCrossoctave) windows.push_back(&host.Open(kPassThrough));
    for (const auto& [level, text] : {std::pair{0.00123F, " 0.00123 "}, {-12345, " -12345 "}}) {
      const std::vector<float> levels(host.info.Points(), level);
      for (int row = 0; row < ViewOf(*windows[3]).Rows(); ++row) host.windows.Feed(Quantity::kLevel, levels);
      for (const QWidget* window : windows) {
        QWidget& view = test::Control(*window, "view");
        EXPECT_TRUE(test::WaitFor([&] { return ReadoutOf(view).contains(text); }))
            << window->windowTitle().toStdString() << ": " << ReadoutOf(view).toStdString();
      }
    }
  }
}

TEST(Section, CutsThroughTheCursor) {
  Host host(kNarrowspec);
  ChildWindow& window = host.Open(kSpectrogram);
  test::Type(test::Control(window, "interval"), "10");
  Press(window, "frequency_section");
  Press(window, "time_section");
  host.FeedNumbered(1, 12);
  MoveCursorRight(window, 1);
  const int column = ViewOf(window).CursorColumn();
  ASSERT_GT(column, 0);

  const QWidget& over_frequency = *SectionOf(window, SectionAxis::kFrequency);
  EXPECT_EQ(over_frequency.windowTitle(), "Спектрограмма - Сечение по времени на    9.00с");
  EXPECT_EQ(test::Control(over_frequency, "view").property("Px"), column);
  const QStringList spectrum = SavedLines(over_frequency);
  ASSERT_EQ(spectrum.size(), 6 + 1000);
  EXPECT_EQ(spectrum.first(7), QStringList({"Спектрограмма - сечение по частоте", "Вход %s", "Опыт",
                                            "Частотный диапазон - от   12.50Гц до 12500.00Гц", "Частота\tУровень",
                                            "Гц\tдБ(0.001мВ)", "  0.00\t12000.000000"}));
  EXPECT_EQ(spectrum.last(), "12487.50\t12999.000000");

  const QStringList history = SavedLines(*SectionOf(window, SectionAxis::kTime));
  ASSERT_EQ(history.size(), 6 + 10);
  EXPECT_EQ(history[3], "Временной диапазон -   10.00 с");
  EXPECT_EQ(history[6], QString(" 0.000\t%1.000000").arg(3000 + column));
  EXPECT_EQ(history.last(), QString(" 9.000\t%1.000000").arg(12000 + column));
}

TEST(Spectrogram, SavesNoLevelWhereNothingWasMeasured) {
  Host host(kNarrowspec);
  ChildWindow& window = host.Open(kSpectrogram);
  test::Type(test::Control(window, "interval"), "10");
  Press(window, "frequency_section");
  Press(window, "time_section");
  const std::initializer_list<QWidget*> windows{&window, SectionOf(window, SectionAxis::kFrequency),
                                                SectionOf(window, SectionAxis::kTime)};
  for (const QWidget* empty : windows) {
    EXPECT_TRUE(test::InModalDialog([&] { Press(*empty, "save"); },
                                    [](QWidget& box) { EXPECT_EQ(test::TextOf(box), kNothingToSaveText); }));
  }
  host.FeedNumbered(1, 3);
  EXPECT_EQ(SavedLines(*SectionOf(window, SectionAxis::kTime)).mid(6 + 6, 2),
            QStringList({" 6.000\tnan", " 7.000\t1000.000000"}));
}

TEST(Section, FitsTheLevelsThatWereMeasured) {
  Host host(kCrossoctave);
  ChildWindow& window = host.Open(kSpectrogram);
  host.FeedNumbered(1, 3);
  Press(window, "time_section");
  auto& chart = test::Control<glchart::CGlchartCtrl>(*SectionOf(window, SectionAxis::kTime), "view");
  EXPECT_GT(chart.Mathly(), 500);
}

TEST(Section, FollowsNewRowsAndSavesEveryBandAtItsCentre) {
  Host host(kOctavespec);
  ChildWindow& window = host.Open(kSpectrogram);
  Press(window, "frequency_section");
  const QWidget& section = *SectionOf(window, SectionAxis::kFrequency);
  host.FeedNumbered(1, 5);
  const auto& chart = test::Control<glchart::CGlchartCtrl>(section, "view");
  EXPECT_TRUE(test::WaitFor([&] { return chart.Mathly() > 4990 && chart.Mathly() <= 5000; }));

  EXPECT_FALSE(platform::ReadWholeFile(Save(section)).value().startsWith("\xEF\xBB\xBF"));
  const QStringList lines = SavedLines(section);
  ASSERT_EQ(lines.size(), 6 + 21);
  EXPECT_EQ(lines[0], "Спектрограмма - сечение no частоте");
  EXPECT_EQ(lines[7], "125.89\t5001.000000");
  EXPECT_EQ(lines.last(), "10000.00\t5020.000000");
}

TEST(Section, ComesBackWithItsSpectrogramUnlessTheUserClosedIt) {
  Host host(kNarrowspec);
  host.windows.SetPreferences({.frequency_section = true, .time_section = true});
  ChildWindow& window = host.Open(kSpectrogram);
  SectionOf(window, SectionAxis::kTime)->close();
  const QWidget& section = *SectionOf(window, SectionAxis::kFrequency);
  Press(window, "exit");
  EXPECT_FALSE(section.isVisible());
  host.Open(kSpectrogram);
  EXPECT_TRUE(section.isVisible());
  EXPECT_EQ(SectionOf(window, SectionAxis::kTime), nullptr);
  EXPECT_EQ(ViewOf(window).Rows(), 100);
}

}  // namespace
}  // namespace qelora::analysis
