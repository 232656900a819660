#include <gmock/gmock.h>

#include "generators/Shock/project_file.h"
#include "generators/Shock/pulse.h"
#include "generators/common/control/templates.h"
#include "generators/common/window_settings.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/rtf.h"
#include "support/shaker/bursts.h"
#include "support/shaker/scenario/shaker_scenario.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;
using testing::HasSubstr;

constexpr double kTraceRateHz = 25'000;

class SeriesScenario : public testing::Test, public test::ShakerScenario {
 protected:
  /// Returns the moment at which the journal told of the main stage, which its first pulse follows by over a second.
  double StartAndReach(const QString& main_stage, int times = 1) {
    program_->Press("Старт");
    EXPECT_TRUE(program_->WaitForText("journal", main_stage, times, 150s));
    return TraceClock();
  }
  bool WaitForEnd(int times = 1) { return program_->WaitForText("journal", "Виброиспытания закончены", times, 150s); }
  bool WaitForRows(int count) { return program_->WaitForText("shocks", "\n", count); }
  QStringList Rows() { return program_->Text("shocks").value().split('\n', Qt::SkipEmptyParts); }

  /// In g.
  std::vector<float> Table(double from_s, double to_s) const {
    std::vector<float> table = trace().InputBetween(0, from_s, to_s).volts;
    for (float& sample : table) sample /= test::kShakerVoltsPerG;
    return table;
  }

  /// What a window writes as a table and as a document.
  struct Saved {
    QStringList lines;
    test::RtfContent document;
  };
  /// Of the only window of results that is open, which it then closes.
  Saved SaveAndClose(const QString& name) {
    const QString table = test::ScratchPath(name + ".dtu");
    const QString document = test::ScratchPath(name + ".rtf");
    for (const QString& path : {table, document}) {
      program_->Press("Сохранить отчёт");
      program_->ChooseFile(path);
      EXPECT_TRUE(test::WaitFor([&] { return QFile::exists(path); }));
    }
    program_->CloseWindowOf("Сохранить отчёт");
    return {platform::ReadTextLines(table).value(), test::ReadRtf(document)};
  }
  static std::string Log(const QString& name) {
    return platform::ReadTextLines(pathctl::ConfigPath(name))->join('\n').toStdString();
  }

  /// It keeps the server running.
  test::Client client_;
  std::optional<test::RemoteWindow> program_;
};

constexpr char kMainShocks[] = "Начинается воспроизведение ударов";

