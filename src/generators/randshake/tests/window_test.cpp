#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QMessageBox>
#include <QScopeGuard>
#include <atomic>
#include <csignal>
#include <ctime>

#include "generators/randshake/main_window.h"
#include "generators/randshake/tests/random_stand.h"
#include "platform/files.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/rtf.h"
#include "support/shaker/window_fixture.h"

/// How long the computer has slept, for this program alone.
static std::atomic<int> slept_s = 0;

/// In the place of the C library's.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const long result = ::syscall(SYS_clock_gettime, clock, time);
  if (clock == CLOCK_BOOTTIME) time->tv_sec += slept_s;
  return static_cast<int>(result);
}

namespace qelora::randshake {
namespace {

using testing::ElementsAre;

class RandomWindow : public test::ShakerWindowTest<CRandshakeDlg> {
 protected:
  void OpenExample(int number) { window_->OpenProject(pathctl::ConfigPath(QString("example_RSX_%1.rsx").arg(number))); }
  void TypeRow(const QString& name, int row, int column, const QStringList& cells) {
    frame::CListCtrlEx& table = Table(name);
    for (const QString& text : cells) {
      table.BeginEdit(row, column++);
      test::Type(*table.indexWidget(table.currentIndex()), text);
      table.EndEdit();
    }
  }
  std::string Text(const QString& name) { return test::TextOf(test::Control(*window_, name)).toStdString(); }
  activex::CLampctlCtrl& Lamp(const QString& name) { return test::Control<activex::CLampctlCtrl>(*window_, name); }
  void Enter(const QString& name, float value) {
    Lamp(name).SetValue(value);
    emit Lamp(name).Modify(value);
  }
  Project Saved() {
    const QString path = test::ScratchPath("мой.rsx");
    window_->SaveProjectAs(path);
    return std::get<Project>(ReadProject(path));
  }
};

TEST_F(RandomWindow, ATestStartsWithTheDigitsThatAreJustBeingTyped) {
  Open();
  OpenExample(1);
  QApplication::setActiveWindow(&*window_);
  activex::CLampctlCtrl& bound = Lamp("transfer_max");
  bound.setFocus();
  QTest::mouseClick(&bound, Qt::LeftButton, {}, bound.DigitRect(0).center().toPoint());
  QTest::keyClicks(&bound, "07");
  EXPECT_EQ(bound.Value(), 1000);
  Press("start");
  EXPECT_EQ(bound.Value(), 700);
}

TEST_F(RandomWindow, TheProfileEditorStoresOnlyWhatIsValidAndApplied) {
  Open();
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre(testing::HasSubstr("5.4.25"), "п. 5.4.26 Не задан профиль испытаний!",
                                  "п. 5.4.27 Не задано расписание испытаний!"));
  Press("profile");
  for (int row = 0; row < 3; ++row) Press("add_point");
  TypeRow("points", 0, 1, {"20", "0,01"});
  TypeRow("points", 1, 1, {"420", "0.01"});
  EXPECT_FALSE(test::Control(*window_, "apply_profile").isEnabled());
  Table("points").clearSelection();
  Press("delete_point");
  Press("build_preview");
  EXPECT_EQ(Text("profile_rms"), "2.000000");
  test::Type(test::Control(*window_, "required_rms"), "400");
  EXPECT_EQ(Text("required_rms"), "100.000000");
  test::Type(test::Control(*window_, "required_rms"), "0.11");
  Press("scale_profile");
  EXPECT_EQ(Text("profile_rms"), "0.110000") << "of a density that begins with four zeros";
  test::Type(test::Control(*window_, "required_rms"), "4");
  Press("scale_profile");
  EXPECT_EQ(Table("points").Text(1, 2), "0.04");
  TypeRow("points", 1, 1, {"1620"});
  Press("add_tone");
  TypeRow("tones", 0, 1, {"20", "40", "1"});
  EXPECT_EQ(Table("tones").Text(0, 5), "0.621 - 0.155");
  Press("logarithmic");
  test::Choose(test::Control<QComboBox>(*window_, "lines"), 3);
  EXPECT_TRUE(Saved().profile.points.empty());
  Press("apply_profile");

