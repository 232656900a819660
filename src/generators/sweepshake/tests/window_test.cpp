#include <gmock/gmock.h>

#include <QCheckBox>
#include <QDir>
#include <QMessageBox>
#include <atomic>
#include <csignal>
#include <thread>

#include "frame/entry_guard.h"
#include "generators/common/recorder.h"
#include "generators/sweepshake/main_window.h"
#include "generators/sweepshake/profile_chart.h"
#include "generators/sweepshake/project_file.h"
#include "platform/files.h"
#include "platform/program.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/channel_kind.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/rtf.h"
#include "support/shaker/window_fixture.h"
#include "support/trace.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::sweepshake {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class SweepWindow : public test::ShakerWindowTest<CSweepshakeDlg> {
 protected:
  void OpenExample(int number) { window_->OpenProject(pathctl::ConfigPath(QString("example_SWP_%1.kwp").arg(number))); }
  bool WaitForRow(const QString& text) {
    return test::WaitFor([&] { return !Table("journal").findItems(text, Qt::MatchContains).isEmpty(); });
  }
  /// Has the server play a record of one channel at 500 Hz.
  void OpenRecord(test::Client& client) {
    test::WriteFile(test::ScratchPath("sig0001.anp"), "played\nFRQ 500\n");
    test::WriteFile(test::ScratchPath("sig0001.ana"), QByteArray(4000, 0));
    server::ServerInfoS& info = client.PointAllInfo();
    ASSERT_TRUE(platform::WritePathField(info.ReaderFolder, test::ScratchPath("")));
    info.ReaderMode = server::PlaybackMode::kEnter;
    client.WaitForChannel("played");
  }
};

TEST_F(SweepWindow, WithoutAModuleItSaysSoAndStaysOpen) {
  OpenBare({});
  Press("start");
  EXPECT_THAT(News(),
              ElementsAre("п. 4.4.19 Анализатор Kalda не подключен!", "п. 4.4.22 Отсутствует канал генератора!"));
  EXPECT_TRUE(window_->windowTitle().contains("Отсутствует прибор"));
  test::RunEventsFor(std::chrono::milliseconds(500));
  EXPECT_TRUE(window_->isVisible());
}

TEST_F(SweepWindow, ItWaitsForAnOutputWhoseModuleIsJustComingBack) {
  rig_.emplace(test::StandardShaker());
  test::Client client;
  rig_->UnplugAll();
  ASSERT_TRUE(test::WaitFor([&] { return client.IdChanDac(0) == dataport::DacCode::kNoModule; }));
  rig_->Rewrite(test::StandardShaker());
  window_.emplace();
  EXPECT_THAT(News(), testing::Contains(HasSubstr("Подключен генератор 0. Прибор ")));
}

TEST_F(SweepWindow, AProgramThatIsStartedUnderAnOpenRecordFindsItsOutputOnceThatIsClosed) {
  ASSERT_TRUE(shaker::CopyTemplate(shaker::kShakerFile));
  rig_.emplace(test::StandardShaker());
  test::Client client;
  OpenRecord(client);
  window_.emplace();
  EXPECT_THAT(News().at(0), HasSubstr("Воспроизводится запись!"));
  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(WaitForRow("Подключен генератор 0. Прибор "));
  OpenExample(1);
  Press("start");
  EXPECT_TRUE(window_->IsRunning());
}

TEST_F(SweepWindow, SettingsThatCannotBeSavedAreJournalled) {
  ASSERT_TRUE(QDir().mkpath(pathctl::ConfigPath("sweepshake.cfg")));
  OpenBare({});
  window_.reset();
  EXPECT_EQ(test::CountInJournal("sweepshake.cfg"), 1);
}

TEST_F(SweepWindow, ItSetsTheRatesAndAStartNamesAllThatIsMissing) {
  OpenBare({{.rate_hz = 50'000, .inputs = {test::Loop()}, .dac_outputs = 1, .dac_rate_hz = 50'000}});
  EXPECT_THAT(News(),
              ElementsAre(HasSubstr("Подключен генератор 0. Прибор "), HasSubstr("генератора установлена 100 кГц"),
                          HasSubstr("каналов установлена 25 кГц")));
  test::Client client;
  EXPECT_EQ(client.Frequency(0), 25'000);
  EXPECT_EQ(client.Frequency(client.WaitForChannel("генератор_косинус")), 25'000);
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 4.4.23 Отсутствуют параметры вибростенда!", HasSubstr("4.4.24"),
                                  HasSubstr("4.4.25"), "п. 4.4.26 Не задан профиль испытаний!"));
}

