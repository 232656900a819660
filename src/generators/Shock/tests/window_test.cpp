#include <gmock/gmock.h>

#include <QTableView>

#include "generators/Shock/main_window.h"
#include "generators/Shock/project_file.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/channel_kind.h"
#include "support/home.h"
#include "support/input.h"
#include "support/rtf.h"
#include "support/shaker/shock_window_fixture.h"

namespace qelora::shock {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using ShockMainWindow = test::ShockWindowTest<CShockDlg>;

TEST_F(ShockMainWindow, TheDialogsMakeAProjectThatTheNextRunFindsAgain) {
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Не задан контрольный канал!"));
  Press("control");
  emit Table("channels").cellClicked(1, 2);
  EXPECT_THAT(test::MenuEntries(), ElementsAre("Контрольный", "Измерительный", "Выключен"));
  ASSERT_TRUE(test::ChooseMenuEntry(0));
  Press("apply_channels");
  Press("control");
  Press("revert_channels");
  EXPECT_THAT(News(), ElementsAre(EndsWith(". Контрольный канал Оснастка"), EndsWith("канал Оснастка")));

  Press("profile");
  EXPECT_FALSE(test::Control(*window_, "fall").isEnabled());
  test::Choose(test::Control<QComboBox>(*window_, "pulse_type"), 4);
  Enter("rise", 4);
  Enter("fall", 5);
  Enter("duration", 6);
  Enter("amplitude", 50);
  Enter("preliminary_amplitude", 9);
  for (const char* name : {"seismic", "down", "apply_profile"}) Press(name);
  EXPECT_THAT(
      News(),
      ElementsAre("Трапецеидальный сейсмоудар : амплитуда 50.0 g, длит-ть 6.0 мс (1.00 мс - 5.00 мс), кол-во 10"));
  Press("profile");
  Enter("rate", 0);
  Press("revert_profile");

  const QString path = test::ScratchPath("мой.shk");
  window_->SaveProjectAs(path.chopped(4));
  const auto project = std::get<Project>(ReadProject(path));
  EXPECT_EQ(project.profile,
            (SHOCKPROFILE{PulseType::kTrapezoid, 50, 6, 1, 5, Direction::kDown, true, true, 60, 10, true, 5}));
  EXPECT_THAT(project.channels.at(1), testing::FieldsAre(project.control_id, 3));

  window_->OpenProject(path);
  window_.emplace();
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("Shock.cfg")).size(), 1304);
  EXPECT_TRUE(window_->windowTitle().endsWith(" 1515. Проект " + path));
  EXPECT_EQ(Value("required"), 50);
  Press("count_down");
  EXPECT_EQ(Value("shocks_done"), 10);
  EXPECT_EQ(test::TextOf(test::Control(*window_, "current_time")), "00:00:10");
}

TEST_F(ShockMainWindow, AnOldOrForeignFileChangesNothingAndARateOfZeroRefusesTheStart) {
  const QString example = shaker::TemplatePath("example_SHK_1.shk");
  EXPECT_FALSE(QFile::exists(pathctl::ConfigPath("example_SHK_1.shk"))) << "it is opened only on the example rig";
  window_->OpenProject(example);
  EXPECT_THAT(News(),
              ElementsAre(EndsWith("загружен"), "Синусоидальный удар : амплитуда 10.0 g, длит-ть 3.0 мс, кол-во 10"));
  window_->OpenProject(test::WriteFile(test::ScratchPath("old.shk"), "Shock profile version 1\n[PROFILE START]\n2\n"));
  const QString foreign = test::WriteFile(test::ScratchPath("list.shk"), "");
  window_->OpenProject(foreign);
  EXPECT_THAT(News(), ElementsAre("п. 6.4.36 Устаревшая версия файла",
                                  "п. 6.4.35 Ошибка! Невозможно загрузить файл " + foreign.toStdString()));
  EXPECT_TRUE(window_->windowTitle().endsWith(example));
  EXPECT_EQ(Value("required"), 10);

  Press("profile");
  Enter("duration", 10);
  EXPECT_THAT(
      test::TextOf(test::Control(*window_, "summary")).toStdString(),
      testing::MatchesRegex("Максимальные значения: скорость 31[0-9.]+ мм/с, перемещение 5\\.[67][0-9]+ мм, .* 120.0"));
  Enter("rate", 0);
  Press("apply_profile");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Не задан профиль удара!"));

  Press("profile");
  Enter("rate", 60);
  Enter("duration", 0.1);
  for (const char* name : {"seismic", "apply_profile"}) Press(name);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Длительность удара не подходит к частоте дискретизации!"));
}

