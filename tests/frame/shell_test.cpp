#include <QFile>
#include <QLibraryInfo>
#include <atomic>
#include <csignal>
#include <list>
#include <thread>

#include "frame/result_file.h"
#include "samplemeter/main_dialog.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/desktop.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"

namespace qelora::frame {
namespace {

using namespace test;
using namespace std::chrono_literals;
using samplemeter::Settings;
using testing::ElementsAre;

QELORA_INSTRUMENT_SCENARIO(samplemeter_older, .settings_file = "older1.cfg", .block_size = 616, .copy_data_code = 1,
                           .family = Family::kOlder, .probe = {612, 1}, .panel_switch = "-z");

using pathctl::ConfigPath;

/// Notes what the shell asks of it.
class Probe : public Instrument<Settings> {
 public:
  explicit Probe(const ProgramInfo& info = samplemeter::kProgram) : Instrument(info) {}
  using Instrument::reader;
  using Instrument::Reconnect;

  std::vector<SettingsSource> applied;
  int parameters_opened = 0;

 private:
  void Validate(Settings& settings) const override { samplemeter::Validate(settings); }
  void OnApplyParameters(const Settings&, SettingsSource source) override {
    applied.push_back(source);
    Edit([](Settings& s) { s.ChooseChannel(0); });  // as a control would echo
  }
  void OpenParameters() override { ++parameters_opened; }
};

class Shell : public testing::Test {
 protected:
  Rig rig_{RigModule{.inputs = {Sine(100, 1), Dc(1), Dc(2)}, .dac_outputs = 1}};
  Client client_;
  Panel panel_;
};

TEST_F(Shell, F1ShowsTheProgramsPage) {
  const Desktop desktop;
  Process meter("freqgauge");
  desktop.Focus(meter.Id());
  desktop.Press("F1");
  Process search("/usr/bin/xdotool", {"search", "--sync", "--onlyvisible", "--name", "^freqgauge - Справка$"});
  EXPECT_EQ(search.WaitForExit(), 0);
}

TEST_F(Shell, EnterIsTheWindowsOnEveryDesktopAndPressesNoButtonThatHasTheFocus) {
  const Desktop desktop;
  qputenv("XDG_CURRENT_DESKTOP", "GNOME");
  Process analyser("crosslag");
  qunsetenv("XDG_CURRENT_DESKTOP");
  desktop.Focus(analyser.Id());
  desktop.Press("Escape");
  Process parameters("/usr/bin/xdotool",
                     {"search", "--sync", "--onlyvisible", "--name", "^Настройка параметров", "windowfocus", "--sync"});
  ASSERT_EQ(parameters.WaitForExit(), 0);
  desktop.Press("shift+Tab shift+Tab shift+Tab Return");  // On a check box in a group. It ends the dialog.
  desktop.Focus(analyser.Id());
  desktop.Press("Tab Return");
  EXPECT_EQ(analyser.WaitForExit(), 0);
}

TEST_F(Shell, SavesByTheSuitesDialogAlsoWhereTheDesktopHasItsOwn) {
  if (!QFile::exists(QLibraryInfo::path(QLibraryInfo::PluginsPath) + "/platformthemes/libqgtk3.so")) {
    GTEST_SKIP() << "qt6-gtk-platformtheme is not installed";
  }
  const Desktop desktop;
  qputenv("XDG_CURRENT_DESKTOP", "GNOME");
  RemoteWindow analyser("narrowspec");
  qunsetenv("XDG_CURRENT_DESKTOP");
  const QString path = ScratchPath("result.dtu");
  ASSERT_TRUE(analyser.WaitForText("peak_frequency", "Гц"));
  analyser.Press("save");
  analyser.ChooseFile(path);
  EXPECT_TRUE(WaitFor([&] { return QFile::exists(path); }));
}

TEST_F(Shell, StaysLightWhenTheDesktopTurnsDark) {
  EXPECT_GT(QColor(RemoteWindow("samplemeter").TurnDesktopDark()).lightness(), 200);
}

TEST_F(Shell, AProgramWhoseDisplayIsGoneEndsWithoutACrash) {
  std::optional<Desktop> desktop(std::in_place);
  std::list<Process> meters;
  for (int count = 0; count < 4; ++count) meters.emplace_back("samplemeter");
  for (const Process& meter : meters) ASSERT_TRUE(panel_.Attach(meter.Id()));
  desktop.reset();
  for (Process& meter : meters) EXPECT_EQ(meter.WaitForExit(), EXIT_FAILURE);
}

TEST_F(Shell, TwoCopiesKeepTheirFilesApart) {
  std::vector<std::unique_ptr<Process>> copies;
  for (const int channel : {1, 2}) {
    copies.push_back(std::make_unique<Process>("samplemeter"));
    ASSERT_TRUE(panel_.Attach(copies.back()->Id()));
    ASSERT_TRUE(panel_.Edit<Settings>([&](Settings& s) { s.ChooseChannel(channel); }));
  }
  for (const auto& copy : copies) {
    copy->Signal(SIGINT);
    EXPECT_EQ(copy->WaitForExit(), 0);
  }
  EXPECT_EQ(FromBytes<Settings>(ReadFile(ConfigPath("sample01.cfg"))).channel, 1);
  EXPECT_EQ(FromBytes<Settings>(ReadFile(ConfigPath("sample02.cfg"))).channel, 2);
  for (const char* entry : {"№01. Программа начала работать", "№02. Частота дискретизации АЦП - 25000.00 Гц",
                            "Вольтметр СКЗ №02. Программа завершила свою работу"}) {
    EXPECT_EQ(CountInJournal(entry), 1) << entry;
  }
  EXPECT_TRUE(panel_.Received(WM_PANEL_PROGRAM_CLOSED).empty());
}

TEST_F(Shell, ABrokenPipeEndsNoProgramAndAHangUpClosesItInOrder) {
  const auto outer_handler = std::signal(SIGHUP, SIG_IGN);
  Process under_nohup("samplemeter");
  std::signal(SIGHUP, SIG_DFL);
  Process meter("samplemeter");
  std::signal(SIGHUP, outer_handler);
  for (const Process* process : {&under_nohup, &meter}) {
    ASSERT_TRUE(panel_.Attach(process->Id()));
    process->Signal(SIGPIPE);
    process->Signal(SIGHUP);
  }
  EXPECT_EQ(meter.WaitForExit(), 0);
  EXPECT_TRUE(panel_.Attach(under_nohup.Id()));
  EXPECT_EQ(CountInJournal("Программа завершила свою работу"), 1);
}

TEST_F(Shell, TheSwitchCountsOnlyAsAWholeArgument) {
  Process meter("samplemeter", {"/opt/lab-qx/"});
  ASSERT_TRUE(panel_.Attach(meter.Id()));
  meter.Signal(SIGTERM);
  EXPECT_EQ(meter.WaitForExit(), 0);
  EXPECT_TRUE(QFile::exists(ConfigPath("sample01.cfg")));
}

TEST_F(Shell, ASecondStartOfASingleProgramEndsAtOnce) {
  Process first("samplemeter_older");
  ASSERT_TRUE(panel_.Attach(first.Id()));
  EXPECT_EQ(Process("samplemeter_older").WaitForExit(), 0);
  const std::uint32_t activate = platform::RegisterWindowMessage("SAMPLEMETER_OLDER");
  EXPECT_EQ(panel_.Send({activate}), activate);
}

TEST_F(Shell, AHostedWindowIsHiddenUntilItsHostShowsIt) {
  constexpr int kAskVisible = 1;
  HostedProgram meter("samplemeter_older");
  meter.SetParam(kAskVisible);
  ASSERT_THAT(meter.NextResult(kAskVisible), ElementsAre(false));
  ASSERT_TRUE(panel_.Attach(meter.ProcessId()));
  panel_.Send({platform::RegisterWindowMessage("SAMPLEMETER_OLDER")});
  meter.SetParam(kAskVisible);
  ASSERT_THAT(meter.NextResult(kAskVisible), ElementsAre(false)) << "nobody else can show it";

  for (const bool shown : {true, false}) {
    meter.ShowUnit(shown);
    meter.SetParam(kAskVisible);
    EXPECT_THAT(meter.NextResult(kAskVisible), ElementsAre(shown));
  }
}

TEST_F(Shell, WhatComesDuringStartUpIsHeldOrDropped) {
  Probe probe;
  ASSERT_TRUE(panel_.Attach(QCoreApplication::applicationPid()));
  EXPECT_EQ(panel_.SendSettings(ToBytes(Settings{.header = {}, .channel = 2})), 1);
  emit probe.port().Modify(0);
  EXPECT_TRUE(probe.applied.empty());

  probe.FinishInit();
  QCoreApplication::processEvents();
  EXPECT_THAT(probe.applied, ElementsAre(SettingsSource::kPanel));
  EXPECT_EQ(probe.settings().channel, 2);
  EXPECT_EQ(QString::fromUtf16(probe.settings().header.identity), "samplemeter.exe");
  probe.Shutdown();
}

TEST_F(Shell, TheChoiceFollowsItsChannelAndAvoidsTheProgramsOwn) {
  auto above = std::make_unique<Publisher>("above", 1000);
  const Publisher chosen("chosen", 1000);
  ProgramInfo info = samplemeter::kProgram;
  info.server.virtual_channels = 1;
  RunningDialog<Probe> probe(info);
  const int index = client_.WaitForChannel("chosen");

  ASSERT_EQ(probe.port().IdChanVirt(0), index + 1);
  probe.Edit([&](Settings& s) { s.ChooseChannel(index + 1); });
  EXPECT_EQ(probe.settings().channel, index);

  above.reset();
  ASSERT_TRUE(WaitFor([&] { return probe.settings().channel == index - 1; }));
  EXPECT_EQ(probe.channels()[index - 1].name, "chosen");

  EXPECT_EQ(probe.Reconnect({.virtual_channels = 2}), 0);
  for (const int own : {0, 1}) EXPECT_TRUE(probe.channels()[probe.port().IdChanVirt(own)].own);
}

/// An instrument that reads by a reader of its own, which it adds in the middle of its first apply.
class FurtherReader : public Instrument<Settings> {
 public:
  FurtherReader() : Instrument(samplemeter::kProgram) {}

