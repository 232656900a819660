#include <QApplication>
#include <QCheckBox>
#include <QFile>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>
#include <atomic>
#include <cmath>
#include <numbers>
#include <optional>
#include <thread>

#include "activex/spectrogram/spectrogram_view.h"
#include "activex/xychart/cursor.h"
#include "analysis/common/readout_texts.h"
#include "analysis/common/tests/view_value.h"
#include "analysis/crossspec/main_dialog.h"
#include "dsp/statistics.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::crossspec {
namespace {

using analysis::CrossPoint;
using analysis::WindowKind;
using namespace test;
using namespace std::chrono_literals;

QELORA_INSTRUMENT_SCENARIO(crossspec, .settings_file = "crossspec01.cfg", .block_size = 54'464, .copy_data_code = 3,
                           .family = frame::Family::kOlder, .probe = {332, 4});

constexpr int kToneLine = 80;
constexpr double kMillivolt = 0.001;

/// Channel 1 is half of channel 0, 60° behind. Channel 3 is the noise of channel 2 and as much of its own.
class Crossspec : public testing::Test {
 protected:
  Rig rig_{RigModule{.bits = 32,
                     .inputs = {Sine(1000, kMillivolt), Sine(1000, kMillivolt / 2, -60), Noise(0.01, 1),
                                Sum({Noise(0.01, 1), Noise(0.01, 2)})},
                     .more_keys = R"("range": 0.1)"}};
};

/// The program on the pair of tones, with its cursor on their line.
class Analyser : public RunningDialog<MainDialog> {
 public:
  Analyser() {
    Edit([](Settings& s) {
      s.channels = {0, 1};
      s.averaging_s = 0.2f;
    });
    Chart().SetPx(kToneLine);
  }

  glchart::CGlchartCtrl& Chart() { return Control<glchart::CGlchartCtrl>(*this, "chart"); }
  QString Pair() { return channels()[settings().channels[0]].name + "-" + channels()[settings().channels[1]].name; }

  void ChangeParameters(const std::function<void(QWidget&)>& change) {
    ASSERT_TRUE(InModalDialog([this] { QTest::keyClick(this, Qt::Key_Escape); },
                              [&](QWidget& dialog) {
                                change(dialog);
                                Click(Control(dialog, "apply"));
                              }));
  }

