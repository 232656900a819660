#include <gtest/gtest.h>
#include <xcb/xcb.h>
#include <xcb/xtest.h>

#include <QScopeGuard>

#include "support/client/client.h"
#include "support/home.h"
#include "support/shaker/scenario/shaker_scenario.h"

namespace qelora {
namespace {

using namespace std::chrono_literals;
using test::TraceClock;

constexpr char kEmergencyKey[] = "ctrl+space";
constexpr double kLongestAnswerS = 0.25;
constexpr int kControl = 37;
constexpr int kSpace = 65;

struct Program {
  const char* name;
  QString about = "О программе ...";
  QString save_as = "Сохранить проект как ...";
};

void PrintTo(const Program& program, std::ostream* out) {
  *out << program.name;
}

/// The X server itself keeps the time between the events, however busy the computer is.
void HoldSpaceThenControl(std::chrono::milliseconds held) {
  xcb_connection_t* x = xcb_connect(nullptr, nullptr);
  const QScopeGuard end([x] { xcb_disconnect(x); });
  const auto send = [x](int event, int key, std::chrono::milliseconds delay) {
    return xcb_test_fake_input_checked(x, event, key, delay.count(), XCB_NONE, 0, 0, 0);
  };
  send(XCB_KEY_PRESS, kSpace, 0ms);
  send(XCB_KEY_PRESS, kControl, 0ms);
  send(XCB_KEY_RELEASE, kSpace, held);
  ASSERT_FALSE(xcb_request_check(x, send(XCB_KEY_RELEASE, kControl, 0ms)));
}

class EmergencyKey : public testing::TestWithParam<Program>, public test::ShakerScenario {
 protected:
  void Open() { program_.emplace(GetParam().name); }
  void Start() {
    program_->Press("Старт");
    ++starts_;
  }
  void AwaitDrive() {
    ASSERT_TRUE(test::WaitFor([&] { return DrivePeak(TraceClock() - 0.1, TraceClock()) > 0; }));
  }
  /// Also that no test has begun without being asked for.
  void ExpectSilenceAfter(const QString& keys) {
    desktop().Press(keys);
    ExpectSilence(static_cast<int>(keys.count("space")));
  }
  void ExpectSilence(int new_stops) {
    const double pressed_s = TraceClock();
    EXPECT_EQ(DrivePeak(pressed_s + kLongestAnswerS, pressed_s + 3), 0);
    stops_ += new_stops;
    EXPECT_TRUE(program_->WaitForText("journal", "Нажата кнопка \"СТОП\"", stops_));
    EXPECT_TRUE(program_->WaitForText("journal", "Виброиспытания закончены", starts_));
    EXPECT_EQ(program_->Text("journal")->count("Виброиспытания начаты"), starts_);
  }

