#include <gmock/gmock.h>

#include <QAccessible>
#include <QRegularExpression>
#include <QTest>
#include <csignal>

#include "measurements/psucontrol/main_dialog.h"
#include "measurements/psucontrol/tests/simulated_supply.h"
#include "platform/registry.h"
#include "platform/serial/ports.h"
#include "support/desktop.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/remote/remote_window.h"
#include "support/suspend.h"

namespace qelora::psucontrol {
namespace {

using namespace test;
using activex::CLampctlCtrl;

QELORA_INSTRUMENT_SCENARIO(
    psucontrol, .settings_file = nullptr, .block_size = 328, .copy_data_code = 3, .family = frame::Family::kOlder,
    .probe = {308, 7}, .panel_switch = nullptr, .uses_server = false,
    .set_up = []() -> std::shared_ptr<void> { return std::make_shared<SimulatedSupply>("COM1"); });

constexpr char kTitle[] = "Источник питания LPS-2";
constexpr char kDefaults[] = "OUT0|BEEP1|VSET1 10.000|VSET2 10.000|ISET1 1.000|ISET2 1.000";
constexpr PsuState kStored{.outputs = 1, .limits = {3, -4, 1, 2}};

bool WaitForChanges(const SimulatedSupply& supply, const QString& changes) {
  return WaitFor([&] { return supply.Changes().join('|') == changes; });
}

TEST(Psucontrol, FindsTheSupplyBehindASilentPortAndLimitsItsCurrent) {
  const SerialPeer silent("COM1");
  SimulatedSupply supply("COM2");
  {
    RunningDialog<MainDialog> dialog;
    Click(Control(dialog, "outputs"));  // too early
    ASSERT_TRUE(WaitForText(dialog, kTitle));
    EXPECT_TRUE(WaitForChanges(supply, kDefaults));

    Click(Control(dialog, "limits"));
    EXPECT_EQ(TextOf(Control(dialog, "limits")), "Установить");
    EXPECT_FALSE(Control(dialog, "outputs").isEnabled());
    ASSERT_TRUE(Control(dialog, "current1").isEnabled());
    Control<CLampctlCtrl>(dialog, "current1").SetValue(0.5);
    const qsizetype polled = supply.Received().size();
    ASSERT_TRUE(WaitFor([&] { return supply.Received().size() > polled + 18; }));
    for (const char* button : {"limits", "outputs", "beep", "digital_5v"}) Click(Control(dialog, button));

    EXPECT_TRUE(WaitForReading(Control(dialog, "voltage1"), 5, 0));
    EXPECT_TRUE(WaitForReading(Control(dialog, "current1"), 0.5, 0));
    EXPECT_TRUE(WaitForReading(Control(dialog, "voltage2"), -10, 0));
    EXPECT_TRUE(WaitForText(Control(dialog, "regulation1"), "cc"));
    EXPECT_EQ(TextOf(Control(dialog, "regulation2")), "cv");
    EXPECT_EQ(TextOf(Control(dialog, "outputs")), "Выходы откл");
    EXPECT_TRUE(WaitForText(Control(dialog, "beep"), "Звук вкл"));
    Click(Control(dialog, "tracking"));
    Click(Control(dialog, "exit"));
    EXPECT_TRUE(dialog.IsClosing());
  }
  EXPECT_THAT(supply.Changes().mid(6), testing::IsSupersetOf({"ISET1 0.500", "OUT1", "BEEP0", "VDD5", "TRACK1"}));
  EXPECT_EQ(supply.Setting("OUT"), 0);
  EXPECT_EQ(ReadFile(StateFilePath()), frame::ToBytes(PsuState{.limits_current = {1, 0},
                                                               .tracking = 1,
                                                               .digital_supply = DigitalSupply::k5V,
                                                               .outputs = 1,
                                                               .limits = {10, -10, 0.5, 1}}));
}

TEST(Psucontrol, RestoresAWholeStateFileAndNoOther) {
  const std::pair<QByteArray, const char*> cases[] = {
      {frame::ToBytes(kStored) + "8 more..", "TRACK0|VDD0|BEEP0|VSET1 3.000|VSET2 4.000|ISET1 1.000|ISET2 2.000|OUT1"},
      {frame::ToBytes(kStored).left(40), kDefaults},
      {QByteArray(52, '\xFF'), "OUT0|TRACK0|VDD0|BEEP0|VSET1 0.000|VSET2 0.000|ISET1 0.000|ISET2 0.000"},
  };
  for (const auto& [file, changes] : cases) {
    WriteFile(StateFilePath(), file);
    SimulatedSupply supply("COM1");
    RunningDialog<MainDialog> dialog;
    ASSERT_TRUE(WaitForText(dialog, kTitle));
    EXPECT_TRUE(WaitForChanges(supply, changes)) << changes;
  }
}

/// Runs the program until it has told the user so and closed.
void ExpectNoSupply() {
  RunningDialog<MainDialog> dialog;
  const auto search = [&] { EXPECT_TRUE(WaitFor([&] { return dialog.IsClosing(); })); };
  EXPECT_TRUE(InModalDialog(
      search, [](QWidget& box) { EXPECT_EQ(TextOf(box), "Источник питания не найден или не отвечает"); }));
}

TEST(Psucontrol, LeavesTheStateFileAloneUnlessTheSupplyTookIt) {
  SimulatedSupply supply("COM1");
  supply.Answer("STATUS", "ERROR\r\n");
  ExpectNoSupply();
  EXPECT_FALSE(QFile::exists(StateFilePath()));

  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  supply.Answer("MODEL", "Something else\r\nOK\r\n");
  ExpectNoSupply();
  EXPECT_EQ(supply.Changes(), QStringList());

  PsuState stored = kStored;
  stored.tracking = 2;
  stored.digital_supply = DigitalSupply::k5V;
  stored.beep = 1;
  WriteFile(StateFilePath(), frame::ToBytes(stored));
  supply.BehaveAgain();
  for (const char* command : {"TRACK", "VDD", "BEEP", "VSET2"}) supply.Answer(command, "ERROR\r\n");
  EXPECT_TRUE(WaitForText(RunningDialog<MainDialog>(), kTitle));
  EXPECT_EQ(ReadFile(StateFilePath()), frame::ToBytes(stored));
}

TEST(Psucontrol, ASilentSupplyKeepsItsReadingsAndNeverFreezesTheWindow) {
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  SimulatedSupply supply("COM1");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
  supply.Answer("", "");

  // An exchange now takes 3.1 s, so a window that waited for one could not fit all these between two of them.
  ASSERT_TRUE(WaitFor([&] {
    const qsizetype exchanges = supply.Received().size();
    for (const char* button : {"outputs", "beep", "tracking", "digital_5v", "limits", "limits"}) {
      Click(Control(dialog, button));
    }
    RunEventsFor(std::chrono::milliseconds(200));
    return supply.Received().size() == exchanges;
  }));
  EXPECT_EQ(NumberIn(Control(dialog, "voltage1")), 3);
  EXPECT_EQ(TextOf(Control(dialog, "outputs")), "Выходы откл");
  Click(Control(dialog, "exit"));
  EXPECT_TRUE(dialog.IsClosing());
  dialog.Shutdown();
  EXPECT_EQ(CountInJournal("выходы могли остаться включёнными"), 1);
  EXPECT_TRUE(dialog.ClosingFailures().contains("выходы могли остаться включёнными")) << "the user is still there";
  PsuState saved = kStored;
  saved.outputs = 0;
  EXPECT_EQ(ReadFile(StateFilePath()), frame::ToBytes(saved))
      << "the next start must not switch on what this one could not";
}

TEST(Psucontrol, SwitchesOffBeforeASlowSupplyHasToldAllReadings) {
  for (const char* button : {"outputs", "exit"}) {
    WriteFile(StateFilePath(), frame::ToBytes(kStored));
    SimulatedSupply supply("COM1");
    RunningDialog<MainDialog> dialog;
    ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
    supply.DelayReadings(std::chrono::milliseconds(700));
    const auto received_last = [&](const QString& command) { return supply.Received().last() == command; };
    for (const char* query : {"VOUT2 ", "IOUT1 "}) ASSERT_TRUE(WaitFor([&] { return received_last(query); }));
    Click(Control(dialog, button));
    if (dialog.IsClosing()) dialog.Shutdown();
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 0; }));
    const QStringList received = supply.Received();
    EXPECT_GT(received.lastIndexOf("IOUT1 "), received.lastIndexOf("VOUT1 ")) << button;
  }
}