  /// Lets the channels advance.
  void WaitSeconds(double seconds) {
    const double end_s = port().CurrentTime(0) + seconds;
    ASSERT_TRUE(WaitFor([&] { return port().CurrentTime(0) > end_s; }));
  }
};

double ToneValue(const QWidget& window) {
  return analysis::NewestValue(Control(window, "view"), kToneLine, 1000);
}

TEST_F(Crossspec, ReadsATonePairAtTheCursorAndSavesIt) {
  Analyser analyser;
  EXPECT_EQ(analyser.windowTitle(), "Взаимный узкополосный спектр - " + analyser.Pair());
  for (const QString text : {"R=0.125", "I=0.217", "F=60.00", "Kg=1.0000", "A1=0.5", "A2=0.125", "Hr=0.25", "Hi=0.433",
                             "Hm=0.5", "Km=0.125"}) {
    ASSERT_TRUE(WaitForText(Control(analyser, text.section('=', 0, 0)), text));
  }
  EXPECT_LT(analyser.Chart().Mathdy(), 1) << "the levels fit the spectrum and not the channel's 100 mV";

  analyser.ChangeParameters([](QWidget& dialog) { Control<QLineEdit>(dialog, "comment").setText("100%d"); });
  const QString path = ChooseFile([&] { Click(Control(analyser, "record")); });
  EXPECT_TRUE(path.contains("/crossspec_") && path.endsWith(".dtu")) << path.toStdString();
  const QStringList lines = platform::ReadTextLines(path).value();
  ASSERT_EQ(lines.size(), 8 + 1000);
  EXPECT_EQ(lines.mid(0, 4), (QStringList{"Взаимный узкополосный спектр",
                                          analyser.channels()[0].name + "  " + analyser.channels()[1].name, "100%d",
                                          "Частотный диапазон - от 0.00Гц до 12500.00Гц"}));
  EXPECT_EQ(lines[7], QString("Гц\t%1*%1\t%1*%1\t%1*%1\tград\t%1^2\t%1^2").arg(analyser.channels()[0].unit));
  EXPECT_TRUE(lines.back().startsWith("12487.500000\t") && lines.back().endsWith('\t'));

  const std::vector<double> row = platform::LeadingNumbers(lines[8 + kToneLine]);
  const std::vector<double> expected{1000, 0.25, 0.125, 0.21651, 60, 0.5, 0.125, 1, 0.5, 0.25, 0.43301, 0.125};
  ASSERT_EQ(row.size(), expected.size());
  for (std::size_t i = 0; i < row.size(); ++i) EXPECT_NEAR(row[i] / expected[i], 1, 1e-4) << "column " << i;

  analyser.ChangeParameters([](QWidget& dialog) { Choose(Control<QComboBox>(dialog, "integration"), 1); });
  ASSERT_TRUE(WaitFor([&] { return std::abs(analyser.spectrum()[kToneLine].s11 - 1.974e7) < 0.001e7; }));
  EXPECT_GT(analyser.Chart().Mathdy(), 0.9e7) << "the scale has followed";
  EXPECT_EQ(platform::ReadTextLines(ChooseFile([&] { Click(Control(analyser, "record")); })).value()[7],
            QString("Гц\t%1*%1/с^2\t%1*%1/с^2\t%1*%1/с^2\tград\t%1^2/с^2\t%1^2/с^2").arg(analyser.channels()[0].unit));
}

TEST_F(Crossspec, SaysThatTheModuleIsUnpluggedAlsoInWhatItSavesThen) {
  const Publisher keeps_the_inputs_listed("Other", 1000);
  Analyser analyser;
  ASSERT_TRUE(WaitForText(Control(analyser, "F"), "F=60.00"));
  const auto [first, second] = std::pair(analyser.channels()[0].name, analyser.channels()[1].name);
  rig_.UnplugAll();
  const QString mark = " (отключен)";
  EXPECT_TRUE(WaitFor([&] { return analyser.windowTitle().endsWith(first + mark + "-" + second + mark); }));
  for (const auto* bar : analyser.findChildren<activex::CLevelbarCtrl*>()) {
    EXPECT_TRUE(WaitFor([&] { return bar->Level() == 0; })) << "still lit";
  }
  const QString path = ChooseFile([&] { Click(Control(analyser, "record")); });
  EXPECT_EQ(platform::ReadTextLines(path).value()[1], first + mark + "  " + second + mark);
}

TEST_F(Crossspec, EqualNoiseOfItsOwnLowersTheCoherenceToTheRootOfAHalf) {
  Analyser analyser;
  analyser.Edit([](Settings& s) {
    s.channels = {2, 3};
    s.averaging_s = 2;
  });
  ASSERT_TRUE(WaitFor([&] { return analyser.spectrum()[kToneLine].s11 > 0; }));
  EXPECT_NEAR(dsp::Mean(analyser.spectrum().Curve(&CrossPoint::Coherence)), 0.71, 0.02);
}

TEST_F(Crossspec, NothingIsMeasuredBetweenStopAndStart) {
  Analyser analyser;
  ASSERT_TRUE(WaitForText(Control(analyser, "F"), "F=60.00"));
  Click(Control(analyser, "stop"));
  analyser.Edit([](Settings& s) { s.open.phase_graph = s.open.coherence_graph = 1; });
  const QWidget& coherence = *analyser.windows().Find(WindowKind::kCoherenceGraph);
  EXPECT_NEAR(ToneValue(coherence), 1, 0.01);
  auto& graph = Control<glchart::CGlchartCtrl>(coherence, "view");
  Click(Control(coherence, "own_noise"));
  EXPECT_LT(ToneValue(coherence), 0.05);
  EXPECT_LT(graph.Mathdy(), 0.1) << "the levels are the noise's";
  Click(Control(coherence, "own_noise"));
  EXPECT_EQ(graph.Mathdy(), 1.2);
  EXPECT_NEAR(ToneValue(*analyser.windows().Find(WindowKind::kPhaseGraph)), 60, 0.01);
  analyser.Edit([](Settings& s) { s.channels = {1, 0}; });
  analyser.WaitSeconds(0.5);
  EXPECT_EQ(TextOf(Control(analyser, "A1")), "A1=0");
  EXPECT_TRUE(InModalDialog([&] { Click(Control(analyser, "record")); },
                            [](QWidget& box) { EXPECT_EQ(TextOf(box), analysis::kNothingToSaveText); }));
  Click(Control(analyser, "start"));
  EXPECT_FALSE(Control<QPushButton>(analyser, "stop").isChecked());
  EXPECT_TRUE(WaitForText(Control(analyser, "F"), "F=-60.00"));
}

TEST_F(Crossspec, AnAverageAfterStartHoldsNothingFromBeforeStop) {
  constexpr int kLine = 10;
  std::atomic<float> peak = 1;
  const LivePublisher source("source", 1000, [&](std::int64_t n) {
    return peak * static_cast<float>(std::sin(std::numbers::pi / 5 * static_cast<double>(n % 10)));
  });
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().contains("source"); }));
  analyser.Edit([&](Settings& s) {
    s.channels.fill(static_cast<int>(analyser.channels().Names().indexOf("source")));
    s.block_length = 100;
    s.averaging_s = 2;
  });
  ASSERT_TRUE(WaitFor([&] { return std::abs(analyser.spectrum()[kLine].s11 - 0.5) < 0.01; }));
  analyser.WaitSeconds(1);
  Click(Control(analyser, "stop"));
  peak = 2;
  analyser.WaitSeconds(1);
  Click(Control(analyser, "start"));
  ASSERT_TRUE(WaitFor([&] { return analyser.spectrum()[kLine].s11 > 0.6; }));
  EXPECT_NEAR(analyser.spectrum()[kLine].s11, 2, 0.02);
}