TEST_F(ShockMainWindow, APulseWhoseMotionIsBeyondTheShakerRefusesTheStart) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  const struct {
    float amplitude;
    bool preliminary;  // They tell the stroke.
    const char* answer;
  } cases[] = {{100, true, "п. 6.4.25 Скорость удара 93[0-9.]+ мм/с превышает допустимую 1500.000 мм/с"},
               {10, false, "п. 6.4.25 Перемещение удара 50.9[0-9]+ мм превышает допустимое 12.500 мм"},
               {10, true, "Виброиспытания начаты"}};
  for (const auto& [amplitude, preliminary, answer] : cases) {
    Press("profile");
    Enter("duration", 30);
    Enter("amplitude", amplitude);
    emit test::Control<QGroupBox>(*window_, "preliminary").clicked(preliminary);
    Press("apply_profile");
    News();
    Press("start");
    EXPECT_THAT(News(), testing::Contains(testing::MatchesRegex(answer)));
  }
  EXPECT_TRUE(window_->IsRunning());
}

TEST_F(ShockMainWindow, NothingStartsWhileTheOpenEditorsShowWhatIsNotApplied) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  News();
  const auto is_refused = [&](const char* window) {
    Press("start");
    delete window_->findChild<QMessageBox*>();
    return !window_->IsRunning() && News().front().starts_with(window);
  };
  Press("profile");
  Enter("amplitude", 2);
  EXPECT_TRUE(is_refused("Редактирование профиля виброиспытаний: "));
  Press("revert_profile");
  Press("control");
  Choose("channels", 1, 2, "Контрольный");
  EXPECT_TRUE(is_refused("Параметры контроля: "));
  Press("revert_channels");

  for (const char* editor : {"control", "profile"}) Press(editor);
  Press("start");
  EXPECT_TRUE(window_->IsRunning()) << "open editors do not hinder";
}

TEST_F(ShockMainWindow, AProjectBeyondTheShakerKeepsItsAmplitudeAndRefusesTheStart) {
  const QString path = test::ScratchPath("strong.shk");
  const int control = server::AdcChannelId(15, 1515, 0);
  ASSERT_TRUE(WriteProject(path, {{.amplitude = 160}, control, {{control, 3}}}));
  window_->OpenProject(path);
  for (const char* name : {"profile", "apply_profile"}) Press(name);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Амплитуда удара 160.0 g превышает допустимую 100.0 g"));
  window_->SaveProjectAs(path);
  EXPECT_EQ(std::get<Project>(ReadProject(path)).profile.amplitude, 160);
}

TEST_F(ShockMainWindow, ATextNamesAnAmplitudeWithTheDecimalsThatTellIt) {
  const int control = server::AdcChannelId(15, 1515, 0);
  const QString path = test::ScratchPath("weak.shk");
  ASSERT_TRUE(WriteProject(path, {{.amplitude = 0.04f}, control, {{control, 3}}}));
  window_->OpenProject(path);
  EXPECT_THAT(News().back(), testing::HasSubstr("амплитуда 0.04 g"));
  Press("report");
  EXPECT_EQ(test::TextOf(test::Control(*window_, "fact_2")).trimmed(), "Амплитуда удара 0.04 g");

  shaker::SHAKERINFO limits = shaker::ReadShakerInUse().value();
  for (const auto& [amplitude, limit, texts] : {std::tuple(10.0, 9.96f, "10.0 g превышает допустимую 9.96 g"),
                                                {12.04, 12.02f, "12.04 g превышает допустимую 12.02 g"}}) {
    limits.acceleration_g = limit;
    ASSERT_TRUE(shaker::WriteCurrentShaker(pathctl::ConfigPath(shaker::kShakerFile), limits));
    ASSERT_TRUE(WriteProject(path, {{.amplitude = static_cast<float>(amplitude)}, control, {{control, 3}}}));
    window_->OpenProject(path);
    News();
    Press("start");
    EXPECT_THAT(News(), testing::Contains(std::string("п. 6.4.25 Амплитуда удара ") + texts));
  }
}