TEST(Psucontrol, SwitchesOffAtAClickAlsoWhileItIsStillSwitchingOn) {
  SimulatedSupply supply("COM1");
  supply.Answer("OUT1", "ERROR\r\n");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForText(dialog, kTitle) && WaitForChanges(supply, kDefaults));
  QWidget& outputs = Control(dialog, "outputs");
  for (const auto& [next_caption, command] : {std::pair{"Выходы откл", "OUT1"}, {"Выходы вкл", "OUT0"}}) {
    Click(outputs);
    EXPECT_TRUE(WaitFor([&, command = command] { return supply.Changes().last() == command; })) << command;
    EXPECT_TRUE(WaitForText(outputs, next_caption));
  }
}

TEST(Psucontrol, SwitchesOffButNotOnWhileTheLimitsAreEdited) {
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  SimulatedSupply supply("COM1");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
  QWidget& outputs = Control(dialog, "outputs");
  Click(Control(dialog, "limits"));
  outputs.setFocus();
  const auto press = [&] { QTest::keyClick(outputs.window()->windowHandle(), Qt::Key_Space); };
  press();
  EXPECT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 0; }));
  EXPECT_TRUE(WaitForText(outputs, "Выходы вкл"));
  EXPECT_FALSE(outputs.isEnabled());
  press();
  EXPECT_EQ(TextOf(Control(dialog, "limits")), "Установить") << "the press was not for that button";
}