  CThreadDataport further{port()};
  std::atomic<int> blocks = 0;
  std::atomic<double> end_s = 0;
  int blocks_during_applies = 0;

  /// How many blocks come in the time of several.
  int BlocksInAWhile() const {
    const int before = blocks;
    std::this_thread::sleep_for(100ms);
    return blocks - before;
  }

 private:
  void Validate(Settings&) const override {}
  void OnApplyParameters(const Settings&, SettingsSource source) override {
    if (!IsInitialised()) AddReader(further);
    if (source != SettingsSource::kProgram) {
      further.Start({.step_s = 0.01}, [this](Block& block) {
        end_s = block.end_s;
        ++blocks;
      });
    }
    blocks_during_applies += BlocksInAWhile();
  }
};

TEST_F(Shell, AnAddedReaderStandsStillWhileSettingsChangeAndEndsWithTheServer) {
  RunningDialog<FurtherReader> program;
  ASSERT_TRUE(WaitFor([&] { return program.blocks > 0; }));
  program.Edit([](Settings&) {});
  EXPECT_EQ(program.blocks_during_applies, 0);
  program.EditWithoutApply([&](Settings&) { EXPECT_EQ(program.BlocksInAWhile(), 0); });
  EXPECT_TRUE(WaitFor([&] { return program.BlocksInAWhile() > 0; }));

  kill(static_cast<pid_t>(ProcessesInHome("acqserver").value(0, INT_MAX)), SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return program.IsClosing() && !program.further.IsRunning(); }));
}

