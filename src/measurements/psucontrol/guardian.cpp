#include "measurements/psucontrol/guardian.h"

#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <cerrno>
#include <csignal>
#include <string_view>
#include <thread>

#include "measurements/psucontrol/psu_link.h"
#include "platform/mutex_probe.h"
#include "platform/named_mutex.h"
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

/// The mutex that a guardian holds while its program runs. The port is then no business of an earlier one.
QString WatchOver(QString device) {
  return kProcessName + device.replace('/', '-');
}

enum class Outcome { kOff, kNoSupply, kTaken };

/// With `asks_first` nothing but a supply is told anything.
Outcome SwitchOff(const QString& device, bool asks_first) {
  if (platform::IsMutexHeld(WatchOver(device))) return Outcome::kTaken;
  auto line = platform::SerialLine::Open({{}, device}, kBaud);
  if (!line) return Outcome::kTaken;
  PsuLink supply(*line);
  if ((!asks_first || supply.CheckModel()) && supply.SetOutputs(false)) return Outcome::kOff;
  line.reset();
  std::this_thread::sleep_for(kTurnOfOthers);
  return Outcome::kNoSupply;
}

/// The end of the desktop's session must end the program first, but not wait for a port that is unplugged.
void HeedEndOfSession(bool heeds) {
  for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, heeds ? SIG_DFL : SIG_IGN);
}

/// An unplugged port is waited for. What comes back under its name may be something else, and the supply may come back
/// under another name: so every port that is not among the `known` is asked once.
void SwitchOffInTime(const QString& device, std::set<platform::PluggedDevice> known) {
  bool has_found_one = false;
  for (QDeadlineTimer trial(kLongestTrial); !trial.hasExpired(); std::this_thread::sleep_for(kPause)) {
    const bool is_unplugged = !QFileInfo::exists(device);
    HeedEndOfSession(is_unplugged);
    if (is_unplugged && !has_found_one) trial.setRemainingTime(kLongestTrial);
    const bool has_stayed = known.contains(platform::LookAt(device));
    if (!is_unplugged && SwitchOff(device, !has_stayed) == Outcome::kOff) return;
    if (has_stayed) continue;
    for (const platform::PluggedDevice& port : platform::PluggedDevices()) {
      if (port.first == device || known.contains(port)) continue;
      const Outcome outcome = SwitchOff(port.first, true);
      if (outcome != Outcome::kTaken) known.insert(port);
      has_found_one |= outcome == Outcome::kOff;  // It may be another one's, so the own port still counts.
    }
  }
}

}  // namespace

void Guardian::StandBy(const QString& port_device) {
  // It says nothing, so only its end can be read.
  pollfd end{lifeline_.Get(), POLLIN, 0};
  if (port_device == port_device_ && lifeline_ && ::poll(&end, 1, 0) == 0) return;
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
  const platform::FileDescriptor input(ends[0]);
  platform::StartDetached(pathctl::InstalledProgram("psucontrol.exe"), {kSwitch, port_device}, input);
  if (lifeline_) Dismiss();
  port_device_ = port_device;
  lifeline_ = platform::FileDescriptor(ends[1]);
}

void Guardian::Dismiss() const {
  ::send(lifeline_.Get(), "", 1, MSG_NOSIGNAL);
}

std::optional<int> Guardian::RunIfAsked(int argc, char** argv) {
  if (argc != 3 || std::string_view(argv[1]) != kSwitch) return std::nullopt;
  HeedEndOfSession(false);
  ::prctl(PR_SET_NAME, kProcessName);
  const QCoreApplication application(argc, argv);
  const QString device = QFile::decodeName(argv[2]);
  const std::set<platform::PluggedDevice> known = platform::PluggedDevices();
  std::optional<platform::NamedMutex> watch = platform::NamedMutex::TryLock(WatchOver(device));
  const bool is_needed = IsNeeded();
  watch.reset();
  if (is_needed) SwitchOffInTime(device, known);
  return 0;
}

}  // namespace qelora::psucontrol