TEST(Psucontrol, SwitchesAtEachPressByAnAssistiveProgram) {
  SimulatedSupply supply("COM1");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForText(dialog, kTitle) && WaitForChanges(supply, kDefaults));
  QWidget& outputs = Control(dialog, "outputs");
  Click(outputs);
  for (const char* next_caption : {"Выходы вкл", "Выходы откл", "Выходы вкл", "Выходы откл"}) {
    auto& actions = *QAccessible::queryAccessibleInterface(&outputs)->actionInterface();
    actions.doAction(QAccessibleActionInterface::pressAction());
    EXPECT_TRUE(WaitForText(outputs, next_caption));
  }
}

TEST(Psucontrol, StaysOffAfterADoubleClickThoughTheCaptionChangesInBetween) {
  constexpr int kIntervalMs = 1000;
  QApplication::setDoubleClickInterval(kIntervalMs);
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  SimulatedSupply supply("COM1");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
  Click(Control(dialog, "outputs"));
  EXPECT_TRUE(WaitForText(Control(dialog, "outputs"), "Выходы вкл"));
  RunEventsFor(std::chrono::milliseconds(kIntervalMs));  // The program hears of the second click late.
  Click(Control(dialog, "outputs"));
  const qsizetype heard = supply.Received().size();
  ASSERT_TRUE(WaitFor([&] { return supply.Received().size() > heard + 12; }));
  EXPECT_EQ(supply.Setting("OUT"), 0);
}

TEST(Psucontrol, RepeatsTheLimitsWhenTheSupplyExceedsOne) {
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  SimulatedSupply supply("COM1");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
  supply.Answer("VOUT1", "32.000\r\nOK\r\n");
  EXPECT_TRUE(WaitFor([&] { return supply.Changes().last() == "ISET2 2.000"; }));
}