TEST(AddedReader, FollowsASeek) {
  const Rig rig{RigModule{.inputs = {Dc(1)}}};
  RunningDialog<FurtherReader> program;
  LaggingRecord record(program.port());
  ASSERT_TRUE(WaitFor([&] { return program.channels()[0].name == "Tone1"; }));
  ASSERT_TRUE(record.PlayToEnd());
  ASSERT_TRUE(WaitFor([&] { return program.end_s > 3.5; }));
  record.Seek(1);
  EXPECT_TRUE(WaitFor([&] { return program.end_s < 2; }));
}

TEST(SettingsIdentity, MayDifferFromTheFilesName) {
  const Rig rig{RigModule{.inputs = {Dc(1)}}};
  ProgramInfo info = samplemeter::kProgram;
  info.identity = "Other";
  { const RunningDialog<Probe> probe(info); }
  EXPECT_EQ(QString::fromUtf16(FromBytes<Settings>(ReadFile(ConfigPath("sample01.cfg"))).header.identity), "Other.exe");
}

TEST_F(Shell, AProgramGivesBackOnlyWhatItTook) {
  dataport::CDataportCtrl generator;
  ASSERT_EQ(generator.ConnectDac(0), 0);
  ProgramInfo info = samplemeter::kProgram;
  for (const int virtual_channels : {0, 1}) {
    info.server = {.virtual_channels = virtual_channels, .dac_channel = 0};
    {
      const RunningDialog<Probe> probe(info);
      EXPECT_EQ(client_.IsFreeChanDac(0), virtual_channels == 0 ? 2 : 1);
    }
    EXPECT_EQ(client_.IsFreeChanDac(0), 1);
  }
}