TEST_F(Crossspec, AnAverageGoesOnAfterAGapThatIsShorterThanItself) {
  Publisher source("source", 1000);
  const auto feed = [&](int samples, float peak) { source.Append(SineBlock(samples, 0.1, peak)); };
  feed(7000, 1);
  Analyser analyser;
  analyser.Edit([&](Settings& s) {
    s.channels.fill(analyser.channels().Count() - 1);
    s.block_length = 100;
    s.averaging_s = 2;
  });
  // One average, and half of the next.
  feed(3000, 1);
  ASSERT_TRUE(WaitFor([&] { return std::abs(analyser.spectrum()[10].s11 - 0.5) < 0.01; }));
  source.Skip(2500);
  feed(2500, 2);
  ASSERT_TRUE(WaitFor([&] { return analyser.spectrum()[10].s11 > 0.6; }));
  EXPECT_NEAR(analyser.spectrum()[10].s11, 2, 0.02);

  for (int i = 0; i < 5; ++i) {
    source.Skip(300);
    feed(1000, 4);
  }
  EXPECT_TRUE(WaitFor([&] { return std::abs(analyser.spectrum()[10].s11 - 8) < 0.1; })) << "no second without a pause";

  analyser.Edit([](Settings& s) { s.block_length = 3000; });
  for (int i = 0; i < 5; ++i) {
    source.Skip(300);
    feed(4000, 2);
  }
  EXPECT_TRUE(WaitFor([&] {
    return analyser.spectrum().Points() == 1500 && std::abs(analyser.spectrum()[300].s11 - 2) < 0.02;
  })) << "the blocks are longer than the average";
}