TEST_F(SweepWindow, AStartIsHeldToTheShakerAsItIsSavedNow) {
  Open();
  OpenExample(1);
  shaker::SHAKERINFO weak = shaker::ReadShakerInUse().value();
  weak.acceleration_g = 0.5;
  ASSERT_TRUE(shaker::WriteCurrentShaker(pathctl::ConfigPath(shaker::kShakerFile), weak));
  News();
  Press("start");
  EXPECT_THAT(News(),
              ElementsAre(HasSubstr("; 0.5 g;"), HasSubstr("4.4.26 Ограничение вибростенда по виброускорению")));
}

TEST_F(SweepWindow, WhatTheWindowsShowIsWhatRuns) {
  Open();
  OpenExample(1);
  Press("control");
  Choose("channels", 1, 2, "Контрольный");
  Table("channels").window()->close();
  Press("control");
  EXPECT_EQ(Table("channels").Text(0, 2), "Контрольный");
  EXPECT_EQ(Table("channels").Text(1, 2), "Измерительный");

  Press("profile");
  ASSERT_TRUE(QTest::qWaitForWindowActive(Table("bands").window()));
  Table("bands").BeginEdit(0, 2);
  qobject_cast<QLineEdit*>(Table("bands").indexWidget(Table("bands").currentIndex()))->setText("0");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre(HasSubstr("4.4.26 Виброускорение")));
  EXPECT_EQ(Table("bands").Text(0, 2), "0");

  Table("bands").BeginEdit(0, 2);
  test::Retype(*Table("bands").indexWidget(Table("bands").currentIndex()), "0.5 g");
  Press("start");
  EXPECT_THAT(News(), testing::IsEmpty()) << "a message told of it instead";
}

TEST_F(SweepWindow, ASensorAtAnotherRateRefusesTheStart) {
  const test::RigModule slow{
      .type = 15, .serial = 7, .rate_hz = 5000, .inputs = {test::Dc(0)}, .channels = {{"Чужой", "g"}}};
  Open({test::StandardShaker(), slow});
  OpenExample(1);
  Press("control");
  const int row = Table("channels").findItems("Чужой", Qt::MatchExactly).at(0)->row();
  Choose("channels", row, 2, "Измерительный");
  Press("apply_channels");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("п. 4.4.21 Ошибка! Невозможно установить частоту канала 25 кГц!"));
}

TEST_F(SweepWindow, AUsedSensorBeyondTheFortiethRowRefusesTheStart) {
  std::vector modules{test::StandardShaker()};
  for (const int serial : {7, 8}) {
    modules.push_back({.serial = serial, .inputs = QStringList(20, test::Dc(0)), .channels = {20, {"", "g"}}});
  }
  Open(modules);
  OpenExample(1);
  Press("control");
  Table("channels").scrollToBottom();
  Choose("channels", 42, 2, "Измерительный");
  Press("apply_channels");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre(HasSubstr("Слишком много каналов")));
}

TEST_F(SweepWindow, TheDialogsMakeAProjectThatTheNextRunFindsAgain) {
  Open();
  Press("control");
  test::Choose(test::Control<QComboBox>(*window_, "strategy"), 1);
  Choose("channels", 0, 2, "Контрольный");
  Choose("channels", 1, 2, "Контрольный");
  Choose("channels", 1, 3, "Селективный");
  News();
  Press("apply_channels");
  EXPECT_THAT(News(), ElementsAre(testing::EndsWith(".Контрольные каналы Стол Оснастка")));

  Press("profile");
  Press("add_band");
  Table("bands").BeginEdit(0, 2);
  test::Type(*Table("bands").indexWidget(Table("bands").currentIndex()), "2,5");
  Press("apply_profile");
  EXPECT_TRUE(Table("bands").isVisible()) << "2.5 g at 5 Hz are 24.8 mm";
  Table("bands").BeginEdit(0, 1);
  test::Type(*Table("bands").indexWidget(Table("bands").currentIndex()), "20");
  Choose("bands", 1, 5, "Лин");
  Press("apply_profile");
  EXPECT_FALSE(Table("bands").isVisible());

  const QString path = test::ScratchPath("мой.kwp");
  window_->SaveProjectAs(path.chopped(4));
  const auto project = std::get<Project>(ReadProject(path));
  EXPECT_EQ(project.bands, (Bands{{20, 2.5}, {100, 1, 100, LevelLaw::kLinear, FrequencyLaw::kLinear}}));
  EXPECT_THAT(project.channels[1], testing::FieldsAre(1515 * 65536 + 15 * 256 + 1, 3, 2));
  EXPECT_EQ(project.strategy, 1);

  window_->OpenProject(path);
  window_.emplace();
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath("sweepshake.cfg")).size(), 1464);
  EXPECT_TRUE(window_->windowTitle().endsWith(" 1515. Проект " + path));
  EXPECT_EQ(window_->ResultRows().back().role, shaker::Role::kCommonControl);
}