TEST_F(Shell, EnterNeverClosesAndEscapeDoesWhatTheProgramSays) {
  ProgramInfo info = samplemeter::kProgram;
  for (const Escape escape : {Escape::kDoesNothing, Escape::kOpensParameters, Escape::kCloses}) {
    info.escape = escape;
    RunningDialog<Probe> probe(info);
    EXPECT_EQ(probe.width(), 492);
    QTest::keyClick(&probe, Qt::Key_Return);
    EXPECT_FALSE(probe.IsClosing());
    QTest::keyClick(&probe, Qt::Key_Escape);
    EXPECT_EQ(probe.parameters_opened, escape == Escape::kOpensParameters);
    EXPECT_EQ(probe.IsClosing(), escape == Escape::kCloses);
  }
}

TEST_F(Shell, TheUserHearsOfChannelsThatCannotBeReadTogether) {
  RunningDialog<Probe> dialog;
  Publisher fast("Fast", 100'000), slow("Slow", 100'000);
  const std::vector<float> second(100'000);
  for (int i = 0; i < 3; ++i) fast.Append(second);
  QTimer feeding;
  feeding.callOnTimeout([&] {
    fast.Append(second);
    slow.Append(second);
  });
  feeding.start(10);
  const ReadPlan plan{.channels = {client_.WaitForChannel("Fast"), client_.WaitForChannel("Slow")}};
  ASSERT_TRUE(WaitFor([&] { return dialog.channels()[plan.channels.back()].name == "Slow"; }));
  EXPECT_TRUE(InModalDialog([&] { dialog.reader().Start(plan, [](Block&) { ADD_FAILURE(); }); },
                            [](QWidget& box) { EXPECT_TRUE(TextOf(box).contains("нельзя обработать вместе")); }));
}

TEST_F(Shell, ASettingsFileThatCannotBeWrittenIsReported) {
  QDir().mkpath(ConfigPath("sample02.cfg"));  // number 1 is this process's other client
  ProgramInfo info = samplemeter::kProgram;
  info.escape = Escape::kCloses;
  RunningDialog<Probe> probe(info);
  QTest::keyClick(&probe, Qt::Key_Escape);
  probe.Shutdown();
  EXPECT_EQ(probe.ClosingFailures(), "Файл конфигурации в папке DirConfig недоступен");
  EXPECT_EQ(CountInJournal("Файл конфигурации в папке DirConfig недоступен"), 2) << "at the start and at the end";
  EXPECT_TRUE(panel_.WaitForMessage(WM_PANEL_ERROR, 2)) << "the panel is found by its title";
}

TEST_F(Shell, AFailedSaveDoesNotHoldUpACloseThatTheUserDidNotAskFor) {
  QDir().mkpath(ConfigPath("sample01.cfg"));
  Process meter("samplemeter");
  ASSERT_TRUE(panel_.Attach(meter.Id()));
  panel_.Send({platform::WM_CLOSE});
  EXPECT_EQ(meter.WaitForExit(), 0);
}

TEST_F(Shell, AProgramThatCannotConnectSaysSoAndKeepsItsStoredChannel) {
  const QByteArray stored = ToBytes(Settings{.header = {}, .channel = 2});
  WriteFile(ConfigPath("sample00.cfg"), stored);
  std::list<dataport::CDataportCtrl> others;
  while (others.emplace_back().Connect() == 0) continue;  // until the server has no slot left
  ProgramInfo info = samplemeter::kProgram;
  for (const Family family : {Family::kFrame, Family::kOlder}) {
    info.family = family;
    EXPECT_EQ(RunningDialog<Probe>(info).IsClosing(), family == Family::kOlder);
  }
  EXPECT_EQ(CountInJournal("№00. Ошибка при подключении к серверу данных. Код ошибки"), 2);
  EXPECT_TRUE(ReadFile(ConfigPath("sample00.cfg")) == stored);
}

TEST_F(Shell, AnOlderProgramTellsThePanelOfItsWindowAsItsInfoSays) {
  ProgramInfo info = samplemeter::kProgram;
  info.family = Family::kOlder;
  for (const ClosingNotice notice :
       {ClosingNotice::kWindowClosed, ClosingNotice::kNone, ClosingNotice::kInstanceNumber}) {
    info.closing_notice = notice;
    Probe probe(info);
    ASSERT_TRUE(panel_.Attach(QCoreApplication::applicationPid()));
    probe.FinishInit();
    probe.show();
    probe.close();
    probe.Shutdown();
  }
  ASSERT_TRUE(panel_.WaitForMessage(WM_PANEL_WINDOW, 5));
  std::vector<std::int64_t> states;
  for (const platform::Message& message : panel_.Received(WM_PANEL_WINDOW)) states.push_back(message.lparam);
  EXPECT_THAT(states, ElementsAre(1, 0, 1, 1, 2)) << "number 1 is this process's other client";
}

TEST_F(Shell, ARefusedBlockRestartsOnlyAProgramThatAsksForIt) {
  ProgramInfo info = samplemeter::kProgram;
  for (const bool restarts : {false, true}) {
    info.refused_block_restarts = restarts;
    RunningDialog<Probe> probe(info);
    probe.port().blockSignals(true);
    platform::SendMessage(probe.panel().OwnWindow(), platform::CopyData(platform::kNoWindow, 0, "short"));
    EXPECT_EQ(probe.applied.size(), restarts ? 2 : 1);
  }
}

TEST_F(Shell, TheCloseMessageEndsAProgramWhoseDialogIsOpen) {
  RunningDialog<Probe> probe;
  EXPECT_TRUE(InModalDialog([&] { probe.ShowErrorLater("?"); },
                            [&](QWidget&) { platform::SendMessage(probe.panel().OwnWindow(), {platform::WM_CLOSE}); }));
  EXPECT_TRUE(probe.IsClosing());
}

TEST_F(Shell, AliveNoticesComeOnceASecondWhileWatched) {
  const RunningDialog<Probe> probe;
  ASSERT_TRUE(panel_.Attach(QCoreApplication::applicationPid()));
  QElapsedTimer clock;
  clock.start();
  panel_.Send({WM_PANEL_WATCH, 0, 1});
  panel_.Send({WM_PANEL_WATCH, 0, 1});
  ASSERT_TRUE(panel_.WaitForMessage(WM_PANEL_ALIVE, 2));
  EXPECT_GE(clock.elapsed(), 2000);
  EXPECT_EQ(panel_.Received(WM_PANEL_ALIVE)[0].lparam, -1);

  panel_.Send({WM_PANEL_WATCH, 0, 0});
  RunEventsFor(50ms);
  const std::size_t count = panel_.Received(WM_PANEL_ALIVE).size();
  RunEventsFor(1100ms);
  EXPECT_EQ(panel_.Received(WM_PANEL_ALIVE).size(), count);
}

TEST_F(Shell, AnOlderProgramComplainsOfAPanelThatHasNotAttached) {
  ProgramInfo info = samplemeter::kProgram;
  info.family = Family::kOlder;
  RunningDialog<Probe> probe(info);
  QString complaint;
  EXPECT_TRUE(InModalDialog(
      [&] {
        EXPECT_EQ(platform::SendMessage(probe.panel().OwnWindow(), {WM_PANEL_GETSETTINGS, 9}), 9);
      },
      [&](QWidget& box) { complaint = TextOf(box); }));
  EXPECT_EQ(complaint, "Can't send WM_COPYDATA");
}

TEST_F(Shell, AProgramThatDoesNotReadStillNoticesTheLossOfTheServer) {
  const RunningDialog<Probe> probe;
  kill(static_cast<pid_t>(ProcessesInHome("acqserver").value(0, INT_MAX)), SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return probe.IsClosing(); }));
}

