// What the programs save, opened in the results viewer.

#include <QBuffer>
#include <QScopeGuard>
#include <csignal>
#include <functional>
#include <numbers>

#include "analysis/crosslag/main_dialog.h"
#include "analysis/crossoctave/main_dialog.h"
#include "analysis/crossspec/main_dialog.h"
#include "analysis/eventtrigger/main_dialog.h"
#include "analysis/modalscope/main_dialog.h"
#include "analysis/narrowspec/main_dialog.h"
#include "analysis/octavespec/main_dialog.h"
#include "analysis/syncaverage/main_dialog.h"
#include "analysis/waveletview/main_dialog.h"
#include "generators/Shock/report.h"
#include "generators/common/recorder.h"
#include "generators/randshake/report.h"
#include "generators/shockburst/report.h"
#include "generators/sweepshake/report.h"
#include "graphs/stripchart/settings.h"
#include "platform/bytes.h"
#include "platform/files.h"
#include "recording/writer/tests/records.h"
#include "registration/autolog/conversion/parameter_table.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/instrument/panel.h"
#include "support/journal.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"
#include "support/trace.h"
#include "support/windows_share.h"
#include "viewer/recbrowse/tests/viewer.h"

namespace qelora::recbrowse {
namespace {

using test::Control;
using test::WaitFor;

/// Prints the numbers of all rows, column by column.
constexpr char kColumnsByNumpy[] = R"py(
import re, sys, numpy as np
lines = open(sys.argv[1], encoding='latin-1').read().replace(',', '.').splitlines()
print(*np.loadtxt([line for line in lines if re.fullmatch(r'([-+\d.e \t]|nan)+', line)], ndmin=2).T.flat))py";

class SavedFiles : public Viewer {
 protected:
  /// Saves by the window's button and opens the file. Returns its path, empty while there is nothing to save.
  QString SaveAndOpen(const QWidget& window, const char* button = "save") {
    const QString path = test::ChooseFile([&] { test::Click(Control(window, button)); });
    if (!path.isEmpty()) Open(path);
    return path;
  }

  /// The open table has these first names and units, and every number of its file.
  void ExpectTable(const QString& path, const QString& headings) {
    EXPECT_THAT(
        (Grid().Text({-2, 0}) + ' ' + Grid().Text({-1, 0}) + ' ' + Grid().Text({-2, 1}) + ' ' + Grid().Text({-1, 1}))
            .toStdString(),
        testing::MatchesRegex(headings.toStdString()));
    std::vector<float> shown;
    for (const Column& column : Data().columns) std::ranges::copy(column.values.Stored(), std::back_inserter(shown));
    const std::vector<double> written = test::PythonNumbers(kColumnsByNumpy, {path});
    EXPECT_TRUE(std::ranges::equal(shown, written, [](float value, double number) {
      return value == static_cast<float>(number) || (std::isnan(value) && std::isnan(number));
    })) << path.toStdString();
    ExpectOnlyTheEditedRowChanges(path);
  }

  void ExpectOnlyTheEditedRowChanges(const QString& path) {
    const auto lines = [&] { return platform::ReadTextLines(path).value().replaceInStrings("\r", ""); };
    QStringList expected = lines();
    View().Document()->EditValues([&](ResultData& data) {
      data.ObtainColumn(1).values.Set(0, 77);
      return true;
    });
    Command("save").trigger();
    const QStringList saved = lines();
    const auto edited = expected.size() - Data().LongestColumn();
    ASSERT_EQ(saved.size(), expected.size()) << path.toStdString();
    expected[edited] = saved[edited];
    EXPECT_EQ(saved, expected) << path.toStdString();
  }