/// The example is ten compensated half-sines of 10 g and 3 ms, one a second, after preliminary ones of 1 g.
TEST_F(SeriesScenario, ShocksExampleGivesTenTruePulsesWithTheirRowsTablesAndDocuments) {
  program_.emplace("Shock");
  program_->Press("Профиль");
  program_->Press("autosave");
  program_->Enter("save_every", "5");
  program_->Press("Применить");
  const QDir results(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult));
  const QString earlier = test::WriteFile(results.filePath("example_SHK_1_00005.dtu"), "an earlier test's");
  const double main_s = StartAndReach(kMainShocks);
  ASSERT_TRUE(WaitForEnd());

  const std::vector<float> table = Table(main_s, TraceClock() + 2);
  const std::vector<test::FoundPulse> pulses = test::FindPulses(table, 5, 2500);
  ASSERT_EQ(pulses.size(), 10);
  const std::vector<float> required = shock::BuildShockPulse({.amplitude = 10, .duration_ms = 3}, kTraceRateHz);
  for (const test::FoundPulse& pulse : pulses) {
    EXPECT_NEAR(pulse.peak, 10, 0.5);
    const test::PulseMatch match = test::MatchPulse(table, pulse, required);
    EXPECT_LT(match.largest_error, 0.6);
    EXPECT_NEAR(match.velocity_ratio, 1, 0.05);
  }
  EXPECT_THAT(results.entryList({"*.dtu"}),
              testing::ElementsAre("example_SHK_1_00005.dtu", "example_SHK_1_00005_1.dtu", "example_SHK_1_00010.dtu"));
  EXPECT_EQ(test::ReadFile(earlier), "an earlier test's");
  EXPECT_TRUE(platform::ReadTextLines(results.filePath("example_SHK_1_00005_1.dtu")).value()[1].endsWith("ударов 5."));

  program_->Press("Самописец сигналов");
  ASSERT_TRUE(WaitForRows(10));
  EXPECT_EQ(Rows().size(), 10);
  Saved saved = SaveAndClose("list");
  ASSERT_EQ(saved.lines.size(), 11 + 10);
  EXPECT_EQ(saved.lines[1], "Амплитуда удара 10.0 g Длительность удара 3.0 мс Колличество ударов 10.");
  EXPECT_THAT(saved.lines.back().toStdString(),
              testing::MatchesRegex("[0-9/]{10}  [0-9:]{8}\t(2.9|3.0)[0-9]\t10.0\t9[0-9].[0-9]\t0.5"));
  EXPECT_TRUE(saved.document.text.contains("Скорость (мм/с)"));
  EXPECT_TRUE(saved.document.text.contains(saved.lines.back().mid(12, 8)));

  program_->Press("Отчёт");
  program_->Press("averaged");
  saved = SaveAndClose("report");
  ASSERT_EQ(saved.lines.size(), 12 + required.size());
  EXPECT_EQ(saved.lines[0], "Классический удар. Отчёт по проекту - example_SHK_1.shk. Усреднённый график");
  EXPECT_EQ(saved.lines[10], "Время\tДопуск (+)\tДопуск (-)\tСтол\tОснастка\tИзделие\tУдар  ");
  const QStringList middle = saved.lines[12 + required.size() / 2].split('\t');
  EXPECT_EQ(middle[0], "0.00");
  EXPECT_NEAR(middle[1].toDouble(), 11.5, 0.01);
  EXPECT_EQ(middle[3], middle[6]);
  EXPECT_NEAR(middle[6].toDouble(), 10, 0.2);
  EXPECT_NEAR(middle[5].toDouble(), 5.2, 0.4) << "the specimen, a low-pass of 180 Hz, is still rising";
  EXPECT_TRUE(saved.document.text.contains("Общее время испытаний: 00:00:10\nПрошедшее время испытаний: 00:00:09"));
  EXPECT_EQ(saved.document.pictures.size(), 1);

  program_->Press("response");
  saved = SaveAndClose("spectrum");
  ASSERT_EQ(saved.lines.size(), 9 + 2271);
  const QStringList at_256_hz = saved.lines[9 + 7 * 191].split('\t');
  EXPECT_EQ(at_256_hz[0], "256.00");
  EXPECT_NEAR(at_256_hz[1].toDouble(), 16.9, 0.2);
  EXPECT_NEAR(at_256_hz[2].toDouble(), 16.9, 0.8);
  EXPECT_TRUE(saved.document.text.contains("Частота максимума 2"));
  EXPECT_EQ(saved.document.pictures.size(), 1);

  EXPECT_THAT(Log("Shock.log"),
              HasSubstr("\tПример\ncc=99290880\na=10.0\td=3.0\td1=0.00\td2=0.00\tn=10\tnm=60\tt=0\td=0\tpp=1\tss=0\n"));
}

/// An endless series without preliminary shocks.
class EndlessShocks : public SeriesScenario {
 protected:
  void Open(float amplitude) {
    auto project = std::get<shock::Project>(shock::ReadProject(shaker::TemplatePath("example_SHK_1.shk")));
    project.profile.shock_count = 1000;
    project.profile.amplitude = amplitude;
    project.profile.preliminary = false;
    const QString path = test::ScratchPath("endless.shk");
    ASSERT_TRUE(shock::WriteProject(path, project));
    ASSERT_TRUE(shaker::WriteWindowSettings(pathctl::ConfigPath("Shock.cfg"), path, false));
    program_.emplace("Shock");
    program_->Press("Самописец сигналов");
  }
};

TEST_F(EndlessShocks, ALimitPausesThemAndNeitherStopNorANewStartNorClosingPlaysAQueuedPulse) {
  shaker::SHAKERINFO limits = shaker::ReadShakerFile(shaker::TemplatePath(shaker::kShakerFile)).value();
  limits.acceleration_g = 11;
  ASSERT_TRUE(shaker::WriteCurrentShaker(pathctl::ConfigPath(shaker::kShakerFile), limits));
  Open(9);
  const double main_s = StartAndReach(kMainShocks);
  const auto pulses_until = [&](double to_s) { return std::ssize(test::FindPulses(Table(main_s, to_s), 5, 2500)); };
  ASSERT_TRUE(WaitForRows(3));
  SetGain(13);
  ASSERT_TRUE(program_->WaitForText("resume_question", "Возобновить?"));
  EXPECT_TRUE(program_->WaitForText("journal", "п. 6.4.31\tМаксимальное ускорение"));
  EXPECT_EQ(test::FindPulses(Table(main_s, TraceClock() + 2), 11, 2500).size(), 1);
  SetGain(10);
  program_->Press("Да");
  ASSERT_TRUE(WaitForRows(static_cast<int>(Rows().size()) + 3));

  program_->Press("Стоп");
  ASSERT_TRUE(WaitForEnd());
  const double stopped_s = TraceClock();
  const qsizetype rows = Rows().size();
  program_->Press("Старт");
  EXPECT_EQ(pulses_until(stopped_s + 4), rows);
  EXPECT_LT(TablePeak(stopped_s + 0.1, stopped_s + 4), 4);

  ASSERT_TRUE(program_->WaitForText("journal", kMainShocks, 2, 150s));
  ASSERT_TRUE(WaitForRows(1));
  program_->Press("Выход");
  EXPECT_EQ(program_->process().WaitForExit(), 0);
  EXPECT_EQ(DrivePeak(TraceClock(), TraceClock() + 3), 0);
}

