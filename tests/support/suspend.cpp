#include "support/suspend.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QThread>
#include <algorithm>
#include <csignal>

#include "support/home.h"
#include "support/wait.h"

namespace qelora::test {

bool Suspend(qint64 process) {
  return ::kill(static_cast<pid_t>(process), SIGSTOP) == 0 && WaitUntilStopped(process);
}

bool WaitUntilStopped(qint64 process) {
  const QString folder = QString("/proc/%1/task/").arg(process);
  const auto is_stopped = [&](const QString& thread) { return ReadFile(folder + thread + "/stat").contains(") T "); };
  for (const QDeadlineTimer deadline(kPatience); !deadline.hasExpired(); QThread::msleep(1)) {
    const QStringList threads = QDir(folder).entryList({"[1-9]*"}, QDir::Dirs);
    if (std::ranges::all_of(threads, is_stopped)) return !threads.isEmpty();
  }
  return false;
}

}  // namespace qelora::test
