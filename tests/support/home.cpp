#include "support/home.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMultiMap>
#include <QThread>
#include <csignal>
#include <stdexcept>

namespace qelora::test {
namespace {

void SetOrUnset(const char* name, const QByteArray& value) {
  if (value.isEmpty()) {
    qunsetenv(name);
  } else {
    qputenv(name, value);
  }
}

/// Repeats, because a process may start another in its last moment.
void KillProcessesInHome() {
  constexpr int kMostRounds = 500;
  for (int round = 0; round < kMostRounds; ++round) {
    const QList<qint64> processes = ProcessesInHome();
    if (processes.isEmpty()) return;
    for (const qint64 process : processes) ::kill(static_cast<pid_t>(process), SIGKILL);
    QThread::msleep(10);
  }
}

}  // namespace

Home::Home()
    : home_(QDir::tempPath() + "/qelora-XXXXXX"),
      runtime_("/dev/shm/qelora-test-XXXXXX"),
      outer_home_(qgetenv("QELORA_HOME")),
      outer_runtime_(qgetenv("QELORA_RUNTIME")),
      outer_rig_(qgetenv("QELORA_RIG")) {
  if (!home_.isValid() || !runtime_.isValid()) throw std::runtime_error("cannot create a test home");
  qputenv("QELORA_HOME", QFile::encodeName(home_.path()));
  qputenv("QELORA_RUNTIME", QFile::encodeName(runtime_.path()));
  qputenv("QELORA_DRY_RUN", "1");
  qunsetenv("QELORA_RIG");
}

Home::~Home() {
  qputenv("QELORA_HOME", QFile::encodeName(home_.path()));
  KillProcessesInHome();
  SetOrUnset("QELORA_HOME", outer_home_);
  SetOrUnset("QELORA_RUNTIME", outer_runtime_);
  SetOrUnset("QELORA_RIG", outer_rig_);
}

void UseOffscreenDisplay() {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("LC_ALL", "C.UTF-8");
  qunsetenv("DISPLAY");
  qunsetenv("WAYLAND_DISPLAY");
  qunsetenv("SESSION_MANAGER");
  qputenv("DBUS_SESSION_BUS_ADDRESS", kNoBus);
  // Tests change these beside threads that read the environment. That is safe only where none is added or removed.
  for (const char* const plugins : {"QT_PLUGIN_PATH", "QT_QPA_GENERIC_PLUGINS"}) qputenv(plugins, "");
}

QString ScratchPath(const QString& name) {
  const QString path = qEnvironmentVariable("QELORA_HOME") + "/scratch/" + name;
  QDir().mkpath(QFileInfo(path).path());
  return path;
}

/// In clock ticks since the computer's start.
static qint64 StartOf(qint64 process) {
  const QByteArray line = ReadFile(QString("/proc/%1/stat").arg(process));
  return line.mid(line.lastIndexOf(')') + 2).split(' ').value(19).toLongLong();  // The name may hold anything.
}

QList<qint64> ProcessesInHome(const QString& program) {
  const QByteArray entry = '\0' + ("QELORA_HOME=" + qgetenv("QELORA_HOME")) + '\0';
  QMultiMap<qint64, qint64> found;  // By the start, which can be read only once: a process may end meanwhile.
  for (const QString& name : QDir("/proc").entryList({"[1-9]*"}, QDir::Dirs, QDir::Unsorted)) {
    const qint64 process = name.toLongLong();
    if (process == QCoreApplication::applicationPid()) continue;
    if (!ReadFile("/proc/" + name + "/environ").prepend('\0').contains(entry)) continue;
    if (program.isEmpty() || QFile::symLinkTarget("/proc/" + name + "/exe").endsWith('/' + program)) {
      found.insert(StartOf(process), process);
    }
  }
  return found.values();
}

QByteArray ReadFile(const QString& path) {
  QFile file(path);
  return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QString WriteFile(const QString& path, const QByteArray& bytes) {
  QFile file(path);
  if (!file.open(QIODevice::WriteOnly) || file.write(bytes) != bytes.size() || !file.flush()) {
    throw std::runtime_error("cannot write " + path.toStdString());
  }
  return path;
}

}  // namespace qelora::test
