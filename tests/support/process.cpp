#include "support/process.h"

#include <sys/prctl.h>

#include <QCoreApplication>
#include <csignal>
#include <ctime>
#include <stdexcept>

#include "support/home.h"

namespace qelora::test {

Process::Process(const QString& program, const QStringList& arguments) {
  const QString folder = program.contains('/') ? QString() : QCoreApplication::applicationDirPath() + "/../bin/";
  process_.setProcessChannelMode(QProcess::ForwardedErrorChannel);
  // A test that crashes must leave no child that holds its output open and runs on for ever.
  process_.setChildProcessModifier([] { ::prctl(PR_SET_PDEATHSIG, SIGKILL); });
  process_.start(folder + program, arguments);
  if (!process_.waitForStarted(-1)) throw std::runtime_error("cannot start " + program.toStdString());
  id_ = process_.processId();
}

Process::~Process() {
  Kill();
}

void Process::Signal(int number) const {
  if (IsRunning()) ::kill(static_cast<pid_t>(id_), number);
}

void Process::Kill() {
  process_.kill();
  process_.waitForFinished(-1);
}

std::optional<int> Process::WaitForExit(std::chrono::milliseconds timeout) {
  if (!WaitFor([this] { return !IsRunning(); }, timeout)) return std::nullopt;
  if (process_.exitStatus() != QProcess::NormalExit) return std::nullopt;
  return process_.exitCode();
}

void Process::WriteLine(const QString& line) {
  process_.write(line.toUtf8() + '\n');
  process_.waitForBytesWritten();
}

QString Process::ReadLine(std::chrono::milliseconds timeout) {
  if (!WaitFor([this] { return process_.canReadLine() || !IsRunning(); }, timeout)) return {};
  return QString::fromUtf8(process_.readLine()).trimmed();
}

QString Process::ReadAll() {
  return QString::fromUtf8(process_.readAllStandardOutput());
}

QString RunPython(const QString& script, const QStringList& arguments) {
  // Not by this process's environment, which other threads may be reading.
  const QString one_thread = "import os; os.environ['OPENBLAS_NUM_THREADS'] = '1'\n";
  Process python(kPython, QStringList{"-c", one_thread + script} + arguments);
  if (python.WaitForExit(2 * kPatience) != 0) throw std::runtime_error("the Python script failed");
  return python.ReadAll();
}

std::vector<double> PythonNumbers(const QString& script, const QStringList& arguments) {
  std::vector<double> numbers;
  for (const QString& word : RunPython(script, arguments).simplified().split(' ', Qt::SkipEmptyParts)) {
    bool is_number = false;
    numbers.push_back(word.toDouble(&is_number));
    if (!is_number) throw std::runtime_error("the Python script printed " + word.toStdString());
  }
  return numbers;
}

double CpuSeconds(qint64 process) {
  clockid_t clock{};
  timespec time{};
  if (clock_getcpuclockid(static_cast<pid_t>(process), &clock) != 0 || clock_gettime(clock, &time) != 0) {
    throw std::runtime_error("the process has ended");
  }
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

double ResidentMegabytes(qint64 process) {
  for (const QByteArray& line : ReadFile(QString("/proc/%1/status").arg(process)).split('\n')) {
    if (line.startsWith("VmRSS:")) return line.simplified().split(' ').at(1).toDouble() / 1024;
  }
  throw std::runtime_error("the process has ended");
}

}  // namespace qelora::test