TEST(Psucontrol, SwitchesOffAtItsEndAlsoWhenAnAnswerIsLostJustThen) {
  const struct {
    PsuState stored;
    QString unanswered;
  } cases[] = {{kStored, "VOUT1"}, {{}, "OUT1"}};
  for (const auto& [stored, unanswered] : cases) {
    WriteFile(StateFilePath(), frame::ToBytes(stored));
    SimulatedSupply supply("COM1");
    {
      RunningDialog<MainDialog> dialog;
      ASSERT_TRUE(WaitForText(dialog, kTitle));
      supply.Answer(unanswered, "");
      if (!stored.outputs) Click(Control(dialog, "outputs"));
      ASSERT_TRUE(WaitFor([&, unanswered = unanswered] { return supply.Received().last().startsWith(unanswered); }));
      supply.Answer("STATUS", "");
      QTest::keyClick(&dialog, Qt::Key_Escape);
    }
    EXPECT_EQ(supply.Changes().last(), "OUT0") << unanswered.toStdString();
  }
}

TEST(Psucontrol, SwitchesNothingOnAtTheNextStartWhenTheSupplyWasSwitchedOffBeforeTheProgram) {
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  SimulatedSupply supply("COM1");
  {
    RunningDialog<MainDialog> dialog;
    ASSERT_TRUE(WaitForReading(Control(dialog, "voltage1"), 3, 0));
    supply.Answer("", "");
  }
  EXPECT_EQ(LoadStateFile().value().outputs, 0);
}

TEST(Psucontrol, ItsOutputsGoOffHoweverTheProgramEnds) {
  constexpr int kDisplayIsLost = 0;
  SimulatedSupply supply("COM1");
  for (const int end : {SIGTERM, SIGKILL, SIGSEGV, kDisplayIsLost}) {
    WriteFile(StateFilePath(), frame::ToBytes(kStored));
    std::optional<Desktop> desktop(std::in_place);
    Process program("psucontrol");
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 1; })) << end;
    if (end == SIGKILL) {  // Of the two processes, the one that would act is killed first.
      const qint64 guardian = ProcessesInHome("psucontrol").at(1);
      ::kill(static_cast<pid_t>(guardian), SIGKILL);
      ASSERT_TRUE(WaitFor([=] {
        const QList<qint64> processes = ProcessesInHome("psucontrol");
        return processes.size() == 2 && processes.at(1) != guardian;
      }));
    }
    if (end == kDisplayIsLost) {
      desktop.reset();
    } else {
      program.Signal(end);
    }
    EXPECT_TRUE(WaitFor([&] { return supply.Changes().last() == "OUT0"; })) << end;
    EXPECT_TRUE(WaitFor([&] { return !program.IsRunning(); }));
  }
}

TEST(Psucontrol, AfterAKillTheNextStartKeepsWhatWasSetLastAndSwitchesNothingOn) {
  WriteFile(StateFilePath(),
            frame::ToBytes(PsuState{.digital_supply = DigitalSupply::k5V, .outputs = 1, .limits = {24, 0, 1, 0}}));
  SimulatedSupply supply("COM1");
  const Desktop desktop;
  {
    RemoteWindow window("psucontrol");
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 1; }));
    window.Press("digital_3v3");
    window.Press("limits");
    window.Enter("voltage1", "4");
    window.Press("limits");
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("VSET1") == 4 && supply.Setting("VDD") == 3; }));
    RunEventsFor(std::chrono::seconds(1));
    window.process().Kill();
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 0; }));
  }
  const qsizetype before = supply.Changes().size();
  const Process next("psucontrol");
  ASSERT_TRUE(WaitFor([&] { return supply.Changes().mid(before).contains("ISET2 0.000"); }));
  RunEventsFor(std::chrono::seconds(1));
  EXPECT_EQ(supply.Changes().mid(before).filter(QRegularExpression("^(OUT1|VDD|VSET1)")).join('|'), "VDD3|VSET1 4.000");
}