  EXPECT_NEAR(Lamp("full_rms").Value(), 8, 0.001) << "of the edited profile, which was never drawn";
  const RandomProfile expected{true, 16384, {{20, 0.04}, {1620, 0.04}}, {{20, 40, 1, 1}}, {}, 56};
  EXPECT_TRUE(Saved().profile == expected);
  Press("profile");
  Press("delete_tone");
  Press("revert_profile");
  window_->OpenProject(test::WriteFile(test::ScratchPath("old.rsx"), "randshake profile version 2\n"));
  EXPECT_EQ(News().back(), "п. 5.4.38 Устаревшая версия файла");
  EXPECT_TRUE(window_->windowTitle().endsWith("мой.rsx"));
  EXPECT_TRUE(Saved().profile == expected);
}

TEST(RandomEditor, ShowsNarrowTolerancesOverMostOfItsChart) {
  RandomProfile profile{.points = {{20, 10, 0.1, -0.1}, {200, 10, 0.1, -0.1}}};
  const shaker::SHAKERINFO shaker;
  CRSXEditor editor(profile, shaker, nullptr);
  const auto [from, to] = editor.findChild<glchart::CGlchartCtrl*>()->ShownY();
  EXPECT_THAT((std::array{from, to}), ElementsAre(testing::DoubleNear(9.7, 0.1), testing::DoubleNear(10.3, 0.1)));
}

TEST_F(RandomWindow, TheScheduleEditorConvertsLevelsAndHoldsAHundredRows) {
  Open();
  Press("schedule");
  for (int row = 0; row <= kMostRows; ++row) Press("add_stage");
  frame::CListCtrlEx& table = Table("stages");
  EXPECT_EQ(table.rowCount(), kMostRows);
  window_->findChild<QMessageBox*>()->close();

  TypeRow("stages", 0, 3, {"9"});
  TypeRow("stages", 1, 3, {"3600", "50"});
  TypeRow("stages", 3, 3, {"30.5", "120", "20"});
  Choose("stages", 3, 6, "резко");
  TypeRow("stages", 4, 5, {"-57"});
  EXPECT_EQ(table.Text(4, 5), "-30.0") << "anything less would be silence";
  table.selectRow(0);
  Press("delete_stage");
  EXPECT_EQ((QStringList{table.Text(0, 5), table.Text(2, 1), table.Text(2, 2), table.Text(2, 4)}),
            (QStringList{"-3.0", "3", "01:00:30", "1.0"}));
  EXPECT_EQ(Text("schedule_total"), "Суммарное время испытаний 01:00:30");
  Press("apply_schedule");
  EXPECT_TRUE((Saved().profile.stages == std::vector<STAGEINFO>{{3600, 50, true}, {30.5, 1, false}}));

  Press("schedule");
  Press("add_stage");
  Press("schedule");
  EXPECT_EQ(table.rowCount(), 3) << "an open editor is only brought forward";
  table.window()->close();
  Press("schedule");
  EXPECT_EQ(table.rowCount(), 2) << "what was not applied is taken back";
}

TEST_F(RandomWindow, NothingStartsWhileTheOpenEditorsShowWhatIsNotApplied) {
  Open();
  OpenExample(3);
  const auto starts = [&] {
    Press("start");
    delete window_->findChild<QMessageBox*>();
    return window_->IsRunning();
  };
  Press("schedule");
  Press("delete_stage");
  EXPECT_FALSE(starts());
  Press("revert_schedule");
  Press("profile");
  TypeRow("points", 0, 2, {"0.001"});
  EXPECT_FALSE(starts());
  Press("revert_profile");

  for (int number = 1; number <= 4; ++number) {
    OpenExample(number);
    for (const char* editor : {"profile", "schedule", "control"}) Press(editor);
    EXPECT_TRUE(starts()) << number << ": open editors do not hinder";
    Press("stop");
    ASSERT_TRUE(WaitForEnd());
  }
}

TEST_F(RandomWindow, FitsFullHdAtOneAndAHalfTimesItsSizeWithAllIndicatorsShown) {
  Open();
  for (QAction* entry : window_->findChildren<QAction*>()) {
    if (entry->isCheckable()) entry->setChecked(true);
  }
  QCoreApplication::processEvents();
  ASSERT_TRUE(Lamp("level_db").isVisible());
  EXPECT_LE(window_->width(), 1280);
  EXPECT_LE(window_->height(), 650) << "without the title and a task bar";
}

TEST_F(RandomWindow, AProfileKeepsItsLinesWhileTheModuleRunsAtAnotherRate) {
  Open();
  const QString path = test::ScratchPath("fine.rsx");
  ASSERT_TRUE(WriteProject(path, {.profile = {.lines = 16384, .points = {{20, 0.01}, {2000, 0.01}}, .averages = 100}}));
  window_->OpenProject(path);
  Lamp("averages").SetValue(1);
  EXPECT_EQ(Lamp("averages").Value(), 56) << "the fewest for so many lines, however many the file has";
  const auto fewest_lines_become = [&](int lines) {
    return test::WaitFor([&] {
      Press("profile");
      const int offered = test::Control<QComboBox>(*window_, "lines").itemData(0).toInt();
      Press("revert_profile");
      return offered == lines;
    });
  };
  test::RigModule module = test::StandardShaker();
  module.rate_hz = 12'500;
  rig_->Rewrite(module);
  ASSERT_TRUE(fewest_lines_become(1024));
  EXPECT_EQ(Saved().profile.lines, 16384);
  rig_->Rewrite(test::StandardShaker());
  ASSERT_TRUE(fewest_lines_become(2048));
  EXPECT_EQ(Saved().profile.lines, 16384);
}

TEST_F(RandomWindow, AStartSetsTheRatesAgainThatHaveChangedSinceTheProgramBegan) {
  Open();
  OpenExample(1);
  test::Client client;
  client.SetFrequency(0, 50'000);
  ASSERT_TRUE(test::WaitFor([&] { return client.Frequency(0) == 50'000; }));
  Press("start");
  EXPECT_TRUE(window_->IsRunning());
  EXPECT_EQ(client.Frequency(0), 25'000);
}

TEST_F(RandomWindow, EnterGoesDownRowByRowAndOnlyAToneWithoutAnAmplitudeIsDropped) {
  Open();
  OpenExample(1);
  Press("profile");
  for (int row = 0; row < 3; ++row) Press("add_tone");
  TypeRow("tones", 1, 1, {"20", "40"});
  frame::CListCtrlEx& tones = Table("tones");
  tones.BeginEdit(1, 3);
  for (const char* amplitude : {"1", "2"}) {
    QWidget* cell = tones.indexWidget(tones.currentIndex());
    ASSERT_TRUE(cell) << amplitude;
    test::Type(*cell, amplitude);
    QTest::keyClick(cell, Qt::Key_Return);
  }
  TypeRow("tones", 2, 1, {"50", "60"});
  EXPECT_EQ(tones.Text(2, 5), "0.199 - 0.138");
  Press("apply_profile");
  EXPECT_TRUE((Saved().profile.tones == std::vector<SINUSINFO>{{20, 40, 1, 1}, {50, 60, 2, 1}}));
}

TEST_F(RandomWindow, FullTablesPassThroughTheEditorsAndTheChartShowsTheWeakestStage) {
  Open();
  RandomProfile full{.is_logarithmic = true, .averages = 10};
  for (double row = 1; row <= kMostRows; ++row) {
    full.points.push_back({20 * row, 0.01});
    full.tones.push_back({20 * row, 2000, 0.5, row});
    full.stages.push_back({row, row, false});
  }
  const QString path = test::ScratchPath("full.rsx");
  ASSERT_TRUE(WriteProject(path, {.profile = full}));
  window_->OpenProject(path);
  for (const char* name : {"profile", "apply_profile", "schedule", "apply_schedule"}) Press(name);
  EXPECT_TRUE(Saved().profile == full);
  EXPECT_LT(window_->centralWidget()->findChild<glchart::CGlchartCtrl*>()->Mathly(), std::log10(0.01 / 100));
}

TEST_F(RandomWindow, AnAnalyserRunsForTheEchoAndEachRoleAndTheFieldsReachTheTest) {
  Open();
  OpenExample(1);
  const auto analysers_become = [](int count) {
    return test::WaitFor([&] { return test::ProcessesInHome("narrowspec").size() == count; });
  };
  EXPECT_TRUE(analysers_become(4));
  Press("control");
  Choose("channels", 1, 2, "Выключен");
  Choose("channels", 2, 2, "Выключен");
  Press("apply_channels");
  EXPECT_TRUE(analysers_become(2));

  for (QAction* entry : window_->findChildren<QAction*>()) {
    if (entry->text() == "Эквилизация") entry->trigger();
  }
  Enter("level_db", -10);
  EXPECT_NEAR(Lamp("level_percent").Value(), 10, 0.01);
  Enter("peak_limit", 0.5);
  Enter("peaks_left", 2);
  Press("start");
  EXPECT_FALSE(Lamp("peaks_left").isEnabled());
  QMessageBox* question = nullptr;
  ASSERT_TRUE(test::WaitFor([&] { return (question = window_->findChild<QMessageBox*>("resume_question")); }));
  // What was meant for the window beneath is no answer.
  QTest::mouseClick(question->button(QMessageBox::Yes), Qt::LeftButton);
  // However long it waits for the answer, the server's watchdog must see that the program lives.
  test::RunEventsFor(std::chrono::seconds(1));
  for (const Qt::Key key : {Qt::Key_Y, Qt::Key_N, Qt::Key_Return, Qt::Key_Space, Qt::Key_Escape}) {
    QTest::keyClick(question, key);
  }
  // Nor is the second half of a double click that has just closed a window above it.
  QEvent activation(QEvent::WindowActivate);
  QApplication::sendEvent(question, &activation);
  QTest::mouseClick(question->button(QMessageBox::Yes), Qt::LeftButton);
  const test::Client client;
  const auto calls = [&] {
    std::int64_t sum = 0;
    for (const server::ClientSlotS& slot : client.PointAllInfo().ClientSlot) {
      if (platform::ReadField(slot.program_path).contains("randshake")) sum += slot.activity;
    }
    return sum;
  };
  const std::int64_t before = calls();
  EXPECT_TRUE(test::WaitFor([&] { return calls() > before; }, std::chrono::seconds(5)));
  EXPECT_EQ(News().back(), "п. 5.4.36 Превышено максимальное число пиковых значений");
  EXPECT_NEAR(Lamp("level_rms").Value(), 4.45 * std::sqrt(0.1), 0.002);
  EXPECT_EQ(Lamp("peaks_left").Value(), 0);
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  EXPECT_TRUE(Lamp("peaks_left").isEnabled());
  EXPECT_EQ(Lamp("peaks_left").Value(), 2);
}

TEST_F(RandomWindow, TheMeasuredCurvesStayAfterATestUntilTheDensitiesChange) {
  Open();
  OpenExample(1);
  const auto& chart = *window_->centralWidget()->findChild<glchart::CGlchartCtrl*>();
  Press("start");
  ASSERT_TRUE(test::WaitFor([&] { return chart.Number() == 4 + 3; }));
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  Press("schedule");
  Press("add_stage");
  Press("apply_schedule");
  EXPECT_EQ(chart.Number(), 4 + 3);
  Press("profile");
  TypeRow("points", 0, 2, {"0.02"});
  Press("apply_profile");
  EXPECT_EQ(chart.Number(), 4);
}

TEST(Analysers, FollowTheirChannelAndComeBackWhenKilledOrHungOnAComputerThatHasSlept) {
  slept_s = 3600;
  const auto awake = qScopeGuard([] { slept_s = 0; });
  // The echo of an output is silent, and comes after all inputs.
  const test::RigModule first{.serial = 1, .inputs = {test::Noise(0.1, 1)}, .dac_outputs = 1};
  const test::RigModule second{.serial = 2, .inputs = {test::Noise(0.1, 2)}};
  const test::Rig rig(first);
  test::Client client;
  dataport::CDataportCtrl holder;
  ASSERT_EQ(holder.ConnectDac(-1), 0);
  ASSERT_EQ(holder.SetChanDac(0), 0);
  const shaker::ChannelId channel = server::DacChannelId(15, 1, 0);
  ASSERT_TRUE(test::WaitFor([&] { return client.FindChannelById(channel) == 1; }));
  Analysers analysers(client);
  const auto delivers = [&](std::size_t lines) {
    const auto since = platform::ClockThroughSleep().Now();  // As the control law has it.
    return test::WaitFor([&] {
      const std::shared_ptr<const Spectrum> spectrum = analysers.Newest(channel);
      if (!spectrum || spectrum->completed < since + std::chrono::milliseconds(300)) return false;
      EXPECT_EQ(spectrum->density.size(), lines);
      EXPECT_EQ(dsp::Sum(spectrum->density), 0);
      return true;
    });
  };
  analysers.Serve({channel}, 2048);
  EXPECT_TRUE(delivers(2048));
  analysers.Serve({channel}, 4096);
  rig.Rewrite({first, second});
  ASSERT_TRUE(test::WaitFor([&] { return client.FindChannelById(channel) == 2; }));
  EXPECT_TRUE(delivers(4096));
  for (const int signal : {SIGKILL, SIGSTOP}) {
    ::kill(static_cast<pid_t>(test::ProcessesInHome("narrowspec").at(0)), signal);
    EXPECT_TRUE(delivers(4096)) << signal;
  }
}

class FinishedTest : public shaker::TestSource {
 public:
  shaker::TestFacts Facts() const override { return {"/a/b.rsx", "M 1", "Стенд", 65, 3600}; }
  std::vector<shaker::CHANNELINFO> ResultRows() const override {
    return {{.name = "Выкл"},
            {.name = "Стол", .role = shaker::Role::kControl, .color = 156},
            {.name = "Изделие", .role = shaker::Role::kMeasuring, .color = 255}};
  }
  bool IsRunning() const override { return false; }
};

QStringList SavedLines(shaker::ResultWindow& window) {
  const QString path = test::ScratchPath("result.dtu");
  EXPECT_TRUE(window.SaveAs(path));
  return platform::ReadTextLines(path).value();
}

TEST(RandomReport, SavesDensitiesOrTheirRatiosToTheControlChannel) {
  const FinishedTest source;
  RandomResults results({.points = {{20, 0}, {40, 0}, {60, 0.02}}, .stages = {{3600}}}, 25'000);
  CRSXReport report(source, results, nullptr);
  report.show();
  for (QCheckBox* box : report.findChildren<QCheckBox*>()) box->setChecked(box->objectName().isEmpty());
  EXPECT_TRUE(SavedLines(report).back().endsWith("\t0.000000e+000\t0.000000e+000")) << "before any test";
  for (const QLabel* line : report.findChildren<QLabel*>()) EXPECT_FALSE(line->text().contains("-1")) << "no date";

  results.latest = {{.level = 0.5, .required_g = 2, .control_g = 2.1, .elapsed_s = 65},
                    {{}, std::vector(2048, 0.001f), std::vector(2048, 0.009f)}};
  QStringList lines = SavedLines(report);
  ASSERT_EQ(lines.size(), 14 + 5);
  EXPECT_EQ(lines.first(4).join('|').toStdString(),
            "Широкополосная случайная вибрация. Отчёт по проекту - b.rsx|"
            "Требуемое СКЗ: 2.000 g. Реальное СКЗ: 2.100 g. Уровень: 50.0% (-3.0 дБ)|"
            "Частотный диапазон: от 20.0 Гц до 60.0 Гц. Количество полос: 2048. Разрешение: 6.104 Гц.|"
            "Суммарное время испытаний: 01:00:00 Прошедшее время испытаний: 00:01:05");
  EXPECT_EQ(lines.mid(11, 4).join('|').toStdString(),
            "#ind 4 #ClrGrf 255 #LineWidth 2|Частота\tДопуск (+)\tДопуск (-)\tПрофиль\tСтол\tИзделие|"
            "Гц\tg^2/Гц\tg^2/Гц\tg^2/Гц\tg^2/Гц\tg^2/Гц|"
            "24.414063\t1.000000e-003\t1.000000e-003\t1.000000e-003\t1.000000e-003\t9.000000e-003");
  auto& chart = test::Control<glchart::CGlchartCtrl>(report, "chart");
  EXPECT_LT(chart.Mathdy(), 0.1);
  test::Control<QCheckBox>(report, "relative_levels").setChecked(true);
  EXPECT_GT(chart.Mathdy(), 3) << "makes room for the ratios";
  EXPECT_TRUE(SavedLines(report).back().endsWith("\t8.828125e-003\t1.000000e+000\t3.000000e+000"));
  chart.SetTypeYAxis(1);
  EXPECT_TRUE(SavedLines(report)[5].contains("#TypeXAxis 0 #TypeYAxis 1 ")) << "as the saved window is meant";

  ASSERT_TRUE(report.SaveAs(test::ScratchPath("result.rtf")));
  EXPECT_TRUE(test::ReadRtf(test::ScratchPath("result.rtf")).text.contains("b.rsx\nТребуемое СКЗ: 2.000 g."));
}

TEST(RandomReport, ShowsTheWholePeakOfASensorOnAResonance) {
  const FinishedTest source;
  RandomResults results({.is_logarithmic = true, .points = {{20, 0.01}, {2000, 0.01}}, .stages = {{3600}}}, 25'000);
  results.latest = {{.level = 1}, {{}, std::vector(2048, 0.01f), std::vector(2048, 1e-6f)}};
  results.latest.averaged[2][50] = 0.9f;
  CRSXReport report(source, results, nullptr);
  report.show();
  auto& chart = test::Control<glchart::CGlchartCtrl>(report, "chart");
  const double bottom = chart.ShownY().from;
  EXPECT_LT(chart.ShownY().to, 0.1);
  for (QCheckBox* box : report.findChildren<QCheckBox*>()) box->setChecked(box->objectName().isEmpty());
  EXPECT_GT(chart.ShownY().to, 0.9);
  EXPECT_NEAR(chart.ShownY().from, bottom, 1e-6) << "but not all of its depth";
}

TEST(RandomReport, MakesRoomForRatiosOnTheScaleThatTheUserChose) {
  const FinishedTest source;
  const struct {
    float first_density;
    int scale;
    double top;
  } cases[] = {{0.01f, 0, 3.3}, {0, 1, 3.78}};
  for (const auto& [first_density, scale, top] : cases) {
    RandomResults results(
        {.is_logarithmic = scale == 0, .points = {{20, first_density}, {60, 0.02}}, .stages = {{3600}}}, 25'000);
    results.latest = {{.level = 1}, {{}, std::vector(2048, 0.001f), std::vector(2048, 0.009f)}};
    CRSXReport report(source, results, nullptr);
    report.show();
    for (QCheckBox* box : report.findChildren<QCheckBox*>()) box->setChecked(box->objectName().isEmpty());
    auto& chart = test::Control<glchart::CGlchartCtrl>(report, "chart");
    chart.SetTypeYAxis(scale);
    test::Control<QCheckBox>(report, "relative_levels").setChecked(true);
    EXPECT_NEAR(chart.ShownY().to, top, 0.1) << scale;
  }
}

TEST(RandomRecorder, AZoomedViewMovesOnWithTheTest) {
  const FinishedTest source;
  shaker::Recording recording;
  const auto record = [&](int seconds) {
    while (seconds-- > 0) recording.Add({.time_s = static_cast<float>(recording.Count()), .levels_g = {0, 2, 3}});
  };
  record(150);
  shaker::CMultiAutolog recorder(RandomRecorderStyle(), source, recording, nullptr);
  recorder.show();
  auto& chart = test::Control<glchart::CGlchartCtrl>(recorder, "chart");
  test::Click(test::Control(recorder, "whole_test"));
  chart.SetMathdx(30);
  chart.SetMathlx(100);
  record(2);
  for (QCheckBox* box : recorder.findChildren<QCheckBox*>()) box->setChecked(true);
  EXPECT_THAT((std::array{chart.Mathlx(), chart.Mathdx()}), ElementsAre(102, 30));
  EXPECT_EQ(SavedLines(recorder).mid(7, 3).join('|').toStdString(),
            "Время\tСтол(скз)\tИзделие(скз)|с\tg\tg|0.000000\t2.000000\t3.000000");
}

TEST_F(RandomWindow, TheRecorderKeepsItsTestWhenAnotherProjectIsOpened) {
  Open();
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(window_->IsRunning());
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  Press("autolog");
  auto& recorder = dynamic_cast<shaker::ResultWindow&>(*test::Control(*window_, "whole_test").window());
  const auto saved = [&] {
    for (QCheckBox* box : recorder.findChildren<QCheckBox*>()) box->setChecked(true);
    QStringList lines = SavedLines(recorder);
    lines.removeAt(3);  // The moment of saving.
    return lines;
  };
  const QStringList before = saved();
  ASSERT_TRUE(before[0].endsWith("example_RSX_1.rsx"));

  const QString path = test::ScratchPath("other.rsx");
  const shaker::ChannelId sensor = test::Client().ChannelId(0).value();
  ASSERT_TRUE(WriteProject(path, {.channels = {{sensor, static_cast<int>(shaker::Role::kControl)}}}));
  window_->OpenProject(path);
  ASSERT_TRUE(window_->windowTitle().endsWith("other.rsx"));
  EXPECT_EQ(saved(), before);
  Press("start");
  EXPECT_EQ(saved(), before) << "a refused start begins no other test";
  OpenExample(2);
  Press("start");
  EXPECT_TRUE(saved()[0].endsWith("example_RSX_2.rsx"));
}

}  // namespace
}  // namespace qelora::randshake
