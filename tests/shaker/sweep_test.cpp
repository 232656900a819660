#include <gmock/gmock.h>

#include <csignal>
#include <numeric>

#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/rtf.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/suspend.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;

/// The first example sweeps 1 g from 250 to 1000 Hz in 60 s. The table controls, selectively, and the others measure.
class SweepScenario : public testing::Test, public test::ShakerScenario {
 protected:
  /// Returns the moment at which the level was reached.
  double StartAndReachLevel() {
    program_->Press("Старт");
    EXPECT_TRUE(program_->WaitForText("journal", "в безопасных пределах"));
    return TraceClock();
  }
  bool TableComesToLevel() const {
    return test::WaitFor([&] { return TablePeak(TraceClock(), TraceClock() + 0.3) > 0.97; });
  }
  static QStringList Log() { return platform::ReadTextLines(pathctl::ConfigPath("sweeptest.log")).value(); }

  /// It also keeps the server running.
  test::Client client_;
  std::optional<test::RemoteWindow> program_{"sweepshake"};
};

TEST_F(SweepScenario, TheFirstExampleRunsToItsEndWithinToleranceAndIsReported) {
  const double level_s = StartAndReachLevel();
  const int echo = client_.FindChannelById(server::DacChannelId(15, 1515, 0)).value();
  const double time_s = client_.WaitSeconds(echo, 1);
  const std::vector<float> drive = client_.ReadAt(echo, time_s, 2500);
  const auto correlation = [&](const QString& name) {
    const std::vector<float> reference = client_.ReadAt(client_.WaitForChannel(name), time_s, 2500);
    EXPECT_NEAR(test::Rms(reference), 5000 / std::sqrt(2), 20);
    return std::inner_product(drive.begin(), drive.end(), reference.begin(), 0.0) /
           (2500 * test::Rms(drive) * test::Rms(reference));
  };
  EXPECT_GT(correlation("генератор_синус"), 0.999);
  EXPECT_NEAR(correlation("генератор_косинус"), 0, 0.03);

  ASSERT_TRUE(program_->WaitForText("journal", "Виброиспытания закончены", 1, 150s));
  const double end_s = TraceClock();
  EXPECT_NEAR(end_s - level_s, 61.5, 1);
  for (double from_s = level_s; from_s < end_s; from_s += 0.2) {
    ASSERT_NEAR(TablePeak(from_s, from_s + 0.2), 1, 0.15) << from_s - level_s;
  }
  EXPECT_EQ(DrivePeak(end_s + 2, end_s + 2.5), 0);

  const QString table = test::ScratchPath("sweep.dtu");
  const QString document = test::ScratchPath("sweep.RTF");
  for (const char* name : {"Отчёт", "Стол", "Оснастка", "Передаточная характеристика"}) program_->Press(name);
  for (const QString& path : {table, document}) {
    program_->Press("Сохранить отчёт");
    program_->ChooseFile(path);
    ASSERT_TRUE(test::WaitFor([&] { return QFile::exists(path); }));
  }
  const QStringList lines = platform::ReadTextLines(table).value();
  ASSERT_EQ(lines.size(), 17 + 40'000);
  EXPECT_EQ(lines[1], "Частотный диапазон - от 250.00Гц до 1000.00Гц. Амплитудный диапазон - от 1.00g до 1.00g");
  EXPECT_EQ(lines[2], "Суммарное время испытаний: 00:01:00 Прошедшее время испытаний: 00:01:00");
  EXPECT_TRUE(lines[15].endsWith("\tМин.Крит.\tСтол(ампл.)\tОснастка(ампл.)\tПередаточная х-ка"));
  const std::vector<double> found = test::PythonNumbers(R"(
import sys, numpy as np
rows = np.loadtxt(sys.argv[1], skiprows=17, encoding='utf-8-sig')
peak = rows[:, 8].argmax()
print(rows[peak, 0], rows[peak, 8], rows[:, 6].min(), rows[:, 6].max(), rows[-1, 7] / rows[-1, 6]))",
                                                        {table});
  EXPECT_NEAR(found.at(0), 500, 10);
  EXPECT_NEAR(found.at(1), 50, 50 * 0.07);
  EXPECT_NEAR(found.at(2), 1, 0.15);
  EXPECT_NEAR(found.at(3), 1, 0.15);
  EXPECT_NEAR(found.at(4), 1.63, 0.05) << "the fixture's resonance, at 1000 Hz";

  const test::RtfContent report = test::ReadRtf(document);
  EXPECT_TRUE(report.text.contains("Частотный диапазон - от 250.00Гц до 1000.00Гц"));
  ASSERT_EQ(report.pictures.size(), 1);
  EXPECT_GT(report.pictures[0].width(), 400);

  const QString log = Log().join('\n');
  EXPECT_THAT(
      log.toStdString(),
      testing::HasSubstr("\t00:00:00\tВиброиспытания начаты\n"
                         "d1=12.5\td2=-12.5\tv=1.5\ta=100.0\tf1=5.0\tf2=5000.0\tV=5.0\tВерт.\tПример\n"
                         "0\tid=99290880\ts=Стол\tc=3\tm=2\t0.1\tg\n1\tid=99290881\ts=Оснастка\tc=1\tm=2\t0.1\tg\n"
                         "2\tid=99290882\ts=Изделие\tc=1\tm=2\t0.1\tg\n"
                         "kS=1.30\tkR=5.00\tdq=1\tct=0\tdt=0\tftt=60.00\n"
                         "0\tf1=250.0\tf2=1000.0\ta1=1\ta2=1\tt=60\t1\n"));
}