TEST_F(SweepWindow, WithoutItsSettingsItCopiesOnlyTheExamplesThatAreMissing) {
  const QString edited = test::WriteFile(pathctl::ConfigPath("example_SWP_1.kwp"), "the user's work");
  OpenBare({});
  EXPECT_EQ(test::ReadFile(edited), "the user's work");
  EXPECT_TRUE(QFile::exists(pathctl::ConfigPath("example_SWP_2.kwp")));
}

TEST_F(SweepWindow, AProjectWhoseNameHasADotIsNotReplacedUnasked) {
  OpenBare({});
  const QString path = test::WriteFile(test::ScratchPath("пила 0.5g.kwp"), "earlier");
  const QList<QAction*> actions = window_->findChildren<QAction*>();
  const auto save_as = std::ranges::find(actions, "Сохранить проект как ...", &QAction::text);
  ASSERT_NE(save_as, actions.end());
  EXPECT_TRUE(test::InModalDialog([&] { (*save_as)->trigger(); },
                                  [&](QWidget& widget) {
                                    test::Control<QLineEdit>(widget, "fileNameEdit").setText(path.chopped(4));
                                    auto& dialog = static_cast<QDialog&>(widget);
                                    EXPECT_TRUE(test::InModalDialog([&] { dialog.accept(); },
                                                                    [&](QWidget& question) {
                                                                      dialog.reject();
                                                                      EXPECT_TRUE(dialog.isVisible());
                                                                      question.close();
                                                                    }));
                                  }));
  EXPECT_EQ(test::ReadFile(path), "earlier");
}

TEST_F(SweepWindow, ARefusedFileChangesNothingAndCancelGoesBackToTheLoadedProfile) {
  Open();
  OpenExample(1);
  Press("profile");
  Press("apply_profile");
  OpenExample(2);
  const QString title = window_->windowTitle();
  News();
  window_->OpenProject(test::WriteFile(test::ScratchPath("old.kwp"), "sweepshake profile version 2\n"));
  window_->OpenProject("/none.kwp");
  EXPECT_THAT(News(), ElementsAre("Устаревшая версия файла", "Ошибка! Невозможно загрузить файл /none.kwp"));
  EXPECT_EQ(window_->windowTitle(), title);

  Press("profile");
  Press("add_band");
  EXPECT_EQ(Table("bands").rowCount(), 7);
  Press("revert_profile");
  EXPECT_EQ(Table("bands").rowCount(), 5);
}

TEST_F(SweepWindow, TheGeneratorIsGivenBackAndTakenAtOnce) {
  Open();
  OpenExample(1);
  test::Client client;
  Press("control");
  Choose("generators", 0, 3, "Выключен");
  EXPECT_EQ(client.IsFreeChanDac(0), 0);
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre(HasSubstr("4.4.22")));
  Choose("generators", 0, 3, "Включен");
  EXPECT_EQ(client.IsFreeChanDac(0), 1);
  Press("start");
  EXPECT_TRUE(window_->IsRunning());
  EXPECT_FALSE(Table("channels").isVisible());
}

TEST_F(SweepWindow, ItTakesOnlyTheOutputThatWasDrivenOrChosenLast) {
  test::RigModule module = test::StandardShaker();
  module.dac_outputs = 2;
  Open({module});
  dataport::CDataportCtrl other;
  const auto reopen_beside = [&](int taken) {
    window_.reset();
    ASSERT_EQ(other.ConnectDac(taken), 0);
    seen_ = 0;
    window_.emplace();
  };
  reopen_beside(0);
  EXPECT_THAT(News(), testing::Contains(HasSubstr("Генератор занят другой программой"))) << "nobody chose the next one";
  EXPECT_EQ(other.IsFreeChanDac(1), 0);

  other.DisconnectDac(0);
  reopen_beside(-1);
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(window_->IsRunning());
  other.DisconnectDac(-1);
  reopen_beside(0);
  EXPECT_THAT(News(), testing::Contains(HasSubstr("Выбранный генератор (прибор 1515) занят другой программой")));
  EXPECT_EQ(other.IsFreeChanDac(1), 0);
  Press("start");
  EXPECT_THAT(News(), ElementsAre(HasSubstr("4.4.22")));

  Press("control");
  Choose("generators", 1, 3, "Включен");
  other.DisconnectDac(0);
  reopen_beside(-1);
  EXPECT_THAT(News(), testing::Contains(HasSubstr("Подключен генератор 1. Прибор ")));
}