TEST(FailedStart, AProgramWithoutARuntimeFolderEndsInOrderAndSaysWhy) {
  const QString path = WriteFile(ScratchPath("no_folder"), "");
  Process program("/usr/bin/env", {"QELORA_RUNTIME=" + path, pathctl::InstalledProgram("samplemeter")});
  EXPECT_EQ(program.WaitForExit(), EXIT_FAILURE);
  EXPECT_EQ(CountInJournal("samplemeter.exe: Папка " + path + " недоступна"), 1);
  EXPECT_EQ(CountInJournal("samplemeter.exe: Ошибка при подключении к серверу данных (нет доступа к рабочей папке)"),
            1);
}

class EitherFamily : public testing::TestWithParam<Family> {};
INSTANTIATE_TEST_SUITE_P(Shell, EitherFamily, testing::Values(Family::kFrame, Family::kOlder));

TEST_P(EitherFamily, AStoppedProgramDoesNotHoldPlaybackUp) {
  const Rig rig{RigModule{.inputs = {Dc(1), Dc(1), Dc(1)}}};
  ProgramInfo info = samplemeter::kProgram;
  info.family = GetParam();
  RunningDialog<Probe> probe(info);
  probe.reader().Prepare({.channels = {2}});  // The record has fewer.

  LaggingRecord record(probe.port());
  ASSERT_TRUE(WaitFor([&] { return probe.channels()[0].name == "Tone1"; }));
  EXPECT_TRUE(record.PlayToEnd());
}