  /// Saves until the tone of 1 V stands out at 1 kHz.
  void ExpectSpectrum(const QWidget& analyser, const char* button, const QString& headings, double level) {
    QString path;
    std::ptrdiff_t peak = 0;
    ASSERT_TRUE(WaitFor([&] {
      test::RunEventsFor(std::chrono::milliseconds(100));
      path = SaveAndOpen(analyser, button);
      if (path.isEmpty()) return false;
      const std::vector<float> levels = Values(1);
      // The lowest octave bands have no value yet.
      peak = std::ranges::max_element(levels, {}, [](float value) { return std::isnan(value) ? 0 : value; }) -
             levels.begin();
      return !levels.empty() && std::abs(levels[peak] / level - 1) < 1e-3;
    }));
    EXPECT_NEAR(Values(0)[peak], 1000, 1);
    ExpectTable(path, headings);
  }

  /// Starts the program, presses a button first if it has to, and saves until there are some rows.
  void ExpectTableOf(const QString& name, const QString& headings, const char* first_press = nullptr) {
    SCOPED_TRACE(name.toStdString());
    test::RemoteWindow program(name);
    if (first_press) program.Press(first_press);
    // Until there is a result, the button says so. An oscilloscope's first sweep may begin before time zero.
    QString path;
    ASSERT_TRUE(WaitFor([&, attempt = 0]() mutable {
      for (const char* button : {"OK", "Запись", "Запись Результатов"}) program.TryPress(button);
      if (!program.WaitForText("fileNameEdit", ".dtu", 1, std::chrono::seconds(1))) return false;
      path = test::ScratchPath(QString("%1%2.dtu").arg(name).arg(++attempt));
      program.ChooseFile(path);
      if (!WaitFor([&] { return QFile::exists(path); })) return false;
      Open(path);
      return Data().Length(1) > 2 && !std::isnan(Values(1)[0]);
    }));
    ExpectTable(path, headings);
  }

  static QWidget& Window(const QString& name) {
    for (QWidget* window : QApplication::topLevelWidgets()) {
      if (window->objectName() == name) return *window;
    }
    throw std::runtime_error("no window " + name.toStdString());
  }

  /// None of its cells can be edited.
  void ExpectSpectrogram(const QWidget& window, const activex::SpectrogramView& plot) {
    const QString path = SaveAndOpen(window);
    ASSERT_TRUE(View().Spectrogram());
    EXPECT_EQ(View().Spectrogram()->Axes(), plot.Axes());
    EXPECT_EQ(View().Spectrogram()->XOfColumn(5), plot.XOfColumn(5));
    const QByteArray written = test::ReadFile(path);
    ASSERT_TRUE(QFile::remove(path));
    Command("save").trigger();
    EXPECT_TRUE(test::ReadFile(path) == written) << path.toStdString();
  }

  /// Opens the file of each child window that saves.
  void ExpectChildWindows(const QWidget& analyser, int count,
                          const QString& headings = "(Частота Гц|Время (с|сек|мин)) Уровень дБ\\(.*\\)") {
    for (const QWidget* window : QApplication::topLevelWidgets()) {
      if (window == &analyser || !window->isVisible() || !window->findChild<QPushButton*>("save")) continue;
      SCOPED_TRACE(window->windowTitle().toStdString());
      --count;
      if (const auto* plot = window->findChild<activex::SpectrogramView*>()) {
        ASSERT_TRUE(WaitFor([&] { return !plot->Row(plot->Rows() - 2).empty(); }));
        ExpectSpectrogram(*window, *plot);
      } else {
        QString path;
        ASSERT_TRUE(WaitFor([&] {
          path = SaveAndOpen(*window);
          return !path.isEmpty() && Data().Length(1) > 1;
        }));
        ExpectTable(path, headings);
      }
    }
    EXPECT_EQ(count, 0);
  }

  /// A tone twice, and a blow every second with what it leaves in a beam.
  static QString Ringing(double hz, double peak_v) {
    return test::Sum({test::Gated(test::Decaying(test::Sine(hz, peak_v), 0.05), 0.3, 0.9, 1), test::Noise(0.001, 1)});
  }