TEST_F(Crossspec, AnExponentialAverageGoesOnWhenItsTimeChanges) {
  Analyser analyser;
  // Other blocks tell its spectrum from the linear average before it.
  analyser.Edit([](Settings& s) {
    s.averaging = analysis::Averaging::kExponential;
    s.block_length /= 2;
  });
  const auto power = [&] { return analyser.spectrum()[kToneLine / 2].s11; };
  ASSERT_TRUE(WaitFor([&] { return analyser.spectrum().Points() == 500 && std::abs(power() - 0.5) < 0.005; }));
  analyser.Edit([](Settings& s) { s.averaging_s = 100; });
  analyser.WaitSeconds(1);
  EXPECT_NEAR(power(), 0.5, 0.01);
}

TEST_F(Crossspec, ReadsASlowerChannelAtTheFirstOnesRateAndSurvivesItsGaps) {
  constexpr int kSlowHz = 12'500;
  Publisher slow("slow", kSlowHz);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().contains("slow"); }));
  analyser.Edit([&](Settings& s) {
    s.channels[1] = static_cast<int>(analyser.channels().Names().indexOf("slow"));
    s.averaging = analysis::Averaging::kExponential;
  });

  // A tenth of a second at a time, in step with the module; every tenth piece is missing.
  std::vector<float> piece(kSlowHz / 10);
  for (std::size_t i = 0; i < piece.size(); ++i) piece[i] = std::sin(2 * std::numbers::pi * 1000 * i / kSlowHz);
  int pieces = 0;
  const auto publish = [&] {
    for (; pieces < 10 * analyser.port().CurrentTime(0); ++pieces) {
      pieces % 10 == 5 ? slow.Skip(std::ssize(piece)) : void(slow.Append(piece));
    }
  };
  publish();
  const int enough = pieces + 12;
  EXPECT_TRUE(WaitFor([&] {
    publish();
    return pieces > enough && std::abs(analyser.spectrum()[kToneLine].ResponseModulus() - 1) < 0.002;
  }));
}

TEST_F(Crossspec, ParametersThatAreOpenedWhileTheListShiftsNameTheSameChannels) {
  auto leaving = std::make_unique<Publisher>("leaving", 100);
  const Publisher neighbour("neighbour", 25'000), staying("staying", 25'000);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().endsWith("staying"); }));
  analyser.Edit([&](Settings& s) { s.channels[1] = analyser.channels().Count() - 1; });
  leaving.reset();
  while (analyser.port().QuanChan() == analyser.channels().Count()) std::this_thread::sleep_for(1ms);
  analyser.ChangeParameters([](QWidget&) {});
  EXPECT_TRUE(analyser.Pair().endsWith("-staying")) << analyser.Pair().toStdString();
}

TEST_F(Crossspec, AnotherChannelThatComesOrIsDescribedAnewRepeatsNoBlocks) {
  Publisher other("other", 100);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().contains("other"); }));
  const double start_s = analyser.port().CurrentTime(0);
  analyser.Edit([](Settings& s) {
    s.block_length = 1000;
    s.averaging_s = 0.1f;
    s.open.spectrograms[0] = 1;
  });
  for (int i = 0; i < 15; ++i) {
    const QString name = QString::number(i);
    const Publisher guest("guest " + name, 100);
    other.VrtChnInfo(0, name, "mV", 100, 1, 0, 1);
    ASSERT_TRUE(WaitFor([&] { return analyser.channels().Names().contains(name); }));
    analyser.WaitSeconds(0.05);
  }

  const auto& history = Control<activex::SpectrogramView>(*analyser.windows().Find(WindowKind::kSpectrogram), "view");
  int rows = 0;
  for (int row = 0; row < history.Rows(); ++row) rows += history.Cell(kToneLine / 2, row) > 0.2;
  EXPECT_GT(rows, 0);
  EXPECT_LE(rows, 10 * (analyser.port().CurrentTime(0) - std::floor(start_s)) + 2);
}