TEST_F(ShockMainWindow, TheChartKeepsATestWhenTheEditorClosesAndTheReportUntilAnotherProjectIsOpened) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  News();
  Press("start");
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  Press("report");
  window_->SaveProjectAs(test::ScratchPath("Удар 1.25 g"));
  Press("profile");
  Enter("amplitude", 50);
  Press("apply_profile");
  News();
  const auto& chart = *window_->centralWidget()->findChild<glchart::CGlchartCtrl*>();
  EXPECT_EQ(chart.TextXAxis(), "мс");
  const QString path = test::ScratchPath("other.shk");
  window_->SaveProjectAs(path);
  EXPECT_EQ(test::Control(*window_, "fact_2").window()->windowTitle(), "Отчёт по проекту - Удар 1.25 g.shk");
  const auto amplitude = [&] { return test::TextOf(test::Control(*window_, "fact_2")).toStdString(); };
  EXPECT_THAT(amplitude(), testing::HasSubstr("10.0"));
  window_->OpenProject(path);
  News();
  EXPECT_THAT(amplitude(), testing::HasSubstr("50.0"));
}

/// Its test reports what it is told to.
struct FedShockDlg : CShockDlg {
  using ShockWindow::BeginSeries;
};
using FedShockWindow = test::ShockWindowTest<FedShockDlg>;

TEST_F(FedShockWindow, AResponseThatIsMeasuredAnewAfterAPauseHasItsOwnAxes) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  News();
  const auto report = window_->BeginSeries().report;
  const auto& chart = *window_->centralWidget()->findChild<glchart::CGlchartCtrl*>();
  for (const auto& [stage, axis] : {std::pair(shaker::Stage::kMain, "мс"), {shaker::Stage::kResponse, "Гц"}}) {
    report({.status = {.stage = stage}});
    EXPECT_TRUE(test::WaitFor([&] { return chart.TextXAxis() == axis; })) << axis;
  }
}

TEST_F(FedShockWindow, ATableThatItSavesHasTheWholeNameOfTheProject) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  Press("profile");
  emit test::Control<QGroupBox>(*window_, "autosave").clicked(true);
  Enter("save_every", 2);
  Press("apply_profile");
  window_->SaveProjectAs(test::ScratchPath("Удар 1.25 g"));
  const shaker::HeardShock shock{.sensors = {{}, {}, {}}, .is_counted = true};
  window_->BeginSeries().report({.status = {.stage = shaker::Stage::kMain, .shocks_done = 2}, .shock = shock});
  const QString folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult);
  EXPECT_TRUE(test::WaitFor([&] { return QFile::exists(folder + "Удар 1.25 g_00002.dtu"); }));
}

TEST_F(FedShockWindow, TheTableOfShocksKeepsItsTestUntilAnotherStartsWhicheverProjectIsOpened) {
  const QString example = shaker::TemplatePath("example_SHK_1.shk");
  window_->OpenProject(example);
  News();
  Press("start");
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  const shaker::HeardShock shock{.row = {.acceleration = 9}, .sensors = {{}, {}, {}}, .is_counted = true};
  window_->BeginSeries().report({.status = {.stage = shaker::Stage::kMain, .shocks_done = 1}, .shock = shock});
  auto& table = test::Control<QTableView>(*window_, "shocks");
  ASSERT_TRUE(test::WaitFor([&] { return table.model()->rowCount() == 1; }));
  const auto saved = [&] {
    const QString path = test::ScratchPath("shocks.dtu");
    EXPECT_TRUE(dynamic_cast<shaker::ShockList&>(*table.window()).SaveAs(path));
    return platform::ReadTextLines(path).value();
  };
  const QStringList before = saved();
  ASSERT_TRUE(before[0].contains("example_SHK_1.shk"));

  const int control = server::AdcChannelId(15, 1515, 0);
  const QString other = test::ScratchPath("other.shk");
  ASSERT_TRUE(WriteProject(other, {{.amplitude = 50}, control, {{control, 3}}}));
  for (const QString& project : {other, example}) {
    window_->OpenProject(project);
    News();
    EXPECT_EQ(saved(), before);
  }
  Press("start");
  EXPECT_TRUE(window_->IsRunning());
  EXPECT_EQ(table.model()->rowCount(), 0);
}

TEST_F(FedShockWindow, TheDocumentsOfAStoppedTestTellHowManyOfItsShocksWereDone) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  News();
  window_->BeginSeries().report({.status = {.stage = shaker::Stage::kMain, .shocks_done = 5}});
  ASSERT_TRUE(test::WaitFor([&] { return Value("shocks_done") == 5; }));
  const QString path = test::ScratchPath("stopped.rtf");
  EXPECT_TRUE(dynamic_cast<shaker::ShockList&>(*test::Control(*window_, "shocks").window()).SaveAs(path));
  EXPECT_TRUE(test::ReadRtf(path).text.contains("ударов 5."));
  for (const char* name : {"report", "response"}) {
    Press(name);
    const QList<QDialog*> windows = window_->findChildren<QDialog*>();
    auto& window = dynamic_cast<shaker::ResultWindow&>(**std::ranges::find_if(windows, &QDialog::isVisible));
    EXPECT_TRUE(window.SaveAs(path));
    EXPECT_TRUE(test::ReadRtf(path).text.contains("ударов 5.")) << name;
    window.close();
  }
}