  const test::Rig rig_{{.inputs = {test::Sine(1000, std::numbers::sqrt2), test::Sine(1000, std::numbers::sqrt2),
                                   Ringing(200, 2), Ringing(200, 1)}}};
};

constexpr auto kAllWindows = [](auto& s) {
  s.spectrogram = s.frequency_section = s.time_section = s.spectrogram_3d = s.pass_through = 1;
};

TEST_F(SavedFiles, OfTheNarrowBandAnalyserAlsoWithADecimalComma) {
  test::RunningDialog<narrowspec::MainDialog> analyser;
  analyser.Edit([](narrowspec::Settings& s) { s.averaging_s = 0.1f, s.cepstrum = 1; });
  ExpectSpectrum(analyser, "save", "Частота Гц Уровень дБ\\(.*\\)", 120);
  EXPECT_EQ(Chart().TypeYData(), static_cast<int>(glchart::YData::kDecibel));
  analyser.Edit(kAllWindows);
  ExpectChildWindows(analyser, 6);

  const auto restore = qScopeGuard([locale = QLocale()] { QLocale::setDefault(locale); });
  QLocale::setDefault(QLocale::Russian);
  const QString path = test::ScratchPath("chart.dtu");
  ASSERT_EQ(Control<glchart::CGlchartCtrl>(analyser, "chart").SaveGLDataToFile(path), 0);
  ASSERT_TRUE(test::ReadFile(path).contains(','));
  Open(path);
  ExpectTable(path, " *");
}

TEST_F(SavedFiles, OfTheOctaveAnalyser) {
  test::RunningDialog<octavespec::MainDialog> analyser;
  ExpectSpectrum(analyser, "save", "Частота Гц Уровень дБ\\(.*\\)", 120);
  analyser.Edit(kAllWindows);
  ExpectChildWindows(analyser, 5);
}

TEST_F(SavedFiles, OfTheSynchronousAccumulation) {
  test::RunningDialog<syncaverage::MainDialog> analyser;
  analyser.Edit([](syncaverage::Settings& s) {
    s.averaging_s = 0.1;
    s.spectrum = s.sections = s.spectrogram = s.spectrogram_3d = 1;
  });
  ASSERT_TRUE(test::WaitForReading(Control(analyser, "speed"), 60'000, 1));
  ExpectTable(SaveAndOpen(analyser), "<f> град Sig_1_1 mV");
  ExpectChildWindows(analyser, 4, "(№ +|Время с) Уровень mV");
}

TEST_F(SavedFiles, OfTheScalogram) {
  test::RunningDialog<waveletview::MainDialog> analyser;
  const auto& picture = Control<activex::SpectrogramView>(analyser, "chart");
  ASSERT_TRUE(WaitFor([&] { return !picture.Row(picture.Rows() - 2).empty(); }));
  test::Click(Control(analyser, "start_stop"));
  ExpectSpectrogram(analyser, picture);
  const activex::SpectrogramView& shown = *View().Spectrogram();
  EXPECT_THAT(shown.Row(shown.Rows() - 1), testing::ElementsAreArray(picture.Row(picture.Rows() - 1)));
}

TEST_F(SavedFiles, OfTheCorrelograms) {
  test::RunningDialog<crosslag::MainDialog> analyser;
  analyser.Edit([](crosslag::Settings& s) { s.correlogram = s.correlogram_3d = 1; });
  ExpectChildWindows(analyser, 2);
}

TEST_F(SavedFiles, OfTheCrossAnalysers) {
  const test::RunningDialog<crossspec::MainDialog> narrow;
  const test::RunningDialog<crossoctave::CcrossoctaveDlg> octave;
  // The first shows mV², the second decibels.
  for (const auto& [analyser, level] : {std::pair<const QWidget*, double>{&narrow, 1e6}, {&octave, 120}}) {
    ExpectSpectrum(*analyser, "record", "Частота Гц Модуль .+", level);
    EXPECT_EQ(Grid().Text({-2, 11}), "Когерентная мощность");
    EXPECT_EQ(Data().ColumnLimit(), 12);
  }
}

TEST_F(SavedFiles, OfTheScopesAndTheOtherAnalysers) {
  ExpectTableOf("crosslag", "Частота мс Уровень .+");
  ExpectTableOf("histview", "столбец .+ Гистограмма ");
  ExpectTableOf("thdgauge", "Фаза гр. Sig_1_1 mV");
  ExpectTableOf("multiscope", "Время с Sig_1_1 mV");
  ExpectTableOf("xyzscope", "Время с Sig_1_1 mV");
}

TEST_F(SavedFiles, OfThePlotter) {
  ExpectTableOf("xytrace", "Время с Sig_1_1 mV", "start");
}

TEST_F(SavedFiles, OfTheModalAnalyser) {
  test::RunningDialog<modalscope::MainDialog> analyser;
  analyser.Edit([](modalscope::Settings& s) {
    s.ChooseChannel(modalscope::kReference, 2);
    s.ChooseChannel(modalscope::kMeasured, 3);
    s.interval_s = 0.2;
    s.journal_flags[11] = 1;  // F*S2, which has no unit.
  });
  test::Click(Control(analyser, "show_journal"));
  ASSERT_TRUE(WaitFor([&] { return analyser.windowTitle().endsWith(" : сигнал удара"); }));
  test::Click(Control(analyser, "spectrum"));
  QWidget& spectra = Window("spectrum_window");
  ASSERT_TRUE(WaitFor([&] { return spectra.windowTitle() == "Спектр"; }));
  test::Click(Control(spectra, "response"));
  QWidget& response = Window("response_window");
  ASSERT_TRUE(WaitFor([&] { return Control<glchart::CGlchartCtrl>(response, "upper").Xend() == 12'500; }));
  ExpectTable(SaveAndOpen(analyser), "Время c Sig_1_3 mV");
  ExpectTable(SaveAndOpen(spectra), "Частота Частота Sig_1_3 mV");
  ExpectTable(SaveAndOpen(response), "Частота Частота Sig_1_3 ");

  const auto save_and_open = [&](const QWidget& window, const char* name) {
    auto& list = Control<frame::CListCtrlEx>(window, name);
    const QString path = test::ChooseFile([&] { test::RequestContextMenu(*list.viewport()); });
    Open(path);
    return path;
  };
  ExpectTable(save_and_open(analyser, "figures"), "Время 1 c Время 2 c");
  ExpectTable(save_and_open(analyser, "journal"), "№  F.S2 ");
  save_and_open(spectra, "reference_list");
  EXPECT_NEAR(Values(0).at(0), 200, 0.2);
  EXPECT_FALSE(Data().is_whole) << "it holds texts, and is not replaced";
}

TEST_F(SavedFiles, OfTheEventDetector) {
  test::RunningDialog<eventtrigger::CEventsDetectionDlg> detector;
  detector.Edit([](eventtrigger::Settings& s) {
    s.ChooseChannel(0, 2);
    s.saves_events = 1;
  });
  const QDir results(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult));
  ASSERT_TRUE(WaitFor([&] {
    return Control<frame::CListCtrlEx>(detector, "events").findItems("Записан dtu-файл", Qt::MatchContains).size() > 0;
  }));
  const QString path = results.filePath("eventtrigger_1.dtu");
  Open(path);
  ExpectTable(path, "Время сек Sig_1_3 mV");
}

class FinishedTest : public shaker::TestSource {
 public:
  shaker::TestFacts Facts() const override { return {"/a/b.kwp", "M 1", "Стенд", 65, 3600}; }
  std::vector<shaker::CHANNELINFO> ResultRows() const override {
    return {{.name = "Стол", .role = shaker::Role::kControl, .color = 156}};
  }
  bool IsRunning() const override { return false; }
};

TEST_F(SavedFiles, OfTheShakers) {
  const FinishedTest source;
  sweepshake::SweepResults sweep({{{100}, {200}}}, source.ResultRows());
  for (const float hz : {100, 150, 200}) sweep.curves.Add({hz, 8, {hz / 100}});
  randshake::RandomResults noise({.is_logarithmic = true, .points = {{20, 0.01}, {2000, 0.02}}, .stages = {{60}}},
                                 25'000);
  noise.latest = {{.level = 1}, {std::vector(2048, 0.015f)}};
  noise.latest.averaged[0][0] = 0;
  shaker::Recording recording;
  for (const float second : {1, 2, 3})
    recording.Add({second, QDateTime({2024, 2, 29}, {23, 59, 57}).addSecs(second), 10, {second}});
  const shock::RequiredShock shock({.amplitude = 10, .duration_ms = 3}, 25'000);
  const shockburst::RequiredBurst burst({.period_ms = 200}, 25'000);
  const std::vector<float> levels{1, 5, 2, 1};
  const shaker::Series series{
      .facts = {"Удар", "Количество", "Время", "Прибор", "3 мс", "", 10, 3, 1, "g", 25'000, source.Facts()},
      .results = {.table = {{10, {900, 0.5}, 3, 1'700'000'000},
                            {11, {950, 0.5}, 3, 1'700'000'001},
                            {9, {900, 0.5}, 3, 1'700'000'002}},
                  .control = {.last = shock.pulse},
                  .sensors = {{.last = shock.pulse}},
                  .spectra = {{100, 200, 400, 800}, levels, levels, levels}}};

  const auto expect = [&](auto&& window, const QString& headings) {
    SCOPED_TRACE(window.windowTitle().toStdString() + headings.toStdString());
    window.show();
    for (QCheckBox* box : window.template findChildren<QCheckBox*>()) {
      if (box->objectName().isEmpty()) box->setChecked(true);
    }
    const QString path = test::ScratchPath("report.dtu");
    ASSERT_TRUE(window.SaveAs(path));
    Open(path);
    if (const auto* chart = window.template findChild<glchart::CGlchartCtrl*>()) {
      EXPECT_EQ(Chart().TypeYAxis(), chart->TypeYAxis());
    }
    if (Data().HasDates()) {
      EXPECT_EQ(Grid().Text({-2, 1}) + ' ' + Grid().Text({-1, 1}), headings);
      ExpectOnlyTheEditedRowChanges(path);
    } else {
      ExpectTable(path, headings);
    }
  };
  expect(sweepshake::CSweepReport(source, sweep, nullptr), "Частота Гц Макс.Крит. g");
  expect(randshake::CRSXReport(source, noise, nullptr), "Частота Гц Допуск .* g.2/Гц");
  shaker::CMultiAutolog recorder(sweepshake::SweepRecorderStyle(), source, recording, nullptr);
  expect(recorder, "Время с Частота Гц");
  Control<QCheckBox>(recorder, "relative_time").setChecked(false);
  expect(recorder, "Частота Гц");
  expect(shock::CReport(source, series, shock, nullptr), "Время мс Допуск .* g");
  expect(shock::CShockResponse(source, series, nullptr), "Частота Гц Профиль g");
  expect(shaker::ShockList(shock::ListStyle(), series, nullptr), "Длительность мс");
  expect(shockburst::CReport(source, series, burst, nullptr), "Время мс Допуск .* g");
  expect(shockburst::CShockburstResponse(source, series, burst, nullptr), "Частота Гц Спектр g");
}

TEST_F(SavedFiles, OfACardsParameters) {
  QBuffer records, table;
  for (QBuffer* buffer : {&records, &table}) buffer->open(QIODevice::ReadWrite);
  const float levels[] = {1, 2, 3, 4, 5, 6};
  records.write(platform::BytesOf(levels).toByteArray());
  records.seek(0);
  autolog::CardFileHeader header{};
  header.common_volts_per_step = 1;
  ASSERT_TRUE(autolog::WriteParameterTable(records, {.type = 17}, header, {"Шум", "Па", 0.5, 0, {true, false}},
                                           QDateTime({2024, 2, 29}, {23, 59, 59}), table));
  const QString path = test::WriteFile(test::ScratchPath("REC1.dtn"), table.data());
  Open(path);
  ExpectOnlyTheEditedRowChanges(path);
}

TEST_F(SavedFiles, OfTheStripChartWhoseEditedLogIsGoneOnWith) {
  const QString log = QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "../plot.dtu");
  const auto lines = [&] { return platform::ReadTextLines(log).value_or(QStringList()); };
  int edited = 0;
  for (const int run : {0, 1}) {
    test::RemoteWindow program("stripchart");
    test::Panel panel;
    ASSERT_TRUE(panel.Attach(program.process().Id()) && panel.Edit<stripchart::Settings>([](auto& settings) {
      settings.rows.count = 1;
      settings.rows.kinds[0] = stripchart::Kind::kPeak;
      settings.interval = 0.1;
      settings.write_file = settings.relative_time = 1;
    }));
    const auto before = lines().size();
    ASSERT_TRUE(WaitFor([&] { return lines().size() > before + 10; })) << run;
    if (run > 0) {
      const QString snapshot = test::ScratchPath("snapshot.dtu");
      program.Press("save");
      program.ChooseFile(snapshot);
      ASSERT_TRUE(WaitFor([&] { return QFile::exists(snapshot); }));
      Open(snapshot);
      ExpectTable(snapshot, "Дата==Время .+");
      break;
    }
    program.process().Signal(SIGTERM);
    ASSERT_EQ(program.process().WaitForExit(), 0);
    Open(log);
    ExpectOnlyTheEditedRowChanges(log);
    edited = lines().size() - Data().LongestColumn();
  }
  EXPECT_EQ(lines().at(edited).section('\t', 1, 1).toDouble(), 77);
}

TEST_F(SavedFiles, OfTheRecorder) {
  writer::WriteConfig("<Duration>1</Duration><Preamble>0</Preamble>");
  const test::Process recorder("writer", {"autostart"});
  const QString folder = writer::WaitForRecords(1).front();
  Open(folder + "sig0001.ana");
  EXPECT_EQ(Values(1), writer::Samples(folder + "sig0001.ana"));
  EXPECT_NEAR(Figure(5, 1), 1000, 1);
  EXPECT_NEAR(Figure(3, 1), 1000, 1);
}

/// Prints when each run of the ramp began by every one of its samples: the earliest and the latest answer.
constexpr char kRunsByScipy[] = R"py(
import sys, numpy as np
from scipy import ndimage
volts = np.fromfile(sys.argv[1], '<f4').astype(float)
for run, in ndimage.find_objects(ndimage.label(~np.isnan(volts))[0]):
    begins = np.arange(run.start, run.stop) - np.round(volts[run] / (10000 / 32768))
    print(begins.min() / float(sys.argv[2]), begins.max() / float(sys.argv[2]))
)py";

using Recorder = Viewer;

TEST_F(Recorder, ARecordThatReachesBackOverThreePausesHasEachSampleAtItsTimeForEveryReader) {
  constexpr int kRateHz = 5000, kSeconds = 8;
  const test::RigModule module{
      .rate_hz = kRateHz, .inputs = {test::Ramp()}, .dac_outputs = 1, .trace = test::ScratchPath("trace")};
  const test::Rig rig(module);
  test::Client client;
  dataport::CDataportCtrl generator;
  client.WaitSeconds(0, 0.5);
  for (const auto& pause : std::initializer_list<std::function<int()>>{[&] { return generator.ConnectDac(0); },
                                                                       [&] { return generator.DisconnectDac(0); },
                                                                       [&] { return generator.ConnectDac(0); }}) {
    ASSERT_EQ(pause(), 0);
    client.WaitSeconds(0, 0.5);
  }
  // On a busy computer the program itself takes seconds to start.
  writer::WriteConfig(QString("<Duration>%1</Duration><Preamble>8</Preamble>").arg(kSeconds));
  test::Process recorder("writer", {"autostart"});
  const QString path = writer::WaitForRecords(1).front() + "sig0001.ana";

  const std::vector<double> begins_s = test::PythonNumbers(kRunsByScipy, {path, QString::number(kRateHz)});
  const std::vector<test::TraceRun> runs = test::Trace(module).Runs();
  ASSERT_EQ(begins_s.size(), 8) << "four runs";
  ASSERT_GE(runs.size(), 4);
  const std::span last = std::span(runs).last(4);
  for (int run = 0; run < 4; ++run) {
    EXPECT_EQ(begins_s[2 * run], begins_s[2 * run + 1]) << run;
    EXPECT_NEAR(begins_s[2 * run] - begins_s[0], last[run].clock_s - last[0].clock_s, 0.02) << run;
  }
  EXPECT_EQ(test::CountInJournal("нет данных: с "), 1);

  const std::vector<float> samples = writer::Samples(path);
  const auto is_recorded = testing::Pointwise(testing::NanSensitiveFloatEq(), samples);
  Open(path);
  EXPECT_THAT(Values(1), is_recorded);
  EXPECT_NEAR(Values(0).back(), kSeconds, 1e-3);

  recorder.Signal(SIGTERM);
  ASSERT_EQ(recorder.WaitForExit(), 0);
  EXPECT_EQ(generator.DisconnectDac(0), 0);  // Else the player would ask.
  test::RemoteWindow player("Reader");
  player.Press("play");
  ASSERT_TRUE(WaitFor([&] { return client.PointAllInfo().ReaderCommand == server::PlaybackCommand::kPlaying; }));
  EXPECT_THAT(client.ReadAt(0, kSeconds, std::ssize(samples)), is_recorded);
}

TEST(WindowsShare, HoldsTheLogAndTheRecordsWhichOpenWhileTheyRun) {
  const test::WindowsShare share;
  const test::Rig rig({.rate_hz = 1000, .inputs = {test::Dc(3)}});
  {
    const test::Process chart("stripchart");
    test::Panel panel;
    ASSERT_TRUE(panel.Attach(chart.Id()) && panel.Edit<stripchart::Settings>([](auto& settings) {
      settings.interval = 0.1;
      settings.write_file = 1;
    }));
    const QString log = QDir::cleanPath(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult) + "../plot.dtu");
    EXPECT_TRUE(WaitFor([&] { return test::ReadFile(log).count('\n') > 10; }));
  }
  test::WriteFile(writer::ConfigPath(formats::kFolderListName), "/earlier/\r\n");
  writer::WriteConfig("<Duration>1000</Duration><Preamble>0</Preamble>");
  test::Process recorder("writer", {"autostart"});
  QString folder;
  ASSERT_TRUE(WaitFor([&] {
    folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal);
    return writer::SampleCount(folder + "sig0001.ana") > 0;
  }));
  test::RemoteWindow viewer("recbrowse", {folder + "sig0001.ana"});
  viewer.Press("Статистика");
  // The third figure of the second column, which follows that of the times.
  const QString mean_mv = viewer.CopyTable("statistics").replace(',', '.').section('\n', 2, 2).section('\t', 1, 1);
  EXPECT_NEAR(mean_mv.toDouble(), 3000, 3);

  recorder.Signal(SIGTERM);
  EXPECT_EQ(writer::WaitForRecords(2), QStringList({"/earlier/", folder}));
}

}  // namespace
}  // namespace qelora::recbrowse