/// The supply's adapter, which can be unplugged while programs use it.
class Adapter {
 public:
  /// The supply must have registered as COM1 just before.
  bool PlugIn() const { return QFile::link(ports_.Read("COM1").value(), port_) && ports_.Write("COM1", port_); }
  bool Unplug() const { return QFile::remove(port_); }

 private:
  const platform::RegistryKey ports_{platform::Hive::kLocalMachine, platform::kSerialPortsKey};
  const QString port_ = ScratchPath("ttyUSB0");
};

TEST(Psucontrol, ItsOutputsGoOffOnceItsPortIsBackThatWasUnpluggedWhenItWasKilled) {
  const Adapter adapter;
  const Desktop desktop;
  for (const bool has_same_name : {true, false}) {
    WriteFile(StateFilePath(), frame::ToBytes(kStored));
    const SimulatedSupply supply("COM1");
    ASSERT_TRUE(adapter.PlugIn());
    Process program("psucontrol");
    ASSERT_TRUE(WaitFor([&] { return supply.Setting("OUT") == 1; }));
    ASSERT_TRUE(adapter.Unplug());
    program.Kill();
    RunEventsFor(std::chrono::seconds(1));
    const SimulatedSupply same_supply(has_same_name ? "COM1" : "COM2");
    ASSERT_TRUE(!has_same_name || adapter.PlugIn());
    EXPECT_TRUE(WaitFor([&] { return same_supply.Received().contains("OUT0"); })) << has_same_name;
    EXPECT_EQ(same_supply.Received().value(0), "MODEL") << "something else may be there now";
    ASSERT_TRUE(!has_same_name || adapter.Unplug());
  }
}

TEST(Psucontrol, FollowsItsSupplyToAnotherPortAndSwitchesItOffThere) {
  std::optional<SimulatedSupply> supply("COM1");
  HostedProgram program("psucontrol");
  program.SetParam(0, 7);
  ASSERT_TRUE(WaitFor([&] { return supply->Setting("VSET1") == 7; }));
  supply.reset();
  supply.emplace("COM2");
  ASSERT_TRUE(WaitFor([&] { return supply->Received().contains("STATUS"); }));
  program.SetParam(8, 1);
  ASSERT_TRUE(WaitFor([&] { return supply->Setting("OUT") == 1; }));
  EXPECT_EQ(supply->Setting("VSET1"), 7);
  ::kill(static_cast<pid_t>(ProcessesInHome("psucontrol").at(0)), SIGKILL);
  EXPECT_TRUE(WaitFor([&] { return supply->Changes().last() == "OUT0"; }));
}

TEST(Psucontrol, WhoWatchedOverAKilledProgramLeavesTheSupplyToTheNextOne) {
  const Adapter adapter;
  const Desktop desktop;
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  std::optional<SimulatedSupply> supply("COM1");
  ASSERT_TRUE(adapter.PlugIn());
  Process killed("psucontrol");
  ASSERT_TRUE(WaitFor([&] { return supply->Setting("OUT") == 1; }));
  const qint64 guardian = ProcessesInHome("psucontrol").at(1);
  const auto unplug = [&] {
    ASSERT_TRUE(adapter.Unplug());
    supply.reset();
    RunEventsFor(std::chrono::milliseconds(500));
  };
  const auto plug_in = [&] {
    supply.emplace("COM1");
    ASSERT_TRUE(adapter.PlugIn());
  };
  killed.Kill();
  unplug();
  // Each is held up just when it would be the first at the port.
  ASSERT_TRUE(Suspend(guardian));
  WriteFile(StateFilePath(), frame::ToBytes(kStored));
  plug_in();
  Process next("psucontrol");
  ASSERT_TRUE(WaitFor([&] { return supply->Setting("OUT") == 1; }));
  unplug();
  ASSERT_TRUE(Suspend(next.Id()));
  plug_in();
  ::kill(static_cast<pid_t>(guardian), SIGCONT);
  RunEventsFor(std::chrono::seconds(2));
  EXPECT_EQ(supply->Received(), QStringList());
  next.Signal(SIGCONT);
}

