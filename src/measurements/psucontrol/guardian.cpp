#include "measurements/psucontrol/guardian.h"

#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <QCoreApplication>
#include <QDateTime>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <cerrno>
#include <csignal>
#include <string_view>
#include <thread>

#include "measurements/psucontrol/psu_link.h"
#include "platform/program.h"
#include "server/pathctl/suite_files.h"

namespace qelora::psucontrol {
namespace {

constexpr char kSwitch[] = "-guard";
/// Not the program's, so that whoever ends a hung program by its name spares the guardian.
constexpr char kProcessName[] = "supply-guard";

/// For a supply that is silent, or whose port another program tries just then.
constexpr std::chrono::minutes kLongestTrial{1};
constexpr std::chrono::milliseconds kPause{300};
/// Leaves the port to other programs between two attempts at a silent supply.
constexpr std::chrono::seconds kTurnOfOthers{2};

/// Waits for the program's end. False when it has switched the outputs off itself.
bool IsNeeded() {
  char note;
  ssize_t size;
  do {
    size = ::read(STDIN_FILENO, &note, sizeof note);
  } while (size < 0 && errno == EINTR);
  return size <= 0;
}

/// With `asks_first` nothing but a supply is told anything.
bool SwitchOff(const QString& device, bool asks_first) {
  auto line = platform::SerialLine::Open({{}, device}, kBaud);
  if (!line) return false;
  PsuLink supply(*line);
  if ((!asks_first || supply.CheckModel()) && supply.SetOutputs(false)) return true;
  line.reset();
  std::this_thread::sleep_for(kTurnOfOthers);
  return false;
}

/// The end of the desktop's session must end the program first, but not wait for a port that is unplugged.
void HeedEndOfSession(bool heeds) {
  for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, heeds ? SIG_DFL : SIG_IGN);
}

/// An unplugged port is waited for. What comes back under its name may be something else.
void SwitchOffInTime(const QString& device) {
  const auto plugged = [&] { return QFileInfo(device).metadataChangeTime(); };
  const QDateTime since = plugged();
  for (QDeadlineTimer trial(kLongestTrial); !trial.hasExpired(); std::this_thread::sleep_for(kPause)) {
    const bool is_unplugged = !QFileInfo::exists(device);
    HeedEndOfSession(is_unplugged);
    if (is_unplugged) {
      trial.setRemainingTime(kLongestTrial);
    } else if (SwitchOff(device, plugged() != since)) {
      return;
    }
  }
}

}  // namespace

Guardian::Guardian(QString port_device) : port_device_(std::move(port_device)) {
  Start();
}

void Guardian::Start() {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
  const platform::FileDescriptor input(ends[0]);
  lifeline_ = platform::FileDescriptor(ends[1]);
  platform::StartDetached(pathctl::InstalledProgram("psucontrol.exe"), {kSwitch, port_device_}, input);
}

void Guardian::StandBy() {
  // It says nothing, so only its end can be read.
  pollfd end{lifeline_.Get(), POLLIN, 0};
  if (!lifeline_ || ::poll(&end, 1, 0) > 0) Start();
}

void Guardian::Dismiss() const {
  ::send(lifeline_.Get(), "", 1, MSG_NOSIGNAL);
}

std::optional<int> Guardian::RunIfAsked(int argc, char** argv) {
  if (argc != 3 || std::string_view(argv[1]) != kSwitch) return std::nullopt;
  HeedEndOfSession(false);
  ::prctl(PR_SET_NAME, kProcessName);
  const QCoreApplication application(argc, argv);
  if (IsNeeded()) SwitchOffInTime(QFile::decodeName(argv[2]));
  return 0;
}

}  // namespace qelora::psucontrol