TEST_F(Crossspec, AnotherChannelOfTheSameNameBeginsANewHistory) {
  const auto signal = [](std::int64_t n) { return n % 10 < 5 ? 1.0f : -1.0f; };
  const LivePublisher source("source", 1000, signal), twin("source", 1000, signal);
  Analyser analyser;
  ASSERT_TRUE(WaitFor([&] { return analyser.channels().Count() == 6; }));
  analyser.Edit([](Settings& s) {
    s.channels.fill(5);
    s.block_length = 100;
    s.open.spectrograms[0] = 1;
  });
  const auto& rows = Control<activex::SpectrogramView>(*analyser.windows().Find(WindowKind::kSpectrogram), "view");
  ASSERT_TRUE(WaitFor([&] { return !rows.Row(rows.Rows() - 1).empty(); }));
  analyser.Edit([](Settings& s) { s.channels.fill(4); });
  EXPECT_TRUE(rows.Row(rows.Rows() - 1).empty());
}

TEST_F(Crossspec, WaitsForAWholeBlockAfterAGapSaysSoAndLeavesThatTimeBlank) {
  Publisher source("source", 5000);
  const auto feed = [&](int seconds) {
    for (; seconds > 0; --seconds) source.Append(SineBlock(5000, 0.1));
  };
  feed(7);
  Analyser analyser;
  analyser.Edit([&](Settings& s) {
    s.channels.fill(analyser.channels().Count() - 1);
    s.block_length = 25'000;
    s.averaging_s = 1;
    s.open.spectrograms[0] = 1;
  });
  const auto& rows = Control<activex::SpectrogramView>(*analyser.windows().Find(WindowKind::kSpectrogram), "view");
  const auto count = [&](auto&& is_counted) {
    int counted = 0;
    for (int row = 0; row < rows.Rows(); ++row) counted += !rows.Row(row).empty() && is_counted(rows.Cell(0, row));
    return counted;
  };
  feed(2);
  ASSERT_TRUE(WaitFor([&] { return count([](float) { return true; }) > 0; }));
  const QString title = analyser.windowTitle();
  source.Skip(2500);
  feed(1);
  EXPECT_TRUE(WaitFor([&] { return analyser.windowTitle() == title + " : ожидание данных, 4 с"; }));
  feed(6);
  EXPECT_TRUE(WaitFor([&] { return analyser.windowTitle() == title; }));
  EXPECT_TRUE(WaitFor([&] { return count([](float level) { return std::isnan(level); }) == 5; })) << "from 9 to 14.5 s";
}

TEST_F(Crossspec, AllFifteenWindowsShowTheirQuantityAndReportToThePanel) {
  Analyser analyser;
  Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  analyser.ChangeParameters([](QWidget& dialog) {
    for (QCheckBox* box : dialog.findChildren<QCheckBox*>()) Click(*box);
  });
  ASSERT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW, 15));

  const struct {
    std::vector<int> kinds;
    QString name;
    double value;
  } quantities[] = {
      {{1, 6, 10}, "Действительная часть", 0.125},
      {{2, 7, 11}, "Мнимая часть", 0.21651},
      {{3}, "Фаза", 60},
      {{4, 8, 12}, "Коэффициент когерентности", 1},
      {{15}, "Переходная характеристика", 0.5},
      {{5, 9}, "Модуль взаимного спектра", 0.25},
  };
  for (const auto& quantity : quantities) {
    for (const int kind : quantity.kinds) {
      const QWidget* window = analyser.windows().Find(WindowKind{kind});
      ASSERT_TRUE(window && window->isVisible()) << kind;
      EXPECT_EQ(window->windowTitle(), "Взаимный узкополосный спектр - " + quantity.name + "-" + analyser.Pair());
      ASSERT_TRUE(WaitFor([&] { return std::abs(ToneValue(*window) - quantity.value) < 0.002; })) << kind;
    }
  }

  const QWidget& coherence = *analyser.windows().Find(WindowKind::kCoherenceGraph);
  Click(Control(coherence, "own_noise"));
  EXPECT_TRUE(WaitFor([&] { return ToneValue(coherence) < 0.05; }));

  Click(Control(*analyser.windows().Find(WindowKind::kNyquist3D), "exit"));
  const WindowFlags open = panel.Get<Settings>().open;
  EXPECT_TRUE(open.nyquist && !open.nyquist_3d);
}

