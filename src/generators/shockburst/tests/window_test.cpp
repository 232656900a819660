#include <gmock/gmock.h>

#include "generators/shockburst/main_window.h"
#include "generators/shockburst/project_file.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/channel_kind.h"
#include "support/home.h"
#include "support/shaker/shock_window_fixture.h"
#include "support/wait.h"

namespace qelora::shockburst {
namespace {

using testing::ElementsAre;

class BurstMainWindow : public test::ShockWindowTest<CShockburstDlg> {
 protected:
  void AddRow(const QStringList& cells) {
    Press("add_row");
    frame::CListCtrlEx& table = Table("bands");
    for (int column = 1; column <= cells.size(); ++column) {
      table.BeginEdit(table.rowCount() - 1, column);
      test::Type(*table.indexWidget(table.currentIndex()), cells[column - 1]);
    }
    table.EndEdit();
  }
  QStringList Column(int column) {
    QStringList cells;
    for (int row = 0; row < Table("bands").rowCount(); ++row) cells << Table("bands").Text(row, column);
    return cells;
  }
};

TEST_F(BurstMainWindow, TheEditorKeepsItsTablesAndLimitsAndAStartNamesWhatIsWrong) {
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 7.4.26 Не задан профиль удара!"));
  Press("profile");
  test::Choose(test::Control<QComboBox>(*window_, "control_channel"), 0);
  for (const QStringList& row : {QStringList{"20", "200", "30"}, {"200", "100", "30"}, {"900", "2000", "60"}})
    AddRow(row);
  Press("normalise");
  EXPECT_THAT(Column(2), ElementsAre("200", "200", "2000"));
  EXPECT_THAT(Column(3), ElementsAre("25", "25", "50"));
  Table("bands").selectRow(0);
  Press("delete_row");
  EXPECT_THAT(Column(1), ElementsAre("200", "900"));
  for (int row = 0; row < 25; ++row) Press("add_row");
  EXPECT_EQ(Column(0).back(), "20");
  Enter("fall", 155);
  EXPECT_EQ(Value("rise"), 5);

  Press("mode_1");
  AddRow({"100", "50"});
  AddRow({"400", "100"});
  EXPECT_EQ(Value("amplitude"), 43.48f);
  Enter("high_frequency", 19.9f);
  Press("apply_profile");
  EXPECT_TRUE(window_->windowTitle().startsWith("ВиброУдар (синтез ударного спектра). Прибор: QEL "));
  EXPECT_THAT(News(), ElementsAre("ВиброУдар : амплитуда 43.5 g, длит-ть 160.0 мс (5.0 мс - 155.0 мс), кол-во 1"));
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 7.4.40 Полоса пропускания меньше 10 Гц!"));
  Press("profile");
  Enter("high_frequency", 20);
  Press("apply_profile");
  Press("start");
  EXPECT_THAT(News(), testing::Contains("п. 7.4.26 Не задан профиль удара!")) << "the bands begin at 50 Hz";
}

TEST_F(BurstMainWindow, AnAmplitudeThatIsBeyondTheShakerAtAnyFrequencyOfTheBurstRefusesTheStart) {
  window_->OpenProject(pathctl::ConfigPath("Example_QBZ_1.qbz"));
  Press("profile");
  Enter("amplitude", 100);
  Enter("high_frequency", 50);
  Press("apply_profile");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre(testing::MatchesRegex(
                          "п. 7.4.26 Скорость удара 3[01][0-9]+.[0-9]+ мм/с превышает допустимую 1500.000 мм/с")));
  Press("profile");
  Enter("high_frequency", 2000);
  Press("apply_profile");
  Press("start");
  EXPECT_THAT(News(), testing::Contains("Виброиспытания начаты"));
}

TEST_F(BurstMainWindow, BesideABusyOutputItTellsWhereToChooseAnother) {
  window_.reset();
  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(0), 0);
  seen_ = 0;
  window_.emplace();
  EXPECT_THAT(News(), testing::Contains(testing::StartsWith("Закройте shockburst")));
}

TEST_F(BurstMainWindow, ASpectrumThatNeedsMoreThanTheShakerGivesRefusesTheStart) {
  Press("profile");
  test::Choose(test::Control<QComboBox>(*window_, "control_channel"), 0);
  Press("mode_1");
  AddRow({"400", "500"});
  Press("apply_profile");
  EXPECT_NEAR(Value("required"), 217.4, 0.1);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 7.4.26 Амплитуда удара 217.391 g превышает допустимую 100.0 g"));
}

TEST_F(BurstMainWindow, ABurstBeyondTheShakersFrequenciesRefusesTheStart) {
  shaker::SHAKERINFO narrow = shaker::ReadShakerInUse().value();
  narrow.min_frequency_hz = 50;
  narrow.max_frequency_hz = 500;
  ASSERT_TRUE(shaker::WriteCurrentShaker(pathctl::ConfigPath(shaker::kShakerFile), narrow));
  window_->OpenProject(pathctl::ConfigPath("Example_QBZ_1.qbz"));
  const struct {
    float low_hz;
    float high_hz;
    const char* answer;
  } cases[] = {{20, 500, "п. 7.4.26 Ограничение вибросенда по минимальной частоте 50.000000 Гц"},
               {50, 2000, "п. 7.4.26 Ограничение вибростенда по максимальной частоте 500.000000 Гц"},
               {50, 500, "Виброиспытания начаты"}};
  for (const auto& [low_hz, high_hz, answer] : cases) {
    Press("profile");
    Enter("low_frequency", low_hz);
    Enter("high_frequency", high_hz);
    Press("apply_profile");
    News();
    Press("start");
    EXPECT_THAT(News(), testing::Contains(answer));
  }
}