TEST_F(SweepWindow, TheServerSeesBothItsConnectionsAtWorkWhileTheGeneratorIsOff) {
  Open();
  Press("control");
  Choose("generators", 0, 3, "Выключен");
  const auto state = server::SharedState::Open();
  int connections = 0;
  for (const server::ClientSlotS& slot : state->info().ClientSlot) {
    const bool is_own = platform::ReadField(slot.program_path).endsWith(platform::ProgramName().toLower());
    if (!is_own || slot.state != server::SlotState::kConnected) continue;
    ++connections;
    const std::int32_t calls = slot.activity;
    EXPECT_TRUE(test::WaitFor([&] { return slot.activity != calls; })) << "its watchdog would take it for hung";
  }
  EXPECT_EQ(connections, 2);
}

TEST_F(SweepWindow, ItsReferencesGoByTheClockOfTheOutputThatIsChosen) {
  test::RigModule second = test::StandardShaker();
  second.serial = 7;
  second.trace.clear();
  Open({test::StandardShaker(), second});
  test::Client client;
  const auto state = server::SharedState::Open();
  Press("control");
  Choose("generators", 1, 3, "Включен");
  EXPECT_TRUE(test::WaitFor([&] {
    const int echo = client.IdChanDac(1);
    if (echo < 0) return false;
    state->ledger().drifted_ms[echo] = 500;
    return client.ClockLag(client.WaitForChannel("генератор_синус"), 0, client.CurrentTime(0)) == 0.5;
  }));
}

TEST_F(SweepWindow, AnOutputThatAnotherProgramDrivesCannotBeTaken) {
  Open();
  Press("control");
  Choose("generators", 0, 3, "Выключен");
  dataport::CDataportCtrl other;
  ASSERT_EQ(other.ConnectDac(-1), 0);
  frame::CListCtrlEx& outputs = Table("generators");
  const auto click = [&] {
    QTest::mouseClick(outputs.viewport(), Qt::LeftButton, {}, outputs.visualItemRect(outputs.item(0, 3)).center());
  };
  click();
  ASSERT_EQ(other.SetChanDac(0), 0);
  ASSERT_TRUE(test::ChooseMenuEntry(0));
  EXPECT_EQ(other.IsFreeChanDac(0), 1) << "the menu was open when the other program took it";
  click();
  EXPECT_EQ(outputs.Text(0, 3), "Не доступен");
}

TEST_F(SweepWindow, TheOutputOfAModuleThatReplacesTheGeneratorsCanBeTaken) {
  Open();
  test::Client client;
  const auto replace_module = [&](int serial) {
    test::RigModule replacement = test::StandardShaker();
    replacement.serial = serial;
    rig_->Rewrite(replacement);
    return test::WaitFor([&] {
      int id = 0;
      return client.IdChanDac(0, &id) >= 0 && id == server::DacChannelId(15, serial, 0);
    });
  };
  ASSERT_TRUE(replace_module(7));
  Press("control");
  EXPECT_EQ(Table("generators").Text(0, 3), "Выключен") << "it is not the one that the user has chosen";
  std::atomic<bool> was_free = false;
  std::jthread watch([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) was_free = was_free || client.IsFreeChanDac(0) == 0;
  });
  Choose("generators", 0, 3, "Включен");
  watch.request_stop();
  EXPECT_FALSE(was_free) << "a program that waits for an output would drive it too";
  EXPECT_EQ(Table("generators").Text(0, 3), "Включен");
  EXPECT_TRUE(window_->windowTitle().contains(" 7. ")) << window_->windowTitle().toStdString();
  EXPECT_EQ(client.IsFreeChanDac(0), 1);

  Table("generators").window()->close();
  ASSERT_TRUE(replace_module(8));
  Press("control");
  Choose("generators", 0, 3, "Выключен");
  EXPECT_EQ(client.IsFreeChanDac(0), 0) << "another program may want it";
}