  /// It also keeps the server running.
  test::Client client_;
  std::optional<test::RemoteWindow> program_;
  int starts_ = 0;
  int stops_ = 0;
};

TEST_P(EmergencyKey, EndsTheDriveWhateverIsInItsWayAndLeavesTheNextStartToTheUser) {
  Open();
  {
    SCOPED_TRACE("the window hangs, and a click on the start waits for it");
    Start();
    AwaitDrive();
    const QPoint start_button = program_->PlaceOf("start");
    program_->Hang(4s);  // A busy computer is slow to press the key.
    test::RunEventsFor(100ms);
    desktop().Click(start_button);
    ExpectSilenceAfter(kEmergencyKey);
  }
  {
    SCOPED_TRACE("another program's list is open");
    test::RemoteWindow other("multiscope");
    Start();
    AwaitDrive();
    other.Press("line_type");
    test::RunEventsFor(200ms);
    ExpectSilenceAfter(kEmergencyKey);
  }
  {
    SCOPED_TRACE("the test is pausing, and boxes are open");
    Start();
    AwaitDrive();
    program_->Press(GetParam().about);
    program_->Press(GetParam().save_as);
    program_->Press("pause");
    ExpectSilenceAfter(kEmergencyKey);
  }
  {
    SCOPED_TRACE("the test is starting");
    Start();
    ExpectSilenceAfter(QStringList(5, kEmergencyKey).join(' '));
  }
  {
    SCOPED_TRACE("the start has been clicked, and has yet to begin");
    program_->RunAtClick("start", QString("xdotool key %1 sleep 0.3").arg(kEmergencyKey));
    ++starts_;
    desktop().Click(program_->PlaceOf("start"));
    ExpectSilence(1);
  }
  {
    SCOPED_TRACE("the mouse button is down on the start");
    Start();
    AwaitDrive();
    desktop().Press(program_->PlaceOf("start"));
    ExpectSilenceAfter(kEmergencyKey);
    desktop().LetGo();
  }
  {
    SCOPED_TRACE("no test runs");
    ExpectSilenceAfter(kEmergencyKey);
    Start();
    AwaitDrive();
  }
  program_->Press("fileTypeCombo");
  test::RunEventsFor(200ms);
  desktop().Click(program_->PlaceOf("stop"));
  EXPECT_TRUE(program_->WaitForText("journal", "Нажата кнопка \"СТОП\"", stops_ + 1))
      << "the boxes or the open list are in its way";
}

TEST_P(EmergencyKey, AlsoServesWhenTheSpaceBarComesFirst) {
  Open();
  for (const auto held : {20ms, 200ms}) {
    SCOPED_TRACE(held.count());
    Start();
    AwaitDrive();
    program_->Hang(4s);  // A busy computer is slow to press the key.
    test::RunEventsFor(100ms);
    HoldSpaceThenControl(held);
    ExpectSilence(1);
  }
}

TEST_P(EmergencyKey, AlsoServesWhereAnotherProgramHasTakenIt) {
  xcb_connection_t* x = xcb_connect(nullptr, nullptr);
  const QScopeGuard end([x] { xcb_disconnect(x); });
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
  ASSERT_FALSE(xcb_request_check(
      x, xcb_grab_key_checked(x, 0, root, XCB_MOD_MASK_CONTROL, kSpace, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC)));
  Open();
  EXPECT_TRUE(program_->WaitForText("journal", "Ctrl+Пробел использует и другая программа"));
  Start();
  AwaitDrive();
  ExpectSilenceAfter(kEmergencyKey);
}

TEST_P(EmergencyKey, AlsoServesWhereStickyKeysHoldCtrl) {
  Open();
  Start();
  AwaitDrive();
  test::RunPython(R"(
import ctypes
x11 = ctypes.CDLL('libX11.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
display = ctypes.c_void_p(x11.XOpenDisplay(None))
core_keyboard, control = 0x100, 4
x11.XkbLatchModifiers(display, core_keyboard, control, control)
x11.XSync(display, False)
)");
  ExpectSilenceAfter("space");
}

TEST_P(EmergencyKey, AlsoServesWhileAnotherProgramHoldsUpTheXServerAndItsKeyboardWhichHasChanged) {
  Open();
  Start();
  AwaitDrive();
  const double pressed_s = test::PythonNumbers(R"(
import ctypes, time
x11, xtest = ctypes.CDLL('libX11.so.6'), ctypes.CDLL('libXtst.so.6')
x11.XOpenDisplay.restype = ctypes.c_void_p
x11.XDefaultRootWindow.restype = ctypes.c_ulong
display = ctypes.c_void_p(x11.XOpenDisplay(None))
control, space, unused = 37, 65, 250
frozen = 0
x11.XGrabKeyboard(display, ctypes.c_ulong(x11.XDefaultRootWindow(display)), False, frozen, frozen, ctypes.c_ulong(0))
x11.XGrabServer(display)
x11.XChangeKeyboardMapping(display, unused, 1, (ctypes.c_ulong * 1)(0), 1)
for key, is_down in (control, 1), (space, 1), (space, 0), (control, 0): xtest.XTestFakeKeyEvent(display, key, is_down, 0)
x11.XSync(display, False)
print(time.monotonic())
time.sleep(2)
)")
                               .at(0);
  EXPECT_EQ(DrivePeak(pressed_s + kLongestAnswerS, pressed_s + 2), 0);
}

TEST_P(EmergencyKey, AlsoServesWhenTheXServerHasDroppedItsListener) {
  Open();
  Start();
  AwaitDrive();
  test::RunPython(R"(
import ctypes, os, socket, sys
pid = int(sys.argv[1])
syscall = ctypes.CDLL(None).syscall
PIDFD_GETFD = 438
process = os.pidfd_open(pid)
to_x = []
for fd in sorted(map(int, os.listdir(f'/proc/{pid}/fd'))):
    if not os.readlink(f'/proc/{pid}/fd/{fd}').startswith('socket:'): continue
    connection = socket.socket(fileno=syscall(PIDFD_GETFD, process, fd, 0))
    try:
        if b'X11-unix' in os.fsencode(connection.getpeername()): to_x.append(connection)
    except OSError: pass
for connection in to_x[1:]: connection.shutdown(socket.SHUT_RDWR)  # The first is the windows' own.
)",
                  {QString::number(test::ProcessesInHome(GetParam().name).at(0))});
  test::RunEventsFor(1s);
  ExpectSilenceAfter(kEmergencyKey);
}

INSTANTIATE_TEST_SUITE_P(, EmergencyKey,
                         testing::Values(Program{"sweepshake"}, Program{"randshake"},
                                         Program{"Shock", "О программе", "Сохранить проект как..."},
                                         Program{"shockburst", "О программе", "Сохранить проект как..."}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace qelora