TEST_F(Crossspec, ANewIntegrationBringsItsLevelsToEveryWindow) {
  Analyser analyser;
  analyser.Edit([](Settings& s) { s.open.real_graph = s.open.spectrograms[0] = s.open.nyquist = 1; });
  const auto window = [&](WindowKind kind) -> const QWidget& { return *analyser.windows().Find(kind); };
  const auto& real = Control<glchart::CGlchartCtrl>(window(WindowKind::kRealGraph), "view");
  const auto& spectrogram = Control<activex::SpectrogramView>(window(WindowKind::kSpectrogram), "view");
  const auto& nyquist = Control<xychart::CXychartCtrl>(window(WindowKind::kNyquist), "view");
  for (const auto& [integration, level] :
       {std::pair(analysis::Integration::kNone, 0.25),
        {analysis::Integration::kDoubleIntegral, 0.25 / std::pow(2000 * std::numbers::pi, 4)},
        {analysis::Integration::kSecondDerivative, 0.25 * std::pow(2000 * std::numbers::pi, 4)}}) {
    analyser.Edit([&](Settings& s) { s.integration = integration; });
    ASSERT_TRUE(WaitFor([&] { return std::abs(analyser.Chart().Mathdy() / level - 1.1) < 0.01; }));
    EXPECT_NEAR(real.Mathdy() / level, 2.2, 0.02);
    EXPECT_NEAR(spectrogram.LevelSpan() / level, 1.1, 0.01);
    EXPECT_NEAR(nyquist.MathDX() / level, 0.5, 0.2);
    EXPECT_TRUE(xychart::ReadCursor(nyquist.model())) << "the read-out is empty";
  }
}

