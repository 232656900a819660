#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <ranges>

#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/bands/analyser/band_chart.h"
#include "analysis/common/tests/view_value.h"
#include "analysis/octavespec/main_dialog.h"
#include "analysis/octavespec/result_file.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/registry.h"
#include "server/pathctl/pathctl.h"
#include "support/client/client.h"
#include "support/devices/devices.h"
#include "support/input.h"
#include "support/instrument/floating_windows.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::octavespec {
namespace {

using namespace test;
using analysis::BandFraction;

class OctaveDialog : public testing::Test {
 protected:
  QWidget& Find(const QString& name) { return Control(dialog_, name); }
  void EditParameters(const std::function<void(QWidget&)>& change) {
    ASSERT_TRUE(InModalDialog([&] { Click(Find("parameters")); },
                              [&](QWidget& parameters) {
                                change(parameters);
                                Click(Control(parameters, "apply"));
                              }));
  }

  const Rig rig_{RigModule{.bits = 32, .inputs = {Sine(1000, std::numbers::sqrt2 / 1000)}}};
  RunningDialog<MainDialog> dialog_;
};

TEST_F(OctaveDialog, ShowsThePeakAndTheIntegralLevelsAndSavesThem) {
  EXPECT_EQ(dialog_.windowTitle(), "Долеоктавный спектр (1/3) - Sig_1_1");
  EXPECT_FALSE(Find("total").isVisible());
  const QTemporaryDir folder;
  const QString norm = folder.filePath("limit.nrm");
  ASSERT_TRUE(platform::ReplaceFile(norm, "100 50\n10000 70\n"));
  ASSERT_TRUE(WaitForText(Find("total"), "Л= 60.3 дБ"));
  EditParameters([&](QWidget& parameters) {
    EXPECT_EQ(TextOf(Control(parameters, "rate")), "Частота дискретизации, Гц: 25000");
    EXPECT_FALSE(Control(parameters, "weighting").isEnabled());
    Click(Control(parameters, "integral_levels"));
    Choose(Control<QComboBox>(parameters, "weighting"), 3);
    Click(Control(parameters, "average"));
    ChooseFile([&] { Click(Control(parameters, "norm_file")); }, norm);
    Click(Control(parameters, "norm"));
  });
  EXPECT_TRUE(Find("total").isVisible());
  EXPECT_EQ(TextOf(Find("columns_caption")), "Лн   C");
  EXPECT_TRUE(WaitForText(Find("weighted"), "C= 60.3 дБ"));
  EXPECT_EQ(TextOf(Find("peak_frequency")), "1000 Гц");
  EXPECT_TRUE(WaitForReading(Find("peak_level"), 60, 0.01));

  // The average is 0 until the next result.
  QStringList lines;
  EXPECT_TRUE(WaitFor([&] {
    lines = platform::ReadTextLines(ChooseFile([&] { Click(Find("save")); })).value();
    return lines.value(9 + 40) == "1000.000\t60.00\t60.00\t60.00";
  })) << lines.join('\n').toStdString();
  ASSERT_EQ(lines.size(), 9 + 51);
  EXPECT_EQ(lines[0], "Долеоктавный - 1/3 - октавный спектр");
  EXPECT_EQ(lines[3], "Частотный диапазон - от 0.100Гц до 10000.000Гц");
  EXPECT_EQ(lines[6], "Интегральный уровень 60.30\tуровень с коррекцией C 60.30");
  EXPECT_EQ(lines[7], "Частота\tУровень\tСредний\tНорма");

  Click(Find("stop"));
  Click(Find("stop"));
  EXPECT_TRUE(Control<QPushButton>(dialog_, "stop").isChecked());
  EditParameters([](QWidget& parameters) { Control<QLineEdit>(parameters, "comment").setText("Опыт 7"); });
  lines = platform::ReadTextLines(ChooseFile([&] { Click(Find("save")); })).value();
  EXPECT_EQ(lines[2], "Опыт 7");
  EXPECT_NEAR(platform::LeadingNumbers(lines[9 + 40]).at(2), 60, 0.015) << "the average";
  Click(Find("start"));
  EXPECT_FALSE(Control<QPushButton>(dialog_, "stop").isChecked());
}

TEST_F(OctaveDialog, TellsThatTheChannelsCorrectionFileIsMissingOrItsPathTooLong) {
  formats::DeviceConfig device = DeviceAsItIs(1);
  for (const auto& [name, file] : {std::pair("Missing", QString("missing.dtu")), {"Long", QString(50, u'п')}}) {
    device.channels = {{.name = name, .units = "мВ", .AFCH = file}};
    SaveDevicesConfig(device);
    EXPECT_TRUE(WaitForText(dialog_, QString("Долеоктавный спектр (1/3) - %1 (файл поправки не применен)").arg(name)));
  }
}

TEST_F(OctaveDialog, SavesNothingBeforeTheFirstSpectrum) {
  dialog_.Edit([](Settings& settings) { settings.averaging_s = 100; });
  dialog_.Edit([](Settings& settings) { settings.fraction = BandFraction::kOctave; });
  auto& chart = Control<glchart::CGlchartCtrl>(dialog_, "chart");
  EXPECT_FALSE(chart.Valid());
  EXPECT_TRUE(InModalDialog([&] { Click(Find("save")); },
                            [](QWidget& box) { EXPECT_TRUE(TextOf(box).contains("спектра ещё нет")); }));
}

TEST_F(OctaveDialog, OpenSpectrogramKeepsTheFractionButNotTheRest) {
  EditParameters([](QWidget& parameters) {
    for (const char* name : {"spectrogram", "spectrogram_3d", "pass_through"}) Click(Control(parameters, name));
  });
  const QString title = "Долеоктавный спектр (1/3) - %1 - Sig_1_1";
  QStringList captions;
  for (const QWidget* window : QApplication::topLevelWidgets()) {
    if (window->isVisible()) captions << window->windowTitle();
  }
  EXPECT_THAT(captions, testing::IsSupersetOf(
                            {title.arg("Спектрограмма"), title.arg("3-D Спектрограмма"), title.arg("Проходная")}));

  QString refusal;
  EXPECT_TRUE(InModalDialog(
      [&] {
        dialog_.Edit([](Settings& settings) {
          settings.fraction = BandFraction::kOctave;
          settings.y_scale = analysis::YScale::kLinear;
        });
        EXPECT_TRUE(WaitFor([&] { return !refusal.isEmpty(); }));
      },
      [&](QWidget& box) { refusal = dynamic_cast<QMessageBox&>(box).text(); }));
  EXPECT_EQ(refusal, "Нельзя менять вид анализа при включенной спектрограмме!");
  EXPECT_EQ(dialog_.settings().fraction, BandFraction::kThird);
  EXPECT_TRUE(WaitForReading(Find("peak_level"), 1, 1e-3));
}

TEST_F(OctaveDialog, ChartKeepsTheUsersViewUntilItsAxisChanges) {
  auto& chart = Control<glchart::CGlchartCtrl>(dialog_, "chart");
  EXPECT_NEAR(chart.Mathly() + chart.Mathdy(), 140, 0.01);
  chart.SetMathly(30);
  chart.SetMathdy(40);
  QTest::mouseRelease(&chart, Qt::LeftButton);
  EXPECT_EQ(Control<activex::CLn>(dialog_, "total_column").ScaleLow(), 30);

  dialog_.Edit([](Settings& settings) { settings.fraction = BandFraction::kTwelfth; });
  EXPECT_EQ(chart.Size(), 200);
  EXPECT_EQ(chart.Mathlx(), 2500);
  EXPECT_EQ(chart.Mathdy(), 40);
  dialog_.Edit([](Settings& settings) { settings.y_scale = analysis::YScale::kLinear; });
  EXPECT_EQ(chart.Mathly(), 0);
  EXPECT_NEAR(chart.Mathdy(), 10'000, 1);
}

TEST_F(OctaveDialog, TheColumnsStayOnTheChartsScaleHoweverTheUserChangesIt) {
  auto& chart = Control<glchart::CGlchartCtrl>(dialog_, "chart");
  const auto& column = Control<activex::CLn>(dialog_, "total_column");
  glchart::GraphBlock block;
  chart.InWindPtr(block);
  const double whole_span = chart.Mathdy();
  TurnWheel(chart, 5, QPointF(5, block.PlotTop + 0.3 * block.PlotHeight));
  ASSERT_LT(chart.Mathdy(), whole_span);
  EXPECT_NEAR(column.ScaleLow(), chart.Mathly(), 1e-6);
  EXPECT_NEAR(column.ScaleSpan(), chart.Mathdy(), 1e-6);

  chart.SetMathly(30);
  chart.SetMathdy(40);
  QTest::mouseClick(&chart, Qt::RightButton);
  auto* sheet = chart.findChild<QDialog*>({}, Qt::FindDirectChildrenOnly);
  ASSERT_TRUE(sheet);
  const QList<QAbstractButton*> choices = sheet->findChildren<QAbstractButton*>();
  const auto logarithmic_y = std::ranges::find(choices, "Логарифмическая", &QAbstractButton::text);
  const QList<QLabel*> labels = sheet->findChildren<QLabel*>();
  const auto lower_end = std::ranges::find(labels, "Нижняя", &QLabel::text);
  ASSERT_TRUE(logarithmic_y != choices.end() && lower_end != labels.end());
  (*logarithmic_y)->click();
  auto* entry = qobject_cast<QLineEdit*>((*lower_end)->buddy());
  entry->selectAll();
  QTest::keyClicks(entry, "50");
  sheet->accept();
  EXPECT_LT(chart.Mathdy(), 10) << "decades";
  EXPECT_NEAR(column.ScaleLow(), 50, 1e-3);
  EXPECT_NEAR(column.ScaleSpan(), 20, 1e-3);
}

TEST(BandChart, ShowsEveryBandOfANewRateWhereBandsLieAtTheirFrequencies) {
  analysis::BandChart chart;
  const auto set_rate = [&](double rate_hz) {
    std::vector<float> frequencies_hz;
    for (int band = 0; band <= 30; ++band) frequencies_hz.push_back(rate_hz / 2 * std::pow(10, (band - 30) / 10.0));
    chart.SetBands(frequencies_hz, rate_hz);
  };
  const auto expect_all = [&](double rate_hz) {
    EXPECT_NEAR(chart.ShownX().from, rate_hz / 2000, 0.01);
    EXPECT_EQ(chart.ShownX().to, rate_hz / 2);
  };
  set_rate(2500);
  chart.SetTypeXAxis(static_cast<int>(glchart::XScale::kLinear));
  set_rate(25'000);
  expect_all(25'000);

  glchart::GraphBlock stored;
  chart.InWindPtr(stored);
  set_rate(2500);
  chart.Restore(stored);
  expect_all(2500);
}

TEST_F(OctaveDialog, AStoppedResultAndItsCollectedCurvesFollowTheScale) {
  ASSERT_TRUE(WaitForReading(Find("peak_level"), 60, 0.01));
  dialog_.Edit(
      [](Settings& settings) { settings.maximum_curve = settings.minimum_curve = settings.average_curve = 1; });
  const auto saved_is = [&](double level) {
    const QString path = ChooseFile([&] { Click(Find("save")); });
    return testing::Matches(testing::Pointwise(testing::DoubleNear(0.015), {1000.0, level, level, level, level}))(
        platform::LeadingNumbers(platform::ReadTextLines(path)->value(9 + 40)));
  };
  ASSERT_TRUE(WaitFor([&] { return saved_is(60); }));
  Click(Find("stop"));
  dialog_.Edit([](Settings& settings) { settings.y_scale = analysis::YScale::kLinear; });
  EXPECT_TRUE(WaitForReading(Find("peak_level"), 1, 2e-3));
  EXPECT_TRUE(saved_is(1));

  Click(Find("start"));
  dialog_.Edit([](Settings& settings) { settings.integration = analysis::Integration::kIntegral; });
  auto& chart = Control<glchart::CGlchartCtrl>(dialog_, "chart");
  chart.SetPx(40);
  EXPECT_TRUE(WaitFor([&] {
    const QString readout = analysis::ReadoutOf(chart);  // 1 / (2000 π)
    return readout.contains("Уровень(СКЗ) 0.000159") && readout.contains("Сред 0.000159");
  })) << analysis::ReadoutOf(chart).toStdString();
}

TEST_F(OctaveDialog, PlaybackStartsTheAnalysisAndASeekShowsTheBandsBeforeItsTarget) {
  constexpr double kToneDb = 56.99;
  LaggingRecord record(dialog_.port());
  ASSERT_TRUE(WaitFor([&] { return dialog_.windowTitle().endsWith("Tone1"); }));
  Click(Find("stop"));
  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_FALSE(Control<QPushButton>(dialog_, "stop").isChecked());
  EXPECT_TRUE(WaitForReading(Find("peak_level"), kToneDb, 0.01)) << TextOf(Find("peak_level")).toStdString();

  // Another integration needs a new result, and only a seek brings one now.
  dialog_.Edit([](Settings& settings) { settings.integration = analysis::Integration::kDerivative; });
  record.Seek(2.5);
  EXPECT_TRUE(WaitForReading(Find("peak_level"), kToneDb + 20 * std::log10(2000 * std::numbers::pi), 0.01));
}

TEST_F(OctaveDialog, ADescribedChannelMakesNoStepCountTwice) {
  dataport::CDataportCtrl& port = dialog_.port();
  std::atomic<int> steps = 0;
  frame::CThreadDataport reader(port);
  analysis::BandReader bands(reader, port);
  const double start_s = std::floor(port.CurrentTime(0));
  bands.Read({0}, analysis::BandBank::Build(BandFraction::kOctave, 25'000, analysis::BandUse::kSpectrum).value(),
             [&](auto) { ++steps; });
  EXPECT_TRUE(WaitFor([&] {
    emit port.Modify(dataport::ModifyReason::kChannelDescribed);
    return steps > 20;
  }));
  reader.Stop();
  EXPECT_LE(steps, (port.CurrentTime(0) - start_s) / analysis::kBandStepSeconds + 2);
}

TEST_F(OctaveDialog, TheLowBandsHoldNothingFromBeforeTheirChannelGotAnotherUnit) {
  constexpr int kRateHz = 1000;
  Publisher source("source", kRateHz);
  source.Append(std::vector(30 * kRateHz, 1000.0f));
  dataport::CDataportCtrl& port = dialog_.port();
  ASSERT_TRUE(WaitFor([&] { return port.QuanChan() == 2 && port.CurrentTime(1) >= 30; }));
  std::atomic<int> steps = 0;
  std::atomic<float> greatest = 0;
  frame::CThreadDataport reader(port);
  analysis::BandReader bands(reader, port);
  reader.Prepare({.channels = {1}});
  source.VrtChnInfo(0, "source", "g", kRateHz, 10, 1, 1);
  ASSERT_TRUE(WaitFor([&] { return port.Conversion(1) == "g"; }));
  bands.Read({1}, analysis::BandBank::Build(BandFraction::kThird, kRateHz, analysis::BandUse::kSpectrum).value(),
             [&](const analysis::BandReader::Step& step) {
               for (int decade = 0; decade < analysis::DecadeBlocks::kCount; ++decade) {
                 for (const float sample : step.blocks[0][decade]) greatest = std::max(greatest.load(), sample);
               }
               ++steps;
             });
  source.Append(std::vector(30 * kRateHz, 1.0f));
  EXPECT_TRUE(WaitFor([&] { return steps > 100; }));
  reader.Stop();
  EXPECT_GT(greatest.load(), 0.9f);
  EXPECT_LT(greatest.load(), 10.0f);
}

TEST_F(OctaveDialog, AnInterruptionThatOutlastsTheRingIsBlankInTheSpectrogram) {
  constexpr int kRateHz = 25'000, kToneBand = 40;
  Publisher source("source", kRateHz);
  const auto feed = [&](int seconds) {
    for (; seconds > 0; --seconds) source.Append(SineBlock(kRateHz, 0.04));
  };
  feed(3);
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels().Count() == 2; }));
  dialog_.Edit([](Settings& s) {
    s.ChooseChannel(1);
    s.averaging_s = 1;
    s.spectrogram = 1;
  });
  const auto& rows = Control<activex::SpectrogramView>(ShownWindow("- Спектрограмма -"), "view");
  const auto has_tone = [&](int age) {
    const int row = rows.Rows() - 1 - age;
    return !rows.Row(row).empty() && rows.Cell(kToneBand, row) > 0;
  };
  feed(3);
  ASSERT_TRUE(WaitFor([&] { return has_tone(1); }));
  source.Skip(25 * kRateHz);
  feed(4);
  // What had not been read by then is gone with the ring.
  const auto has_earlier_tone = [&] { return std::ranges::any_of(std::views::iota(29, 34), has_tone); };
  EXPECT_TRUE(WaitFor([&] { return has_tone(1) && has_earlier_tone(); }));
  for (int age = 5; age < 27; ++age) EXPECT_FALSE(has_tone(age)) << age;
}

TEST_F(OctaveDialog, AnAverageHoldsNothingFromBeforeAGapThatIsLongerThanItself) {
  dialog_.Edit([](Settings& s) { s.averaging_s = 4; });
  ASSERT_TRUE(WaitForReading(Find("peak_level"), 60, 0.1));
  RunEventsFor(std::chrono::seconds(2));
  rig_.Rewrite({.serial = 7, .inputs = {Dc(0)}});
  ASSERT_TRUE(WaitFor([&] { return dialog_.windowTitle().endsWith(" (отключен)"); }));
  RunEventsFor(std::chrono::seconds(5));
  const QString before = TextOf(Find("peak_level"));
  rig_.Rewrite({.bits = 32, .inputs = {Sine(1000, std::numbers::sqrt2 / 10)}});
  ASSERT_TRUE(WaitFor([&] { return TextOf(Find("peak_level")) != before; }));
  EXPECT_NEAR(*NumberIn(Find("peak_level")), 100, 0.1);
}

TEST_F(OctaveDialog, AChannelThatIsSlowerThanTheStepsHasItsLevelToo) {
  Publisher source("source", 0.5);
  ASSERT_TRUE(WaitFor([&] { return dialog_.channels().Count() == 2; }));
  dialog_.Edit([](Settings& s) {
    s.ChooseChannel(1);
    s.averaging_s = 1;
  });
  float sample = 1;
  EXPECT_TRUE(WaitFor([&] {
    source.Append(std::vector(1, sample = -sample));
    return NumberIn(Find("peak_level")).has_value();
  }));
}

TEST_F(OctaveDialog, MissingFilterFileEndsTheProgramWithAMessage) {
  const QTemporaryDir empty;
  platform::RegistryKey(platform::Hive::kLocalMachine).Write(pathctl::kInstallLocation, empty.path() + '/');
  EXPECT_TRUE(
      InModalDialog([&] { dialog_.Edit([](Settings& settings) { settings.fraction = BandFraction::kOctave; }); },
                    [](QWidget& box) { EXPECT_EQ(dynamic_cast<QMessageBox&>(box).text(), "Error loading flt file"); }));
  EXPECT_TRUE(dialog_.IsClosing());
}

TEST(OctaveResultFile, HasTwoDecimalsOfADecibelAndElseTheDigitsOfTheSmallestStep) {
  const QTemporaryDir folder;
  const double bands_hz[] = {1, 2};
  const Result result{.levels = {1.23456f, 2}, .total_db = 10, .weighted_db = 5};
  const struct {
    analysis::YScale y_scale;
    float min_level;
    const char* row;
    analysis::Integration integration = analysis::Integration::kNone;
  } cases[] = {{analysis::YScale::kLinear, 0.003f, "1.00\t1.2346"},
               {analysis::YScale::kLinear, 0.003f, "1.00\t1.234560", analysis::Integration::kDoubleIntegral},
               {analysis::YScale::kLinear, 0, "1.00\t1"},
               {analysis::YScale::kDecibel, 0.3f, "1.00\t1.23"},
               {analysis::YScale::kDecibel, 10, "1.00\t1.23"}};
  for (const auto& [y_scale, min_level, row, integration] : cases) {
    const Settings settings{.header = {}, .integration = integration, .y_scale = y_scale};
    ASSERT_TRUE(
        WriteResultTable(folder.filePath("a.dtu"), {settings, {.min_level = min_level}, "мВ", bands_hz, result, {}}));
    EXPECT_EQ(platform::ReadTextLines(folder.filePath("a.dtu"))->value(9), row);
  }
}

}  // namespace
}  // namespace qelora::octavespec
