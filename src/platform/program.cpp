#include "platform/program.h"

#include <fcntl.h>
#include <sched.h>
#include <spawn.h>
#include <sys/wait.h>

#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <csignal>
#include <vector>

namespace qelora::platform {
namespace {

constexpr QLatin1StringView kSuffix(".exe");

/// A new session with default signal handling, whose only open files are the standard three. They are the null device,
/// but for the input if there is one.
class CleanStart {
 public:
  explicit CleanStart(const FileDescriptor& input) {
    posix_spawn_file_actions_init(&files_);
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      posix_spawn_file_actions_addopen(&files_, standard, "/dev/null", O_RDWR, 0);
    }
    if (input) posix_spawn_file_actions_adddup2(&files_, input.Get(), STDIN_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files_, STDERR_FILENO + 1);

    sigset_t signal_set;
    posix_spawnattr_init(&attributes_);
    sigemptyset(&signal_set);
    posix_spawnattr_setsigmask(&attributes_, &signal_set);
    sigfillset(&signal_set);
    posix_spawnattr_setsigdefault(&attributes_, &signal_set);
    posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  CleanStart(const CleanStart&) = delete;
  CleanStart& operator=(const CleanStart&) = delete;
  ~CleanStart() {
    posix_spawnattr_destroy(&attributes_);
    posix_spawn_file_actions_destroy(&files_);
  }

  /// The process id, or 0.
  pid_t Spawn(char* const* arguments) const {
    pid_t process = 0;
    return posix_spawn(&process, arguments[0], &files_, &attributes_, arguments, environ) == 0 ? process : 0;
  }

 private:
  posix_spawn_file_actions_t files_;
  posix_spawnattr_t attributes_;
};

}  // namespace

QString ProgramName() {
  return QFileInfo(ProgramPath()).fileName();
}

QString ProgramPath() {
  static const QString path = QFile::symLinkTarget("/proc/self/exe") + kSuffix;
  return path;
}

std::optional<qint64> StartDetached(const QString& path, const QStringList& arguments, const FileDescriptor& input) {
  std::vector<QByteArray> words{QFile::encodeName(path.endsWith(kSuffix) ? path.chopped(kSuffix.size()) : path)};
  for (const QString& argument : arguments) words.push_back(QFile::encodeName(argument));
  std::vector<char*> pointers;
  for (QByteArray& word : words) pointers.push_back(word.data());
  pointers.push_back(nullptr);

  int ends[2];
  if (::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return std::nullopt;
  const FileDescriptor reading(ends[0]);
  const FileDescriptor writing(ends[1]);
  const CleanStart start(input);

  // A go-between starts the program and ends, so that the program is nobody's child here.
  const pid_t go_between = ::fork();
  if (go_between < 0) return std::nullopt;
  if (go_between == 0) {
    const sched_param ordinary{};
    ::sched_setscheduler(0, SCHED_OTHER, &ordinary);  // The caller may run in real time.
    const pid_t started = start.Spawn(pointers.data());
    ::_exit(::write(writing.Get(), &started, sizeof started) < 0 ? 1 : 0);
  }
  while (::waitpid(go_between, nullptr, 0) < 0 && errno == EINTR) {
  }
  pid_t process = 0;
  if (::read(reading.Get(), &process, sizeof process) != sizeof process || process == 0) return std::nullopt;
  return process;
}

bool IsProcessRunning(qint64 process) {
  QFile status(QString("/proc/%1/stat").arg(process));
  if (!status.open(QIODevice::ReadOnly)) return false;
  const QByteArray line = status.readAll();
  const QByteArray state = line.mid(line.lastIndexOf(')') + 2, 1);  // It follows the name, which may hold anything.
  return !state.isEmpty() && state != "Z" && state != "X";
}

}  // namespace qelora::platform