TEST_F(EndlessShocks, AKilledProgramLeavesSilence) {
  Open(10);
  StartAndReach(kMainShocks);
  ASSERT_TRUE(WaitForRows(1));
  program_->process().Kill();
  EXPECT_EQ(DrivePeak(TraceClock() + 0.2, TraceClock() + 3), 0);
}

/// The example is twenty bursts of 5 g and 160 ms, one a second, from 20 to 2000 Hz.
TEST_F(SeriesScenario, TheFirstExampleOfBurstsGivesTwentyWholeOnesAcrossAPause) {
  program_.emplace("shockburst");
  program_->Press("Самописец сигналов");
  const char kMainBursts[] = "Проводятся виброиспытания";
  const double main_s = StartAndReach(kMainBursts);
  // A row comes as the next burst begins, and that one is over 0.16 s later.
  ASSERT_TRUE(WaitForRows(5));
  test::RunEventsFor(250ms);
  program_->Press("Пауза");
  const double paused_s = TraceClock();
  test::RunEventsFor(3s);
  program_->Press("Пауза");
  ASSERT_TRUE(program_->WaitForText("journal", kMainBursts, 2));
  const double resumed_s = TraceClock();
  ASSERT_TRUE(WaitForEnd());

  const double end_s = TraceClock() + 2;
  std::size_t count = 0;
  for (const auto& [from_s, to_s] : {std::pair(main_s, paused_s), {resumed_s, end_s}}) {
    const test::TracedSignal drive = trace().OutputBetween(0, from_s, to_s);
    const std::vector<test::FoundPulse> bursts = test::FindPulses(drive.volts, 0, 1000);
    count += bursts.size();
    for (std::size_t index = 0; index < bursts.size(); ++index) {
      EXPECT_NEAR(bursts[index].LengthSeconds(drive.rate_hz), 0.16, 0.001);
      if (index == 0) continue;
      EXPECT_NEAR(bursts[index].StartSeconds(drive.rate_hz) - bursts[index - 1].StartSeconds(drive.rate_hz), 1, 0.0005);
    }
  }
  EXPECT_EQ(count, 20);
  const std::vector<float> table = Table(resumed_s, end_s);
  const std::vector<test::FoundPulse> bursts = test::FindPulses(table, 0.1, 2500);
  EXPECT_NEAR(test::MeanPeak(table, bursts), 5, 0.75);
  const auto level_db = [&](double from_hz, double to_hz) {
    return test::MeanBandLevel(table, bursts, kTraceRateHz, from_hz, to_hz);
  };
  EXPECT_NEAR(level_db(450, 550), level_db(20, 450), 3);
  EXPECT_NEAR(level_db(450, 550), level_db(550, 2000), 3);

  Saved saved = SaveAndClose("list");
  ASSERT_EQ(saved.lines.size(), 12 + 20);
  EXPECT_EQ(saved.lines[2], "Длительность удара 160.0 мс, нарастания 10.0 мс, спада 10.0 мс.");
  EXPECT_TRUE(saved.document.text.contains("Количество ударов 20."));
  program_->Press("Отчёт");
  saved = SaveAndClose("report");
  ASSERT_EQ(saved.lines.size(), 11 + 25'000);
  EXPECT_EQ(saved.lines[0], "Тип испытаний: виброудар . Отчёт по проекту - Example_QBZ_1.qbz");
  EXPECT_TRUE(saved.lines[11 + 125].startsWith("5.000000\t2.500000\t-2.500000\t"));
  EXPECT_EQ(saved.document.pictures.size(), 1);
  program_->Press("response");
  saved = SaveAndClose("spectrum");
  ASSERT_EQ(saved.lines.size(), 9 + 2271);
  EXPECT_EQ(saved.lines[7], "Частота\tСпектр");
  EXPECT_NEAR(saved.lines.back().section('\t', 1).toDouble(), 5.5, 2) << "a stiff oscillator follows the table";
  EXPECT_TRUE(saved.document.text.contains("Суммарное время испытаний: 00:00:20"));
  EXPECT_THAT(Log("shockburst.log"), HasSubstr("\ncc=99290880\na=5.0\tt=160.0\ttp=1000.0\tt1=10.00\tt2=10.00\tn=20\n"));
}

}  // namespace
}  // namespace qelora