TEST_F(BurstMainWindow, TheExamplesOfAllModesStartAndTheSpectrumHasItsTarget) {
  for (const auto& [number, title] :
       {std::pair(2, "ВиброУдар. "), {4, "ВиброУдар (имитация СПВ). "}, {3, "ВиброУдар (синтез"}}) {
    window_->OpenProject(pathctl::ConfigPath(QString("Example_QBZ_%1.qbz").arg(number)));
    EXPECT_TRUE(window_->windowTitle().startsWith(title));
    Press("start");
    EXPECT_THAT(News(), testing::Contains("Виброиспытания начаты"));
    Press("stop");
    ASSERT_TRUE(test::WaitFor([&] { return !window_->IsRunning(); }));
  }
  Press("response");
  const QList<QDialog*> windows = window_->findChildren<QDialog*>();
  auto& spectrum = dynamic_cast<shaker::ResultWindow&>(**std::ranges::find_if(windows, &QDialog::isVisible));
  const QString path = test::ScratchPath("spectrum.dtu");
  QStringList lines;
  ASSERT_TRUE(
      test::WaitFor([&] { return spectrum.SaveAs(path) && (lines = *platform::ReadTextLines(path)).size() > 100; }));
  EXPECT_EQ(lines.size(), 12 + 2271);
  const auto& chart = test::Control<glchart::CGlchartCtrl>(spectrum, "chart");
  const auto frequency_of = [&](int point) { return lines[12 + point].section('\t', 0, 0).toDouble(); };
  EXPECT_NEAR(frequency_of(chart.getStartPoint()), 100, 2) << "the target's first point";
  EXPECT_NEAR(frequency_of(chart.getEndPoint()), 1200, 20) << "and its last";
  EXPECT_EQ(lines[1], "Ударный спектр - Example_QBZ_3.qbz.");
  EXPECT_EQ(lines[10], "Частота\tСпектр\tПрофиль\tДопуск (+)\tДопуск (-)");
  EXPECT_EQ(lines[12 + 8 * 191].toStdString(), "512.000000\t0.000000\t20.000000\t28.250740\t14.158921");
}

TEST_F(BurstMainWindow, NothingStartsWhileTheOpenEditorShowsWhatIsNotApplied) {
  for (int number = 4; number >= 1; --number) {
    window_->OpenProject(pathctl::ConfigPath(QString("Example_QBZ_%1.qbz").arg(number)));
    Press("profile");
    Press("delete_row");
    Press("start");
    EXPECT_FALSE(window_->IsRunning()) << number;
    delete window_->findChild<QMessageBox*>();
    Press("revert_profile");
    Press("profile");
    Press("start");
    EXPECT_TRUE(window_->IsRunning()) << number << ": an open editor does not hinder";
    Press("stop");
    ASSERT_TRUE(WaitForEnd());
  }
}

TEST_F(BurstMainWindow, AStartNamesAControlSensorThatIsAway) {
  const QString path = test::ScratchPath("away.qbz");
  ASSERT_TRUE(WriteProject(path, {{.control_id = server::AdcChannelId(15, 77, 0)}}));
  window_->OpenProject(path);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 7.4.25 Нет контрольного канала 1 прибора № 77"));
}

class BurstsOnAMetricTable : public BurstMainWindow {
  void SetUp() override {
    test::RigModule module = test::StandardShaker();
    module.channels[0] = {"Стол", shaker::kMetricAccelerationUnit, test::kShakerVoltsPerG / shaker::kStandardGravity};
    Open({module});
  }
};

TEST_F(BurstsOnAMetricTable, AnAmplitudeKeepsItsStrengthOnASensorInAnotherUnit) {
  Press("profile");
  auto& control = test::Control<QComboBox>(*window_, "control_channel");
  test::Choose(control, 1);
  Enter("amplitude", 5);
  test::Choose(control, 0);
  EXPECT_NEAR(Value("amplitude"), 5 * shaker::kStandardGravity, 0.01);
  Press("revert_profile");
  Press("profile");
  test::Choose(control, 0);
  Enter("amplitude", 30);
  Press("apply_profile");
  EXPECT_EQ(Value("required"), 30);
  const QString path = test::ScratchPath("metric.qbz");
  window_->SaveProjectAs(path);
  rig_->Rewrite(test::StandardShaker());
  const auto has_three_g = [&] { return std::abs(Value("required") - 3.06f) < 0.005f; };
  EXPECT_TRUE(test::WaitFor(has_three_g)) << Value("required");
  window_->OpenProject(path);
  EXPECT_TRUE(has_three_g()) << Value("required");
}

TEST_F(BurstsOnAMetricTable, ADensityInGIsPlayedAtItsStrength) {
  window_->OpenProject(pathctl::ConfigPath("Example_QBZ_4.qbz"));
  EXPECT_NEAR(Value("required"), 5.938 * shaker::kStandardGravity, 0.01);

  // The sensor's unit is changed in the device manager.
  rig_->Rewrite(test::StandardShaker());
  EXPECT_TRUE(test::WaitFor([&] { return std::abs(Value("required") - 5.938f) < 0.01f; })) << Value("required");
}

}  // namespace
}  // namespace qelora::shockburst
