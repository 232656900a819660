#include <gmock/gmock.h>

#include <csignal>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/shaker/density_judge.h"
#include "support/shaker/scenario/shaker_scenario.h"
#include "support/suspend.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;

/// The first example is 0.01 g²/Hz from 20 to 2000 Hz, abruptly at 25 % for 40 s and at 100 % for 45 s.
class RandomScenario : public testing::Test, public test::ShakerScenario {
 protected:
  /// Returns the moment.
  double Await(const QString& journal_text) {
    EXPECT_TRUE(program_.WaitForText("journal", journal_text, 1, 150s)) << program_.Text("journal")->toStdString();
    return TraceClock();
  }
  std::vector<float> TableG(double from_s, double to_s) const {
    std::vector<float> samples = trace().InputBetween(0, from_s, to_s).volts;
    dsp::Scale(samples, 1 / test::kShakerVoltsPerG);
    return samples;
  }
  double DriveRms(double from_s, double to_s) const {
    return 1000 * dsp::StandardDeviation(trace().OutputBetween(0, from_s, to_s).volts);
  }
  /// The largest value that a second between the two moments has.
  static double Loudest(double from_s, double to_s, const std::function<double(double, double)>& rms) {
    double loudest = 0;
    for (; from_s + 1 <= to_s; ++from_s) loudest = std::max(loudest, rms(from_s, from_s + 1));
    return loudest;
  }

  /// It also keeps the server running.
  test::Client client_;
  test::RemoteWindow program_{"randshake"};
};

TEST_F(RandomScenario, TheFirstExampleRunsToItsEndWithinToleranceAndIsReported) {
  program_.Press("Старт");
  const double start_s = Await("Выход на начальный режим");
  const double step_s = Await("Начинается 2-й этап");
  const double end_s = Await("Виброиспытания закончены");
  const std::vector<double> density = test::WelchDensity(TableG(end_s - 20.5, end_s - 0.5));
  EXPECT_TRUE(test::IsInTolerance(test::WelchDensity(TableG(step_s - 20, step_s)), 0.0025));
  EXPECT_TRUE(test::IsInTolerance(density, 0.01));
  const auto table_rms = [this](double from_s, double to_s) { return dsp::StandardDeviation(TableG(from_s, to_s)); };
  EXPECT_LT(Loudest(start_s, step_s, table_rms), 1.15 * 2.225);
  EXPECT_LT(Loudest(step_s, end_s, table_rms), 1.15 * 4.45);
  EXPECT_EQ(DrivePeak(end_s + 0.3, end_s + 2), 0);

  const QString path = test::ScratchPath("random.dtu");
  for (const char* name : {"Отчёт", "Стол", "Сохранить отчёт"}) program_.Press(name);
  program_.ChooseFile(path);
  ASSERT_TRUE(test::WaitFor([&] { return QFile::exists(path); }));
  const QStringList rows = platform::ReadTextLines(path).value().mid(13);
  ASSERT_EQ(rows.size(), 323);
  for (const QString& row : rows) {
    const double hz = row.section('\t', 0, 0).toDouble();
    if (hz < 40 || hz > 1950) continue;
    const double judged = density[std::lround(hz / test::kWelchSpacingHz)];
    EXPECT_NEAR(10 * std::log10(row.section('\t', 4, 4).toDouble() / judged), 0, 1) << hz;
  }
  EXPECT_THAT(platform::ReadTextLines(pathctl::ConfigPath("randshake.log"))->join('\n').toStdString(),
              testing::HasSubstr("\n2\tid=0\ts=Изделие\tc=1\t0.1\tg\nf=20.0\td=0.010000\td1=3.0\td2=-3.0\n"
                                 "f=2000.0\td=0.010000\td1=3.0\td2=-3.0\nt=40\tp=25.0\tr=0\nt=45\tp=100.0\tr=0\n"));

  EXPECT_EQ(test::ProcessesInHome("narrowspec").size(), 4);
  program_.process().Signal(SIGTERM);
  EXPECT_EQ(program_.process().WaitForExit(), 0);
  EXPECT_TRUE(test::ProcessesInHome("narrowspec").isEmpty());
}

TEST_F(RandomScenario, NoTroubleRaisesTheDriveAndTheEmergencyKeySilencesIt) {
  // The level is then the user's, and stays at 100 %.
  program_.Press("Эквилизация");
  program_.Press("Старт");
  const double level_s = Await("Режим установлен");
  const auto test_goes_on = [&](int seconds) {
    const auto time = [&] { return QTime::fromString(program_.Text("current_time").value_or("")); };
    const QTime before = time();
    return test::WaitFor([&] { return before.secsTo(time()) >= seconds; });
  };
  const auto is_silent = [&] { return DrivePeak(TraceClock(), TraceClock() + 0.2) == 0; };
  const auto answer_yes = [&] {
    ASSERT_TRUE(program_.WaitForText("resume_question", "Возобновить?"));
    program_.Press("Да");
  };
  ASSERT_TRUE(test_goes_on(15));

  ::kill(static_cast<pid_t>(test::ProcessesInHome("narrowspec").at(0)), SIGKILL);
  EXPECT_TRUE(test::WaitFor(is_silent));
  // On a busy computer another one may take more than 5 s to start, after which only the user goes on.
  EXPECT_TRUE(test::WaitFor([&] { return program_.TryPress("Да") || !is_silent(); }));
  ASSERT_TRUE(test_goes_on(2)) << program_.Text("journal")->toStdString();

  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(-1), 0);
  const std::size_t runs = trace().Runs().size();
  ASSERT_EQ(other.SetChanDac(other.IsFreeChanDac(0) == 0 ? 0 : 1), 0);
  ASSERT_TRUE(test::WaitFor([&] { return trace().Runs().size() > runs; }));
  ASSERT_TRUE(test_goes_on(2)) << program_.Text("journal")->toStdString();

  ASSERT_TRUE(test::Suspend(program_.process().Id()));
  const double stopped_s = TraceClock();
  EXPECT_EQ(DrivePeak(stopped_s + 2, stopped_s + 8), 0);
  program_.process().Signal(SIGCONT);
  Await("Обрыв связи по каналу!");
  answer_yes();
  ASSERT_TRUE(test_goes_on(6));

  SetGain(0);
  Await("Проверьте крепление датчика Стол");
  SetGain(10);
  answer_yes();
  ASSERT_TRUE(test_goes_on(6));

  desktop().Press("ctrl+space");
  const double pressed_s = TraceClock();
  EXPECT_EQ(DrivePeak(pressed_s + 0.3, pressed_s + 2), 0);
  EXPECT_NEAR(DriveRms(pressed_s - 3, pressed_s - 1), 405, 40);
  EXPECT_LT(Loudest(level_s, pressed_s, [this](double from_s, double to_s) { return DriveRms(from_s, to_s); }),
            1.5 * 405);
}

}  // namespace
}  // namespace qelora