TEST_F(FedShockWindow, TheIndicatorsKeepATestUntilTheProfileIsChanged) {
  window_->OpenProject(shaker::TemplatePath("example_SHK_1.shk"));
  News();
  Press("start");
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  window_->BeginSeries().report({.status = {.stage = shaker::Stage::kMain, .shocks_done = 3}});
  ASSERT_TRUE(test::WaitFor([&] { return Value("shocks_done") == 3; }));
  for (const char* closing : {"revert_profile", "apply_profile"}) {
    Press("profile");
    Press(closing);
    EXPECT_EQ(Value("shocks_done"), 3) << closing;
  }
  Press("profile");
  Enter("amplitude", 50);
  Press("apply_profile");
  EXPECT_EQ(Value("shocks_done"), 0);
}

class ShockOnAMetricTable : public ShockMainWindow {
 protected:
  void SetUp() override {
    test::RigModule module = test::StandardShaker();
    module.channels[0] = {"Стол", shaker::kMetricAccelerationUnit, test::kShakerVoltsPerG / shaker::kStandardGravity};
    module.channels[2].unit = "g пик";
    Open({module});
  }
  void ControlBy(int row) {
    Press("control");
    Choose("channels", row, 2, "Контрольный");
    Press("apply_channels");
    News();
  }
};

TEST_F(ShockOnAMetricTable, AnAmplitudeOfAProjectWhoseSensorIsAwayIsJudgedOnTheNextOne) {
  const QString path = test::ScratchPath("away.shk");
  constexpr int kAway = server::AdcChannelId(15, 77, 0);
  ControlBy(0);
  ASSERT_TRUE(WriteProject(path, {{.amplitude = 500}, kAway, {{kAway, 3}}}));
  window_->OpenProject(path);
  EXPECT_EQ(Value("required"), 500);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Нет контрольного канала 1 прибора № 77"));
  window_->SaveProjectAs(path);
  const auto saved = std::get<Project>(ReadProject(path));
  EXPECT_EQ(saved.control_id, kAway);
  EXPECT_THAT(saved.channels, testing::Contains(testing::FieldsAre(kAway, 3)));
  ControlBy(1);
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 6.4.25 Амплитуда удара 500.0 g превышает допустимую 100.0 g"));
}

TEST_F(ShockOnAMetricTable, AnotherUnitIsShownWithItsOwnNumbersAfterATestAndInTheOpenEditor) {
  ControlBy(0);
  Press("profile");
  Enter("amplitude", 98.07f);
  Press("apply_profile");
  News();
  Press("start");
  EXPECT_TRUE(window_->IsRunning());
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  ControlBy(1);
  EXPECT_NEAR(Value("required"), 10, 0.01);
  Press("profile");
  ControlBy(0);
  EXPECT_NEAR(Value("amplitude"), 98.07, 0.01);
}

TEST_F(ShockOnAMetricTable, AnAmplitudeKeepsItsStrengthOnASensorInAnotherUnitOfAcceleration) {
  EXPECT_EQ(Table("channels").rowCount(), 2) << "a peak value is no acceleration";
  ControlBy(0);
  Press("profile");
  Enter("amplitude", 490.33f);
  Enter("preliminary_amplitude", 39.23f);
  Press("apply_profile");
  const QString path = test::ScratchPath("metric.shk");
  window_->SaveProjectAs(path);
  ControlBy(1);
  EXPECT_NEAR(Value("required"), 50, 0.01);
  Press("profile");
  EXPECT_NEAR(Value("preliminary_amplitude"), 4, 0.01);
  Press("revert_profile");
  window_->OpenProject(path);
  EXPECT_NEAR(Value("required"), 490.33, 0.01) << "the project names its sensor";

  rig_->Rewrite(test::StandardShaker());
  const auto has_fifty_g = [&] { return std::abs(Value("required") - 50) < 0.01; };
  EXPECT_TRUE(test::WaitFor(has_fifty_g));
  window_->OpenProject(path);
  EXPECT_TRUE(has_fifty_g()) << "whose unit has changed since it was saved: " << Value("required");
}

}  // namespace
}  // namespace qelora::shock
