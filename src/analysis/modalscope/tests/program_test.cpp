#include <gmock/gmock.h>

#include <QApplication>
#include <QFileInfo>
#include <QTest>
#include <QTimer>
#include <cmath>

#include "analysis/modalscope/chart_pair.h"
#include "analysis/modalscope/main_dialog.h"
#include "analysis/modalscope/remote.h"
#include "analysis/modalscope/tests/fixture.h"
#include "formats/dtu_reader.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/input.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::modalscope {
namespace {

using frame::CListCtrlEx;
using glchart::CGlchartCtrl;
using test::Click;
using test::Control;
using test::WaitFor;

QELORA_INSTRUMENT_SCENARIO(modalscope, .settings_file = "modalscope01.cfg", .block_size = 1320, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {1188, 1});

constexpr int kRate = 25'000;

/// A result file: its name, its lines, and the rows of three numbers among them.
struct Saved {
  explicit Saved(const std::function<void()>& ask) {
    const QString path = test::ChooseFile(ask);
    name = QFileInfo(path).fileName();
    lines = platform::ReadTextLines(path).value_or(QStringList());
    for (const QString& line : lines) {
      if (std::vector<double> row = platform::LeadingNumbers(line); row.size() == 3) rows.push_back(std::move(row));
    }
  }

  const std::vector<double>& RowAt(double x) const {
    return *std::ranges::min_element(rows, {}, [x](const auto& row) { return std::abs(row[0] - x); });
  }
  const std::vector<double>& Highest() const {
    return *std::ranges::max_element(rows, {}, [](const auto& row) { return row[1]; });
  }

  QString name;
  QStringList lines;
  std::vector<std::vector<double>> rows;
};

QWidget& Window(const QString& name) {
  for (QWidget* window : QApplication::topLevelWidgets()) {
    if (window->objectName() == name) return *window;
  }
  throw std::runtime_error("no window " + name.toStdString());
}

double NumberAt(const CListCtrlEx& list, int row, int column) {
  return platform::LeadingNumber(list.Text(row, column)).value_or(-1);
}

/// Two published channels in g, whose time goes on only when a test feeds them.
class Hammer : public testing::Test {
 protected:
  static constexpr float kNoise = 0.005;

  Hammer() {
    Feed(Quiet(1, 1), Quiet(1, 2));
    channels_ = {client_.WaitForChannel("Молоток"), client_.WaitForChannel("Отклик")};
  }

  static std::vector<float> Quiet(double seconds, unsigned seed, float rms = kNoise) {
    return NoiseOf(static_cast<std::size_t>(seconds * kRate), rms, seed);
  }
  /// Returns the time that both channels have then reached.
  double Feed(const std::vector<float>& reference, const std::vector<float>& measured) {
    reference_.Append(reference);
    return measured_.Append(measured);
  }

  test::Rig rig_{test::RigModule{.inputs = {test::Dc(0)}}};
  test::Publisher reference_{"Молоток", kRate, "g", 20};
  test::Publisher measured_{"Отклик", kRate, "g", 20};
  test::Client client_;
  Pair<int> channels_;
};

class HammerAndWindow : public Hammer {
 protected:
  HammerAndWindow() {
    dialog_.Edit([&](Settings& s) {
      for (const Side side : kSides) s.ChooseChannel(side, channels_[side]);
    });
  }

  bool IsArmed() const { return dialog_.windowTitle() == "Модальный анализ - Отклик (Молоток)"; }
  /// Feeds noise until the detector is armed.
  void Arm() {
    ASSERT_TRUE(WaitFor([&] {
      if (dialog_.windowTitle().endsWith("обработка шумов")) Feed(Quiet(0.02, 3), Quiet(0.02, 4));
      return IsArmed();
    }));
  }
  /// Feeds the signals once it is armed. They must give a capture.
  void Strike(const std::vector<float>& reference, const std::vector<float>& measured) {
    Arm();
    Feed(reference, measured);
    ASSERT_TRUE(WaitFor([&] { return dialog_.windowTitle().endsWith(" : сигнал удара"); }));
  }