TEST_F(SweepScenario, ARestartAStoppedProgramAndTheEmergencyKeyNeverRaiseTheTable) {
  const double level_s = StartAndReachLevel();

  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(-1), 0);
  const std::size_t runs = trace().Runs().size();
  ASSERT_EQ(other.SetChanDac(other.IsFreeChanDac(0) == 0 ? 0 : 1), 0);
  ASSERT_TRUE(test::WaitFor([&] { return trace().Runs().size() > runs; }));
  EXPECT_LT(TablePeak(TraceClock() + 0.5, TraceClock() + 3), 0.1);
  ASSERT_TRUE(TableComesToLevel());

  ASSERT_TRUE(test::Suspend(program_->process().Id()));
  const double stopped_s = TraceClock();
  EXPECT_EQ(DrivePeak(stopped_s + 2, stopped_s + 8), 0);
  program_->process().Signal(SIGCONT);
  ASSERT_TRUE(program_->WaitForText("resume_question", "Возобновить?"));
  EXPECT_TRUE(program_->WaitForText("journal", "Обрыв связи по каналу!"));
  EXPECT_EQ(DrivePeak(stopped_s + 8, TraceClock() + 2), 0);
  program_->Press("Да");
  ASSERT_TRUE(TableComesToLevel());

  const test::Process another_window("shakerprofile");
  desktop().Focus(another_window.Id());
  desktop().Press("ctrl+space");
  EXPECT_TRUE(program_->WaitForText("journal", "Нажата кнопка \"СТОП\""));
  const double ended_s = TraceClock();
  EXPECT_EQ(DrivePeak(ended_s + 0.5, ended_s + 3), 0) << "it does not play on as after the button";
  EXPECT_LT(TablePeak(level_s, ended_s + 3), 1.2);
}

TEST_F(SweepScenario, AnAnswerThatFollowsTheEmergencyKeyResumesNothing) {
  program_->Press("Старт");
  ASSERT_TRUE(program_->WaitForText("journal", "Виброиспытания начаты"));
  ASSERT_TRUE(test::Suspend(program_->process().Id()));
  test::RunEventsFor(6s);
  program_->process().Signal(SIGCONT);
  ASSERT_TRUE(program_->WaitForText("resume_question", "Возобновить?"));
  const QPoint yes = program_->PlaceOf("Да");
  program_->Hang(3s);
  test::RunEventsFor(100ms);
  desktop().Press("ctrl+space");
  desktop().Click(yes);
  EXPECT_TRUE(program_->WaitForText("journal", "Виброиспытания закончены"));
  EXPECT_FALSE(program_->Text("journal")->contains("возобновляются"));
}

TEST_F(SweepScenario, AButtonThatWasLetGoBeforeTheEmergencyKeyWhileTheWindowHungIsUpAndNotClicked) {
  ASSERT_TRUE(program_->WaitForText("journal", "Подключен генератор"));
  desktop().Press(program_->PlaceOf("report"));
  ASSERT_TRUE(test::WaitFor([&] { return program_->IsDown("report"); }));
  program_->Hang(3s);
  test::RunEventsFor(100ms);
  desktop().LetGo();
  desktop().Press("ctrl+space");
  ASSERT_TRUE(program_->WaitForText("journal", "Нажата кнопка \"СТОП\""));
  EXPECT_FALSE(program_->IsDown("report"));
  EXPECT_FALSE(program_->Text("relative_levels")) << "the report is open";
}

TEST_F(SweepScenario, AKilledProgramLeavesSilenceAndALostServerEndsTheNextOne) {
  StartAndReachLevel();
  EXPECT_EQ(test::Process("sweepshake").WaitForExit(), 0);
  ASSERT_TRUE(TableComesToLevel());
  program_->process().Kill();
  const double killed_s = TraceClock();

  program_.emplace("sweepshake");
  ASSERT_TRUE(program_->WaitForText("journal", "Подключен генератор"));
  EXPECT_EQ(DrivePeak(killed_s + 0.2, TraceClock() + 3), 0);
  program_->Press("Старт");
  EXPECT_TRUE(test::WaitFor([&] { return DrivePeak(TraceClock(), TraceClock() + 0.3) > 0; }));

  ::kill(static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0)), SIGKILL);
  EXPECT_EQ(program_->process().WaitForExit(), 0);
  EXPECT_TRUE(Log().back().endsWith("\tОшибка сервера -3"));
}

TEST_F(SweepScenario, TheShakerEditorsLimitsAreClampedAndJournalled) {
  program_->Press("shaker");
  ASSERT_TRUE(test::WaitFor([] { return !test::ProcessesInHome("shakerprofile").isEmpty(); }));
  test::RemoteWindow editor(test::ProcessesInHome("shakerprofile").front());
  editor.Type("max_frequency", "30000");
  editor.Type("voltage", "12");
  editor.Press("Сохранить параметры стенда");
  EXPECT_TRUE(editor.WaitForText("max_frequency", "20000.0"));
  editor.Press("Выход");
  EXPECT_TRUE(
      program_->WaitForText("journal", "Вибростенд Пример : 12.5-12.5 мм; 1.5 м/с; 100.0 g; 5.0-20000.0 Гц; 10.0 В"));
}

}  // namespace
}  // namespace qelora