TEST_F(Crossspec, TheNyquistDiagramsPlotTheChosenBand) {
  Analyser analyser;
  analyser.Edit([](Settings& s) { s.open.nyquist = s.open.nyquist_3d = 1; });
  QWidget& flat = *analyser.windows().Find(WindowKind::kNyquist);
  QWidget& spatial = *analyser.windows().Find(WindowKind::kNyquist3D);
  EXPECT_EQ(spatial.windowTitle(), "Взаимный узкополосный спектр - Диаграмма Найквиста 3D-" + analyser.Pair());
  EXPECT_EQ(TextOf(Control(flat, "to")), "12500.00");

  Type(Control(flat, "from"), "905,0");
  Type(Control(flat, "to"), "1100");
  constexpr int kTonePlace = 8;  // Place 0 holds the band's last line, at 1100 Hz.
  for (QWidget* window : {&flat, &spatial}) {
    const auto& plotter = Control<xychart::CXychartCtrl>(*window, "view");
    ASSERT_EQ(plotter.NumPoints(), 16);
    EXPECT_EQ(plotter.MathLZ(), 905);
    EXPECT_FLOAT_EQ(plotter.model().TimeOf(kTonePlace), 1000);
    EXPECT_EQ(plotter.model().axes[xychart::kY].format, "Уровень %.6g mV*mV");
    const xychart::Points& points = plotter.model().points;
    EXPECT_TRUE(WaitFor([&] { return std::abs(points[xychart::kX][kTonePlace] - 0.125) < 1e-4; }));
    EXPECT_NEAR(points[xychart::kY][kTonePlace], 0.21651, 1e-4);
    EXPECT_LT(plotter.MathDX(), 0.3) << "the figure fills the window";
  }
  EXPECT_EQ(analyser.CollectedSettings().nyquist_first_line, 73);

  Control<QLineEdit>(flat, "to").setText("800");
  EXPECT_TRUE(InModalDialog([&] { Click(Control(flat, "apply")); },
                            [](QWidget& box) {
                              EXPECT_EQ(static_cast<QMessageBox&>(box).text(),
                                        "Конечная частота не может быть меньше начальной!");
                            }));
  const auto& plotter = Control<xychart::CXychartCtrl>(flat, "view");
  EXPECT_EQ(plotter.NumPoints(), 16);

  // "Стоп" holds one diagram while the other goes on, until it is pressed again.
  const auto shows_tone = [](QWidget& window, double real) {
    return std::abs(Control<xychart::CXychartCtrl>(window, "view").model().points[xychart::kX][kTonePlace] - real) <
           1e-4;
  };
  Click(Control(flat, "stop"));
  analyser.Edit([](Settings& s) { s.channels = {0, 0}; });
  EXPECT_TRUE(WaitFor([&] { return shows_tone(spatial, 0.5); }));
  EXPECT_FALSE(shows_tone(flat, 0.5));
  Click(Control(flat, "stop"));
  EXPECT_TRUE(WaitFor([&] { return shows_tone(flat, 0.5); }));

  // Another range brings the whole band back, on the frequency axis and not on the real one.
  const float real_span = plotter.MathDX();
  analyser.Edit([](Settings& s) { s.decade = 1; });
  EXPECT_EQ(plotter.NumPoints(), 1000);
  EXPECT_EQ(plotter.MathDZ(), 1250);
  EXPECT_EQ(plotter.MathDX(), real_span);
}

TEST_F(Crossspec, PlaybackStartsTheAnalysisAndASeekShowsTheSpectrumBeforeItsTarget) {
  Analyser analyser;
  LaggingRecord record(analyser.port());
  ASSERT_TRUE(WaitFor([&] { return analyser.windowTitle().endsWith("Tone1-Tone2"); }));
  Click(Control(analyser, "stop"));

  ASSERT_TRUE(record.PlayToEnd());
  EXPECT_TRUE(WaitForText(Control(analyser, "F"), "F=90.00"));
  record.Seek(1.5);
  EXPECT_TRUE(WaitForText(Control(analyser, "F"), "F=30.00"));
}

TEST_F(Crossspec, GoesOnWithTheChosenChannelsAfterARecordOfFewer) {
  Analyser analyser;
  analyser.Edit([](Settings& s) { s.channels = {3, 2}; });
  const auto stop_playback = [&] { analyser.port().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave; };
  for (const bool chooses_another : {false, true}) {
    LaggingRecord record(analyser.port());
    ASSERT_TRUE(WaitFor([&] { return analyser.Pair() == "Tone2-Tone2"; }));
    analyser.Edit([&](Settings& s) {
      s.averaging_s = 0.3f;
      if (chooses_another) s.channels[0] = 0;
    });
    stop_playback();
    ASSERT_TRUE(WaitFor([&] { return !analyser.Pair().contains("Tone"); }));
    EXPECT_EQ(analyser.settings().channels, (std::array{3, 2})) << "A place in a record means nothing afterwards.";
  }
}

TEST_F(Crossspec, StartsOnTheChosenChannelsAfterItWasClosedDuringARecordOfFewer) {
  Client client;
  std::optional<Analyser> first(std::in_place);
  first->Edit([](Settings& s) { s.channels = {3, 2}; });
  {
    const LaggingRecord record(first->port());
    ASSERT_TRUE(WaitFor([&] { return first->Pair() == "Tone2-Tone2"; }));
    first.reset();
    client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    ASSERT_TRUE(WaitFor([&] { return client.QuanChan() > 2; }));
  }
  RunningDialog<MainDialog> second;
  EXPECT_EQ(second.settings().channels, (std::array{3, 2}));
}