  QWidget& Analysed() {
    Click(Control(dialog_, "spectrum"));
    QWidget& window = Window("spectrum_window");
    EXPECT_TRUE(WaitFor([&] { return window.windowTitle() == "Спектр"; }));
    return window;
  }

  test::RunningDialog<MainDialog> dialog_;
  CListCtrlEx& figures_ = Control<CListCtrlEx>(dialog_, "figures");
};

TEST_F(HammerAndWindow, AHalfSineGivesItsFiguresFilesAndShockSpectrum) {
  Strike(WithHalfSine(Quiet(2, 5), kRate, 275, 10), WithHalfSine(Quiet(2, 6), kRate + 50, 275, 5));
  EXPECT_NEAR(Control<grid::CGridCtrl>(dialog_, "reference").Mathdy(), 12, 0.5) << "the shock fills its chart";
  EXPECT_NEAR(NumberAt(figures_, kAmplitude, 1), 10, 0.03);
  EXPECT_NEAR(NumberAt(figures_, kWidth50, 1), 7.40, 0.08);
  EXPECT_NEAR(NumberAt(figures_, kWidth10, 1), 10.36, 0.08);
  EXPECT_NEAR(NumberAt(figures_, kIntegral, 1), 0.687, 0.003);
  EXPECT_TRUE(figures_.Text(kIntegral, 1).endsWith(" м/с") && figures_.Text(kDoubleIntegral, 2).endsWith(" мкм"));
  EXPECT_TRUE(figures_.Text(kTriggerTime, 1).endsWith(QString(" ") + kSeconds));
  EXPECT_NEAR(NumberAt(figures_, kRatio, 1), 0.5, 0.003);
  EXPECT_NEAR(NumberAt(figures_, kDelay, 1), 2, 0.1);

  const Saved table([&] { test::RequestContextMenu(*figures_.viewport()); });
  EXPECT_TRUE(table.name.startsWith("ResModal_"));
  ASSERT_EQ(table.lines.size(), 7 + kRows + 3);
  EXPECT_EQ(table.lines.first(4),
            (QStringList{"Результаты модального анализа", "Отклик(Молоток)", "", "Временной интервал : 1.000000c"}));
  EXPECT_EQ(table.lines[6], "Параметр\tКанал 1\tКанал 2\t");
  EXPECT_EQ(table.lines[7], "Амп.имп.\t" + figures_.Text(0, 1) + '\t' + figures_.Text(0, 2) + '\t');
  const formats::DtuTable read = formats::ParseTable(table.lines.join("\n").toUtf8(), formats::TableVariant::kDtu);
  ASSERT_EQ(read.columns.size(), 30u);
  EXPECT_EQ(read.columns[3].name + ", " + read.columns[3].unit, "Амп.имп. 2, g");
  EXPECT_NEAR(read.columns[3].values.at(0), 5, 0.03);
  EXPECT_EQ(read.columns[29].name + ", " + read.columns[29].unit, "dT импульсов, мс");
  EXPECT_NEAR(read.columns[29].values.at(0), 2, 0.1);

  const Saved waves([&] { Click(Control(dialog_, "save")); });
  EXPECT_EQ(waves.lines.mid(6, 2), (QStringList{"Время\tМолоток\tОтклик", "c\tg\tg"}));
  ASSERT_EQ(waves.rows.size(), 25'000u);
  EXPECT_EQ(waves.rows[0][0], -0.5);
  EXPECT_NEAR(waves.RowAt(0.0055)[1], 10, 0.03);

  QWidget& window = Analysed();
  Click(Control(window, "shock_spectra"));
  ASSERT_TRUE(WaitFor([&] { return window.windowTitle() == "Спектр"; }));
  const Saved spectra([&] { Click(Control(window, "save")); });
  EXPECT_NEAR(spectra.Highest()[1], 16.5, 0.1);
  EXPECT_NEAR(spectra.Highest()[0], 75, 5);
  auto& chart = Control<CGlchartCtrl>(window, "upper");
  EXPECT_EQ(chart.Size(), std::ssize(spectra.rows));
  const QString drawn = test::ScratchPath("drawn.dtu");
  ASSERT_EQ(chart.SaveGLDataToFile(drawn), 0);
  std::vector<double> top{0, 0};
  for (const QString& line : platform::ReadTextLines(drawn).value_or(QStringList())) {
    if (const auto row = platform::LeadingNumbers(line); row.size() == 2 && row[1] > top[1]) top = row;
  }
  EXPECT_NEAR(top[1], 16.5, 0.1);
  EXPECT_NEAR(top[0], 75, 5);

  auto& scope = Control<grid::CGridCtrl>(dialog_, "reference");
  EXPECT_EQ(scope.Number(), 3);
  scope.AutoScaleY();  // The markers stand a fifth above the pulse and a quarter of it below zero.
  EXPECT_NEAR(scope.Mathdy(), 1.2 * 14.4, 0.2);
  Click(Control(dialog_, "start"));
  EXPECT_EQ(scope.Number(), 1);
}

TEST_F(HammerAndWindow, ARingingToneGivesItsResonanceAndTheResponse) {
  Click(Control(Analysed(), "response"));
  QWidget& response = Window("response_window");
  ASSERT_TRUE(WaitFor([&] { return Control<CGlchartCtrl>(response, "upper").Xend() == kRate / 2; }))
      << "it shows the signals that have been analysed already";

  Strike(WithRinging(Quiet(2, 5, 0.001), kRate, kRate, 500, 1),
         WithRinging(Quiet(2, 6, 0.001), kRate + 1, kRate, 500, 0.5));
  QWidget& window = Window("spectrum_window");
  ASSERT_TRUE(WaitFor([&] { return window.windowTitle() == "Спектр"; }));
  auto& list = Control<CListCtrlEx>(window, "reference_list");
  EXPECT_NEAR(NumberAt(list, 0, 0), 500, 0.1);
  EXPECT_NEAR(NumberAt(list, 0, 1), std::numbers::pi * 50, 1);
  // The view, first fitted to the noise, has followed.
  EXPECT_NEAR(Control<CGlchartCtrl>(window, "upper").Mathdy(), 0.24, 0.02);
  emit list.cellDoubleClicked(0, 0);
  EXPECT_NEAR(Control<CGlchartCtrl>(window, "lower").Px(), 500.0 * 65'536 / kRate, 1);

  const Saved ratios([&] { Click(Control(response, "save")); });
  EXPECT_EQ(ratios.lines[3], "Диапазон частот - от    0.38 до 12500.00 Гц");
  EXPECT_NEAR(ratios.RowAt(500)[1], 0.5, 0.01);
  EXPECT_NEAR(ratios.RowAt(500)[2], 7.2, 0.5);

  // The mean of the envelope over the window of 0.5 s.
  const Saved spectra([&] { Click(Control(window, "save")); });
  EXPECT_EQ(spectra.rows.size(), 32'768u);
  EXPECT_NEAR(spectra.Highest()[1], 0.1987, 0.002);

  const Saved resonances([&] { test::RequestContextMenu(*list.viewport()); });
  EXPECT_TRUE(resonances.name.startsWith("Frequency_"));
  ASSERT_EQ(resonances.lines.size(), 6 + 16 + 2 + 16);
  EXPECT_TRUE(resonances.lines[7].startsWith(list.Text(0, 0) + '\t' + list.Text(0, 1)));
  EXPECT_EQ(resonances.lines[22], QString(63, '_'));

  window.close();
  EXPECT_FALSE(response.isVisible());
}

TEST_F(HammerAndWindow, TheDialogChoosesADecadeAtWhichADelayReadsRight) {
  ASSERT_TRUE(test::InModalDialog(
      [&] { QTest::keyClick(&dialog_, Qt::Key_Escape); },
      [](QWidget& form) {
        test::Choose(Control<QComboBox>(form, "range"), 1);
        EXPECT_EQ(test::TextOf(Control(form, "range")).trimmed(), "2.5 кГц");
        Click(Control(form, "absolute"));
        for (const auto& [name, typed] : {std::pair("reference_level", "1"), {"measured_level", "1-2"}}) {
          Control<QLineEdit>(form, name).selectAll();
          QTest::keyClicks(&Control(form, name), typed);
        }
        Click(Control(form, "apply"));
      }));
  EXPECT_EQ(dialog_.settings().levels, (Pair<double>{1, 10}));

  Strike(WithHalfSine(Quiet(2, 5), kRate, 100, 10), WithRinging(Quiet(2, 6), kRate + 1250, kRate, 100, 1));
  auto& list = Control<CListCtrlEx>(Analysed(), "measured_list");
  EXPECT_NEAR(NumberAt(list, 0, 0), 100, 0.2);
  EXPECT_NEAR(NumberAt(list, 0, 3), 50, 5);
}

TEST_F(HammerAndWindow, AutoStartJournalsEachShockOfTheMeasuredChannelAlone) {
  dialog_.Edit([](Settings& s) {
    s.journal_flags[1] = s.journal_flags[3] = s.journal_flags[12] = s.journal_flags[14] = 1;
    s.auto_delay_s = 0.3;
  });
  Click(Control(dialog_, "show_journal"));
  Click(Control(dialog_, "auto_start"));
  auto& journal = Control<CListCtrlEx>(dialog_, "journal");
  for (int shock = 1; shock <= 3; ++shock) {
    Strike(Quiet(1.3, 5), WithHalfSine(Quiet(1.3, 6), kRate / 2, 275, 2 * shock));
    ASSERT_EQ(journal.rowCount(), shock);
    EXPECT_NEAR(NumberAt(journal, shock - 1, 1), 2 * shock, 0.03);
  }

  const Saved saved([&] { test::RequestContextMenu(*journal.viewport()); });
  ASSERT_EQ(saved.lines.size(), 10);
  EXPECT_EQ(saved.lines[6], "№\tA2\t50%2\tA1/A2\t");
  EXPECT_EQ(saved.lines[9], "3\t" + figures_.Text(kAmplitude, 2) + '\t' + figures_.Text(kWidth50, 2) + '\t' +
                                figures_.Text(kRatio, 1) + '\t')
      << "the column \"A1/A2\" holds A2/A1";
}

TEST_F(HammerAndWindow, SavesNothingUnderTheNamesOfChannelsThatWereNotMeasured) {
  const auto ask_for_figures = [&] { test::RequestContextMenu(*figures_.viewport()); };
  const auto expect_refusal = [](QWidget& box) { EXPECT_EQ(test::TextOf(box), frame::kNoResultToSaveText); };
  EXPECT_TRUE(test::InModalDialog(ask_for_figures, expect_refusal));
  Strike(WithHalfSine(Quiet(2, 5), kRate, 275, 10), WithHalfSine(Quiet(2, 6), kRate + 50, 275, 5));
  dialog_.Edit([&](Settings& s) {
    s.ChooseChannel(kReference, channels_[kMeasured]);
    s.ChooseChannel(kMeasured, channels_[kReference]);
  });
  Click(Control(dialog_, "start"));
  EXPECT_EQ(Saved(ask_for_figures).lines.value(1), "Отклик(Молоток)");
  EXPECT_TRUE(test::InModalDialog([&] { Click(Control(dialog_, "save")); }, expect_refusal));
}

TEST_F(HammerAndWindow, StaysArmedWhenASensitivityChangesInItsLastDigit) {
  Arm();
  const float range = std::nextafter(20.f, 0.f);
  measured_.VrtChnInfo(0, "Отклик", "g", kRate, range, range / 32'768, 0.001f);
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels()[channels_[kMeasured]].max_level == range; }));
  EXPECT_TRUE(IsArmed()) << "it learns the noise again, and takes no shock meanwhile";
}

TEST_F(HammerAndWindow, TheIntervalBoxTakesOnlyNumbersAndItsButtonRestartsAHeldDisplay) {
  Click(Control(dialog_, "stop"));
  auto& interval = Control<QLineEdit>(dialog_, "interval");
  test::Type(interval, "20");
  test::Type(interval, "7x");
  EXPECT_EQ(interval.text(), "20.000");
  Click(Control(dialog_, "apply_interval"));
  EXPECT_EQ(interval.text(), "5.000");
  const auto& chart = Control<grid::CGridCtrl>(dialog_, "measured");
  EXPECT_EQ(std::tuple(chart.Size(), chart.Mathlx(), chart.Mathdx(), chart.Px()), std::tuple(125'000, -2.5, 5, 62'500));
}

TEST_F(Hammer, TheUnitHostGetsTheFiguresAndHearsOfAFileThatCannotBeWritten) {
  test::HostedProgram program("modalscope");
  program.SetParam(0, channels_[kReference]);
  program.SetParam(1, channels_[kMeasured]);
  program.SetParam(3, 0.5);
  QTimer feeder;
  QObject::connect(&feeder, &QTimer::timeout, [this] { Feed(Quiet(0.1, 3), Quiet(0.1, 4)); });
  feeder.start(50);
  ASSERT_TRUE(program.WaitForValue(-0.25, 1e-6, kTimeAxis));
  feeder.stop();
  const double end_s = Feed(WithHalfSine(Quiet(2, 5), kRate, 275, 10), WithHalfSine(Quiet(2, 6), kRate + 50, 275, 5));

  const std::vector<float> figures = program.NextResult(kFigures);
  ASSERT_EQ(figures.size(), 30u);
  const struct {
    int position;
    double value, tolerance;
  } expected[] = {{0, 10, 0.03},          {1, 5, 0.03},     {2, 7.40, 0.08},     {4, 10.36, 0.08},
                  {6, 0.005, 0.0002},     {9, 0.05, 0.002}, {10, 0.687, 0.003},  {12, 3740, 40},
                  {16, end_s - 1, 0.001}, {18, 66, 0.3},    {20, 0.5, 0.003},    {21, 2, 0.1},
                  {22, 5.4, 0.3},         {24, 5.4, 0.3},   {26, -0.018, 0.008}, {28, 11, 0.2}};
  for (const auto& [position, value, tolerance] : expected)
    EXPECT_NEAR(figures[position], value, tolerance) << position;

  program.SetText(kWriteWaveform, "/proc/none/waves.dtu");
  EXPECT_TRUE(WaitFor([] { return test::CountInJournal("Не удалось записать файл /proc/none/waves.dtu") == 1; }));
}

TEST(Modalscope, ShowsTheRangeOfAModuleThatComesAfterTheDemonstrationAlsoAfterARestart) {
  const test::Rig rig(std::vector<test::RigModule>{});
  test::Client client;
  client.WaitForChannel("Demo 1");
  std::optional<test::RunningDialog<MainDialog>> closed(std::in_place);
  const test::RunningDialog<MainDialog> open;
  closed.reset();
  rig.Rewrite({.inputs = {test::Dc(0)}, .channels = {{.name = "Hammer", .unit = "g", .sensitivity = 1}}});
  ASSERT_TRUE(test::WaitForText(open, "Модальный анализ - Hammer (Hammer) : обработка шумов"));
  closed.emplace();
  const auto shown_range = [](const MainDialog& dialog) {
    return Control<grid::CGridCtrl>(dialog, "measured").Mathdy();
  };
  const double range = 2 * client.MaxLevel(0);
  EXPECT_NEAR(shown_range(open), range, 1e-3);
  EXPECT_NEAR(shown_range(*closed), range, 1e-3);
}

TEST(ChartPair, OneViewHoldsOnBothChartsWhateverTheirScales) {
  ChartPair charts(true);
  charts.SetLines(1000, 2000);
  for (const int index : {0, 1}) {
    charts[index].Paint(std::vector<float>(1000, 5.0f));
    charts[index].ShowY(1 + index, 100);
  }
  for (const int scale : {1, 0, 2}) {
    charts[0].SetTypeXAxis(scale == 1);
    charts[0].SetTypeYAxis(scale);
    charts[0].ShowX(100, 400);
    emit charts[0].Modify();
    EXPECT_EQ(charts[1].TypeYAxis(), scale);
    EXPECT_NEAR(charts[1].ShownX().from, 100, 1e-6);
    EXPECT_NEAR(charts[1].ShownX().to, 400, 1e-6);
    EXPECT_NEAR(charts[1].ShownY().from, 2, 1e-6) << "each keeps its own levels";
    EXPECT_NEAR(charts[1].ShownY().to, 100, 1e-4);
  }
}

TEST(TwoRates, AShockOnTheRigIsCapturedInASlowerMeasuredChannelToo) {
  const QString knock = test::Gated(test::Sine(50, 1), 1, 0.01, 1);
  const test::Rig rig({{.inputs = {knock}}, {.serial = 7, .rate_hz = 5000, .inputs = {test::Dc(0.25)}}});
  test::HostedProgram program("modalscope");
  for (const auto& [code, value] : {std::pair{7, 1.0}, {9, 100}, {10, 100}, {3, 0.3}, {1, 1}, {kStart, 0}}) {
    program.SetParam(code, value);
  }
  ASSERT_TRUE(program.WaitForValue(250, 1, kMeasuredCurve, 7499));
  // A pulse in the block from which the mean is learnt lowers the amplitude by 21 mV.
  EXPECT_TRUE(program.WaitForValue(990, 12, kFigures));
}

TEST(TwoRates, ACaptureIsNoLongerThanTheRingOfAFasterMeasuredChannel) {
  const QString knock = test::Gated(test::Sine(50, 1), 1, 0.01, 2);
  const test::Rig rig(
      {{.rate_hz = 50'000, .inputs = {test::Dc(0)}}, {.serial = 7, .rate_hz = 250'000, .inputs = {knock}}});
  test::HostedProgram program("modalscope");
  for (const auto& [code, value] : {std::pair{7, 1.0}, {9, 100}, {10, 100}, {3, 2}, {1, 1}, {kStart, 0}}) {
    program.SetParam(code, value);
  }
  ASSERT_TRUE(program.WaitForValue(-0.25, 1e-6, kTimeAxis));
  EXPECT_TRUE(program.WaitForValue(1000, 25, kFigures, 1));
}

TEST(TwoRates, TheTitleTellsOfARateAtWhichThereIsNeverACapture) {
  const test::Rig rig(
      {{.rate_hz = 1000, .inputs = {test::Dc(0)}}, {.serial = 7, .rate_hz = 1e6, .inputs = {test::Dc(0)}}});
  test::RunningDialog<MainDialog> dialog;
  const auto title_at = [&](int decade) {
    dialog.Edit([&](Settings& s) {
      s.ChooseChannel(kMeasured, 1);
      s.decade = decade;
    });
    return dialog.windowTitle();
  };
  EXPECT_TRUE(title_at(4).endsWith(" : частота дискретизации слишком низка для канала измерений"));
  EXPECT_TRUE(title_at(3).endsWith(" : обработка шумов"));
}

}  // namespace
}  // namespace qelora::modalscope