TEST_P(EitherFamily, AProgramThatWasHeldUpWhileTheServerWasReplacedEnds) {
  const Rig rig{RigModule{.inputs = {Dc(1)}}};
  ProgramInfo info = samplemeter::kProgram;
  info.family = GetParam();
  const RunningDialog<Probe> probe(info);

  // Meanwhile the program's event loop does not run.
  kill(static_cast<pid_t>(ProcessesInHome("acqserver").value(0, INT_MAX)), SIGKILL);
  while (!ProcessesInHome("acqserver").isEmpty()) std::this_thread::sleep_for(1ms);
  const Client starter_of_the_next;
  EXPECT_TRUE(WaitFor([&] { return probe.IsClosing(); }, 10s));
}

TEST(ResultDialog, ProposesTheNextFreeNameAndAddsTheExtension) {
  const QString folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult);
  WriteFile(folder + "meter_7.dtu", "");
  std::optional<QString> path;
  const auto ask = [&] { path = AskResultPath(nullptr, {.prefix = "meter_"}); };

  ChooseFile(ask);
  EXPECT_EQ(path, folder + "meter_8.dtu");
  ChooseFile(ask, "опыт");
  EXPECT_EQ(path, folder + "опыт.dtu");
  ChooseFile(ask, "Стенд 2.5");
  EXPECT_EQ(path, folder + "Стенд 2.5.dtu");
  EXPECT_TRUE(InModalDialog(ask, [](QWidget&) {}));
  EXPECT_EQ(path, std::nullopt);

  const auto accept_second_type = [](QWidget& dialog) {
    Choose(Control<QComboBox>(dialog, "fileTypeCombo"), 1);
    static_cast<QDialog&>(dialog).accept();
  };
  EXPECT_TRUE(InModalDialog(ask, accept_second_type));
  EXPECT_EQ(path, folder + "meter_8.dtu") << "among all files";
  const auto ask_for_report = [&] {
    path = AskResultPath(nullptr, {.prefix = "report_", .filter = "Table (*.dtu);;Document (*.rtf)"});
  };
  EXPECT_TRUE(InModalDialog(ask_for_report, accept_second_type));
  EXPECT_EQ(path, folder + "report_1.rtf");
}

}  // namespace
}  // namespace qelora::frame