TEST(Psucontrol, SwitchesNothingOnAfterItHasStoodStillInTheMidstOfThat) {
  for (const QString switching : {"VDD5", "OUT1"}) {
    WriteFile(StateFilePath(), frame::ToBytes(PsuState{.digital_supply = DigitalSupply::k5V, .outputs = 1}));
    SimulatedSupply supply("COM1");
    supply.Answer(switching, "ERROR\r\n");  // The program then asks for the model before it tries again.
    const Desktop desktop;
    Process program("psucontrol");
    ASSERT_TRUE(WaitFor([&] { return supply.Changes().contains("TRACK0"); }));
    supply.DelayModel(std::chrono::milliseconds(1500));
    ASSERT_TRUE(WaitFor([&] { return supply.Received().join(' ').endsWith(switching + " MODEL"); }));
    program.Signal(SIGSTOP);
    supply.BehaveAgain();
    RunEventsFor(std::chrono::seconds(6));
    program.Signal(SIGCONT);
    EXPECT_TRUE(WaitFor([&] { return supply.Changes().last() == "OUT0"; }));
    EXPECT_EQ(supply.Changes().count(switching), 1) << switching.toStdString();
  }
}

TEST(Psucontrol, LeavesALimitThatTheUserHasNotEditedAsTheHostHasSetIt) {
  SimulatedSupply supply("COM1");
  const RemoteWindow::Reach reach;
  HostedProgram program("psucontrol");
  program.SetParam(0, 7.125);
  ASSERT_TRUE(WaitFor([&] { return supply.Setting("VSET1") == 7.125; }));
  ASSERT_TRUE(program.ShowUnit(true));
  RemoteWindow window(program.ProcessId());
  window.Press("limits");
  window.Enter("current1", "0,5");
  program.SetParam(1, -5);
  EXPECT_TRUE(window.WaitForText("voltage2", "-5"));
  supply.DelayReadings(std::chrono::seconds(1));  // It is told the next limit only after those.
  RunEventsFor(std::chrono::milliseconds(300));
  program.SetParam(1, -4);
  RunEventsFor(std::chrono::milliseconds(300));
  window.Press("limits");
  ASSERT_TRUE(WaitFor([&] { return supply.Setting("ISET1") == 0.5; }));
  EXPECT_EQ(supply.Setting("VSET1"), 7.125) << "the indicator has no more digits than 7.12";
  EXPECT_EQ(supply.Setting("VSET2"), 4);
}

TEST(Psucontrol, ObeysAUnitHostAndKeepsWhatThatHasSet) {
  SimulatedSupply supply("COM1");
  HostedProgram program("psucontrol");
  for (const auto& [code, value] :
       {std::pair{0, 99.0}, {1, -12.5}, {2, 0.5}, {3, 2}, {4, 5}, {5, 0.9}, {6, 2.9}, {6, 3}, {7, 1}, {8, 1}}) {
    program.SetParam(code, value);
  }
  ASSERT_TRUE(program.WaitForValue(5, 0));
  EXPECT_EQ(program.NextResult(),
            (std::vector<float>{5, -12.5, 0.5, 0.125, 1, 0, 1, 2, 1, 0, 0, 0, 0, 32, -12.5, 0.5, 2}));
  program.Stop();
  EXPECT_EQ(supply.Setting("OUT"), 0);
  EXPECT_EQ(
      ReadFile(StateFilePath()),
      frame::ToBytes(PsuState{.tracking = 1, .digital_supply = DigitalSupply::k5V, .limits = {32, -12.5, 0.5, 2}}))
      << "a window that is opened next switches nothing on by itself";
}

}  // namespace
}  // namespace qelora::psucontrol