TEST_F(Crossspec, TheSettingsFileKeepsTheZoomButReopensNoWindow) {
  const Client keeps_the_server;
  {
    Analyser first;
    first.Edit([](Settings& s) { s.open.phase_graph = 1; });
    first.Chart().SetMathdx(2000);
  }
  RunningDialog<MainDialog> second;
  EXPECT_EQ(second.settings().channels, (std::array{0, 1}));
  EXPECT_FALSE(second.windows().Find(WindowKind::kPhaseGraph));
  EXPECT_TRUE(WaitFor([&] { return Control<glchart::CGlchartCtrl>(second, "chart").Mathdx() == 2000; }));
}

TEST(CrossspecRates, TheLongestBlockIsOneThatAFasterSecondChannelDelivers) {
  const Rig rig(
      {{.rate_hz = 50'000, .inputs = {Sine(100, 1)}}, {.serial = 7, .rate_hz = 250'000, .inputs = {Sine(100, 1)}}});
  Analyser analyser;
  analyser.Edit([](Settings& s) {
    s.transform = analysis::Transform::kFast;
    s.block_length = 65'536;
  });
  EXPECT_TRUE(WaitFor([&] { return analyser.spectrum()[kToneLine].s22 > 0; }));
}

TEST(CrossspecChannels, TheDialogConfirmsWhatItShowedAlsoWhenTheListHasChanged) {
  const RigModule kept{.inputs = QStringList(4, Dc(0))};
  const Rig rig(std::vector{RigModule{.serial = 1, .inputs = {Dc(0)}}, kept});
  Analyser analyser;
  analyser.Edit([](Settings& s) { s.channels = {1, 2}; });
  const std::array expected{analyser.channels()[1].id, analyser.channels()[3].id};
  analyser.ChangeParameters([&](QWidget& dialog) {
    Choose(Control<QComboBox>(dialog, "channel2"), 3);
    analyser.port().SetChannelStatus(-1, 0);  // Else the list keeps the channels of a module that is gone.
    rig.Rewrite(kept);
    ASSERT_TRUE(WaitFor([&] { return analyser.channels().Count() == 4; }));
  });
  EXPECT_EQ(analyser.settings().channel_ids, expected);
}

TEST_F(Crossspec, AUnitHostSetsParametersAndGetsSpectraAndFiles) {
  HostedProgram program("crossspec");
  program.SetParam(1, 1);
  program.SetParam(3, 0.1);
  program.SetParam(127);
  program.SetParam(255);
  program.SetParam(8, 1000);
  program.SetParam(9);
  EXPECT_EQ(program.NextResult(), std::vector<float>{500});

  constexpr int kLine = 40;
  program.SetParam(11);
  EXPECT_TRUE(program.WaitForValue(0.25, 1e-4, 0, kLine));
  for (int graph = 14; graph <= 18; ++graph) program.SetParam(graph, 1);
  program.SetParam(12);
  const double expected[] = {1000, 0.25, 0.125, 0.21651, 60, 1, 0.5};
  for (int kind = 0; kind < std::ssize(expected); ++kind) {
    EXPECT_TRUE(program.WaitForValue(expected[kind], expected[kind] * 1e-4, kind, kLine)) << kind;
  }

  const QTemporaryDir folder;
  program.SetText(19, "/no/such/folder/result.dtu");  // goes to the journal, and holds nothing up
  program.SetText(19, folder.filePath("result.dtu"));
  ASSERT_TRUE(WaitFor([&] { return QFile::exists(folder.filePath("result.dtu")); }));
  EXPECT_EQ(platform::ReadTextLines(folder.filePath("result.dtu"))->size(), 8 + 500);
}

}  // namespace
}  // namespace qelora::crossspec