TEST_F(SweepWindow, ATestGoesOnAtItsOwnRatesAfterAPauseThatChangedThem) {
  Open();
  OpenExample(1);
  Press("start");
  Press("pause");
  ASSERT_TRUE(WaitForRow("Нажата"));
  test::Client client;
  client.SetFrequency(0, 50'000);
  ASSERT_TRUE(test::WaitFor([&] { return client.Frequency(0) == 50'000; }));
  Press("pause");
  EXPECT_TRUE(test::WaitFor([&] { return client.Frequency(0) == 25'000; }));
}

TEST_F(SweepWindow, ATestThatAnotherProgramKeptFromItsUsualRatesGoesOnAtThoseOfItsStart) {
  const test::RigModule module = test::StandardShaker();
  Open({module});
  OpenExample(1);
  test::Client client;
  client.SetFrequency(0, 50'000);
  ASSERT_TRUE(test::WaitFor([&] { return client.Frequency(0) == 50'000; }));
  test::Process other("module_peer");
  for (const char* command : {"open", "exclusive"}) {
    other.WriteLine(command);
    ASSERT_EQ(other.ReadLine(), "0");
  }
  Press("start");
  ASSERT_TRUE(window_->IsRunning());
  other.Kill();
  Press("pause");
  ASSERT_TRUE(WaitForRow("Нажата"));
  News();
  Press("pause");
  ASSERT_TRUE(WaitForRow("Отжата"));
  const double resumed_s = test::TraceClock();
  const auto drives = [&] { return test::Trace(module).OutputBetween(0, resumed_s, test::TraceClock()).Peak() > 0; };
  EXPECT_TRUE(test::WaitFor(drives));
  EXPECT_EQ(client.Frequency(0), 50'000);
}

TEST_F(SweepWindow, ARunningTestRefusesChangesPausesAndStopsUnderAnOpenBox) {
  Open();
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(WaitForRow("Начальное значение"));
  News();
  Press("start");
  OpenExample(2);
  Press("profile");
  EXPECT_FALSE(Table("bands").isVisible());
  Press("pause");
  Press("pause");
  ASSERT_TRUE(WaitForRow("Отжата"));

  QMessageBox box(QMessageBox::NoIcon, {}, "in the way", QMessageBox::Ok, &*window_);
  box.setModal(true);
  box.show();
  QTest::keyClick(box.windowHandle(), Qt::Key_Space, Qt::ControlModifier);
  EXPECT_FALSE(window_->IsRunning());
  EXPECT_THAT(News(), ElementsAre("Виброиспытания уже идут!", "Виброиспытания уже идут!", "Виброиспытания уже идут!",
                                  "Нажата кнопка \"ПАУЗА\"", "Отжата кнопка \"ПАУЗА\"", "Нажата кнопка \"СТОП\"",
                                  "Виброиспытания закончены"));
  Press("start");
  test::RunEventsFor(std::chrono::milliseconds(100));
  EXPECT_TRUE(window_->IsRunning()) << "the old test's end is not the new one's";
}

TEST_F(SweepWindow, OneClickOnStopServesWhateverElseTakesTheClicks) {
  frame::EntryGuard guard;
  qApp->installEventFilter(&guard);
  Open();
  OpenExample(1);
  const QWidget& stop = test::Control(*window_, "stop");
  window_->move(window_->screen()->geometry().topRight() - stop.mapTo(&*window_, stop.rect().topRight()));
  const auto click_ends_test = [&] {
    QTest::mouseClick(window_->windowHandle(), Qt::LeftButton, {}, stop.mapTo(&*window_, stop.rect().center()));
    return WaitForEnd();
  };
  Press("start");
  QWidget pipette(&*window_);
  pipette.show();
  pipette.grabMouse();
  EXPECT_TRUE(click_ends_test()) << "a pipette";
  pipette.releaseMouse();

  Press("start");
  QTest::mouseDClick(&test::Control(*window_, "transfer_max"), Qt::LeftButton);
  test::Retype(*QApplication::activePopupWidget()->findChild<QLineEdit*>(), "5 g");
  EXPECT_TRUE(click_ends_test()) << "a refused entry in a lamp's box";
}

TEST_F(SweepWindow, AStopWhileTheStartTakesInWhatIsBeingTypedEndsThatStart) {
  Open();
  OpenExample(1);
  ASSERT_TRUE(QTest::qWaitForWindowActive(&*window_));
  QLineEdit typed(&*window_);
  typed.show();
  typed.setFocus();
  QTest::keyClicks(&typed, "1");
  QObject::connect(&typed, &QLineEdit::editingFinished,
                   [&] { QTest::keyClick(window_->windowHandle(), Qt::Key_Space, Qt::ControlModifier); });
  Press("start");
  EXPECT_TRUE(WaitForEnd());
}

TEST_F(SweepWindow, TheMeasuredCurvesStayWhenTheEditorIsClosedUntilTheBandsChange) {
  Open();
  OpenExample(1);
  const auto& chart = *window_->centralWidget()->findChild<glchart::CGlchartCtrl*>();
  Press("start");
  EXPECT_EQ(chart.Number(), kProfileCurveCount + 3);
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  Press("profile");
  Press("revert_profile");
  EXPECT_EQ(chart.Number(), kProfileCurveCount + 3);
  Press("profile");
  Press("add_band");
  Press("apply_profile");
  EXPECT_EQ(chart.Number(), kProfileCurveCount);
}

TEST_F(SweepWindow, AReportNamesTheProjectAndTheShakerOfItsTestUntilAnotherProjectIsOpened) {
  Open();
  OpenExample(1);
  Press("report");
  auto& report = dynamic_cast<shaker::ResultWindow&>(*test::Control(*window_, "amplitudes").window());
  const auto saved = [&] {
    const QString path = test::ScratchPath("report.dtu");
    EXPECT_TRUE(report.SaveAs(path));
    const QStringList lines = platform::ReadTextLines(path).value();
    return (lines[0].section('/', -1) + '|' + lines[2] + '|' + lines[3].section(": ", -1)).toStdString();
  };
  Press("start");
  ASSERT_TRUE(test::WaitFor([&] { return saved().find("испытаний: 00:00:00 ") == std::string::npos; }));
  Press("stop");
  ASSERT_TRUE(WaitForEnd());
  window_->SaveProjectAs(test::ScratchPath("tested.kwp"));
  const std::string tested = saved();
  EXPECT_THAT(tested, testing::AllOf(testing::StartsWith("tested.kwp|"), testing::EndsWith("|Пример. ")));

  Press("profile");
  Press("add_band");
  Press("apply_profile");
  const QString other = test::ScratchPath("other.kwp");
  window_->SaveProjectAs(other);
  shaker::SHAKERINFO weak = shaker::ReadShakerInUse().value();
  weak.name = "Малый";
  weak.acceleration_g = 0.5;
  ASSERT_TRUE(shaker::WriteCurrentShaker(pathctl::ConfigPath(shaker::kShakerFile), weak));
  Press("start");
  ASSERT_FALSE(window_->IsRunning());
  EXPECT_EQ(saved(), tested);

  window_->OpenProject(other);
  EXPECT_EQ(saved(), "other.kwp|Суммарное время испытаний: 00:00:00 Прошедшее время испытаний: 00:00:00|Малый. ");
}

TEST_F(SweepWindow, ASensorAtTheEndOfItsConvertersRangeGetsNoDrive) {
  test::RigModule module = test::StandardShaker();
  module.inputs[0] = test::Dc(11);
  Open({module});
  OpenExample(1);
  Press("start");
  EXPECT_TRUE(WaitForRow("Перегрузка измерительного канала Стол"));
}

struct Change {
  const char* name;
  void (*make)(test::RigModule&);
};

class SweepWindowMeets : public SweepWindow, public testing::WithParamInterface<Change> {};

TEST_P(SweepWindowMeets, AChangeUnderARunningTestWithSilenceAndTheQuestion) {
  test::RigModule module = test::StandardShaker();
  Open({module});
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(WaitForRow("Начальное значение"));
  GetParam().make(module);
  rig_->Rewrite(module);
  ASSERT_TRUE(WaitForRow("Обрыв связи по каналу!"));
  const double asked_s = test::TraceClock();
  EXPECT_EQ(test::Trace(module).OutputBetween(0, asked_s - 2, asked_s).Peak(), 0);
}

INSTANTIATE_TEST_SUITE_P(
    , SweepWindowMeets,
    testing::Values(Change{"Unit", [](test::RigModule& module) { module.channels[0].unit = "м/с^2"; }},
                    Change{"Sensitivity", [](test::RigModule& module) { module.channels[0].sensitivity *= 10; }},
                    Change{"InputRate", [](test::RigModule& module) { module.rate_hz = 50'000; }},
                    Change{"OutputRate", [](test::RigModule& module) { module.dac_rate_hz = 200'000; }}),
    [](const auto& test) { return test.param.name; });

TEST_F(SweepWindow, ATestGoesOnAtItsRatesWhenItsModuleIsBackAtOthers) {
  test::RigModule module = test::StandardShaker();
  Open({module});
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(WaitForRow("Начальное значение"));
  module.rate_hz = 50'000;
  module.dac_rate_hz = 200'000;
  rig_->Rewrite(module);
  QMessageBox* question = nullptr;
  ASSERT_TRUE(test::WaitFor([&] { return (question = window_->findChild<QMessageBox*>("resume_question")); }));
  const test::Client client;
  QAbstractButton* yes = question->button(QMessageBox::Yes);
  ASSERT_TRUE(test::WaitFor([&] { return yes->isEnabled() && client.Frequency(0) == 50'000; }));
  News();
  yes->click();
  EXPECT_THAT(News(),
              ElementsAre("Виброиспытания возобновляются", "Частота дискретизации генератора установлена 100 кГц",
                          "Частота дискретизации измерительных каналов установлена 25 кГц"));
  const double resumed_s = test::TraceClock();
  const auto drives = [&] { return test::Trace(module).OutputBetween(0, resumed_s, test::TraceClock()).Peak() > 0; };
  EXPECT_TRUE(test::WaitFor(drives)) << "it asks again and again";
}

TEST_F(SweepWindow, AProgramThatWasHeldUpWhileTheServerWasReplacedEnds) {
  Open();
  // Meanwhile the program's event loop does not run.
  ::kill(static_cast<pid_t>(test::ProcessesInHome("acqserver").at(0)), SIGKILL);
  while (!test::ProcessesInHome("acqserver").isEmpty()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  const test::Client starter_of_the_next;
  EXPECT_TRUE(test::WaitFor([&] { return window_->IsClosed(); }, std::chrono::seconds(10)));
}

TEST_F(SweepWindow, AnOpenRecordRefusesAStartAndLeavesTheSensorsTheirRoles) {
  Open();
  OpenExample(1);
  Press("control");
  const int sensors = Table("channels").rowCount();
  test::Client client;
  OpenRecord(client);
  test::RunEventsFor(std::chrono::milliseconds(500));
  EXPECT_EQ(Table("channels").rowCount(), sensors);
  Press("apply_channels");
  News();
  Press("start");
  EXPECT_THAT(News(), ElementsAre("Воспроизводится запись! Закройте её и начните снова"));

  client.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  const auto runs = [&] {
    Press("start");
    return window_->IsRunning();
  };
  EXPECT_TRUE(test::WaitFor(runs)) << "the control channel is gone";
}

TEST_F(SweepWindow, YesWhileARecordIsOpenTakesItsRateForNoFaultOfTheModule) {
  Open();
  OpenExample(1);
  Press("start");
  ASSERT_TRUE(WaitForRow("Начальное значение"));
  test::Client client;
  OpenRecord(client);
  QMessageBox* question = nullptr;
  ASSERT_TRUE(test::WaitFor([&] { return (question = window_->findChild<QMessageBox*>("resume_question")); }));
  QAbstractButton* yes = question->button(QMessageBox::Yes);
  ASSERT_TRUE(test::WaitFor([&] { return yes->isEnabled(); }));
  News();
  yes->click();
  EXPECT_THAT(News(), ElementsAre("Виброиспытания возобновляются"));
}

/// A finished test of 150 s.
class Recorded : public shaker::TestSource {
 public:
  Recorded() {
    for (int second = 1; second <= 150; ++second) {
      recording.Add({1.0f * second, QDateTime({2024, 2, 29}, {23, 59, 0}).addSecs(second), 10.0f * second, {0, 0.5}});
    }
  }
  shaker::TestFacts Facts() const override { return {"/a/b.kwp", "M 1", "Стенд", 3725.9, 4000}; }
  std::vector<shaker::CHANNELINFO> ResultRows() const override {
    return {{.name = "Выкл"}, {.name = "Стол", .role = shaker::Role::kControl, .color = 156}};
  }
  bool IsRunning() const override { return false; }

  shaker::Recording recording;
};

TEST(SweepReport, MakesRoomForCurvesThatAreNoLevels) {
  const Recorded source;
  SweepResults results({{{100}, {200}}}, source.ResultRows());
  results.curves.Add({100, 8, {0, 1}});
  results.curves.Add({200, 50, {0, 1}});
  CSweepReport report(source, results, nullptr);
  report.show();
  auto& chart = test::Control<glchart::CGlchartCtrl>(report, "chart");
  const auto top = [&] { return std::pow(10, chart.Mathly() + chart.Mathdy()); };
  EXPECT_NEAR(top(), 3.6, 0.1);
  auto& transfer = *report.findChild<shaker::CLegendItem*>()->findChild<QCheckBox*>();
  transfer.setChecked(true);
  EXPECT_NEAR(top(), 62.5, 1);
  transfer.setChecked(false);
  EXPECT_NEAR(top(), 3.6, 0.1);

  chart.SetTypeYAxis(0);
  const QString path = test::ScratchPath("report.dtu");
  ASSERT_TRUE(report.SaveAs(path));
  EXPECT_TRUE(platform::ReadTextLines(path).value().join('\n').contains("#TypeXAxis 1 #TypeYAxis 0 "))
      << "as the saved window is meant";
  transfer.setChecked(true);
  EXPECT_NEAR(chart.ShownY().to, 62.5, 1) << "on the scale that the user chose";
}

TEST(SweepReport, ShowsAllOfWhatWasMeasuredAndNoRatioWhereNothingWas) {
  const Recorded source;
  SweepResults results({{{100}, {200}}}, source.ResultRows());
  results.curves.Add({100, 8, {0, 20}});
  results.curves.Add({150, 8, {0, 20}});
  CSweepReport report(source, results, nullptr);
  report.show();
  const auto& chart = test::Control<glchart::CGlchartCtrl>(report, "chart");
  for (const auto* item : report.findChildren<shaker::CLegendItem*>()) item->findChild<QCheckBox*>()->setChecked(true);
  EXPECT_NEAR(std::pow(10, chart.Mathly() + chart.Mathdy()), 25, 0.1);
  const Curve relative = results.curves.RelativeLevel(1);
  EXPECT_EQ(relative.front(), 1);
  EXPECT_EQ(relative.back(), kUnknown);
}

TEST(Recorder, ShowsTheLastHundredSecondsOrAllAndSavesTheTickedCurves) {
  const Recorded source;
  shaker::CMultiAutolog recorder(SweepRecorderStyle(), source, source.recording, nullptr);
  recorder.show();
  auto& chart = test::Control<glchart::CGlchartCtrl>(recorder, "chart");
  EXPECT_THAT((std::array{chart.Xfirst(), chart.Xend()}), ElementsAre(50, 150));
  test::Click(test::Control(recorder, "whole_test"));
  EXPECT_THAT((std::array{chart.Size(), chart.getStartPoint(), chart.getEndPoint()}),
              ElementsAre(150, 0, testing::Ge(148)));

  const auto saved = [&] {
    const QString path = test::ScratchPath("levels.DTU");
    EXPECT_TRUE(recorder.SaveAs(path));
    QStringList lines = platform::ReadTextLines(path).value();
    lines.removeAt(3);  // The moment of saving.
    return lines;
  };
  EXPECT_EQ(saved().mid(4, 3), (QStringList{"Время", "с", "1.000000"}));
  for (QCheckBox* box : recorder.findChildren<QCheckBox*>()) box->toggle();
  const QStringList lines = saved();
  EXPECT_EQ(lines.first(9).join('|').toStdString(),
            "Синусоидальная вибрация по диапазону. /a/b.kwp|Прошедшее время испытаний: 01:02:05|"
            "Прибор: QEL M 1. Вибростенд: Стенд. |#Osc 0 #Narrowspec 1 #TypeXAxis 0 #TypeYAxis 1 #TypeLine 1 #ClrFon "
            "16777215|"
            "#ind 0 #ClrGrf 2105376 #LineWidth 2|#ind 1 #ClrGrf 156 #LineWidth 2|Дата==Время\tЧастота\tСтол(ампл.)|"
            "Дата==Время\tГц\tg|2024/02/29  23:59:01\t10.000000\t0.500000");
  EXPECT_EQ(lines.back(), "2024/03/01  00:01:30\t1500.000000\t0.500000");

  ASSERT_TRUE(recorder.SaveAs(test::ScratchPath("levels.rtf")));
  EXPECT_TRUE(
      test::ReadRtf(test::ScratchPath("levels.rtf")).text.contains("/a/b.kwp\nСуммарное время испытаний: 01:06:40\n"));
  EXPECT_FALSE(recorder.SaveAs(test::ScratchPath("levels.txt")));
  EXPECT_NE(recorder.findChild<QMessageBox*>(), nullptr);
}

TEST(Recorder, TheTimeAxisReachesTheNewestSecondAfterAlarmsHaveDroppedSome) {
  Recorded source;
  for (int alarm = 0; alarm < 5; ++alarm) source.recording.DropLast();
  source.recording.Add({.time_s = 151, .levels_g = {0, 0.5}});
  shaker::CMultiAutolog recorder(SweepRecorderStyle(), source, source.recording, nullptr);
  recorder.show();
  auto& chart = test::Control<glchart::CGlchartCtrl>(recorder, "chart");
  EXPECT_THAT((std::array{chart.Xfirst(), chart.Xend()}), ElementsAre(46, 151));
  test::Click(test::Control(recorder, "whole_test"));
  EXPECT_THAT((std::array{chart.Xfirst(), chart.Xend()}), ElementsAre(0, 151));
  EXPECT_GT(chart.Mathlx() + chart.Mathdx(), 150);  // A view ends half a step before the data.
}

}  // namespace
}  // namespace qelora::sweepshake
