#pragma once

#include <QProcess>
#include <QString>
#include <QStringList>
#include <chrono>
#include <optional>
#include <vector>

#include "support/wait.h"

namespace qelora::test {

/// A child process in the current home, killed when the object ends. Waits keep the event loop running.
class Process {
 public:
  /// Starts a program of the suite by its name, or any other by its path. Throws when it does not start.
  explicit Process(const QString& program, const QStringList& arguments = {});
  ~Process();

  qint64 Id() const { return id_; }
  bool IsRunning() const { return process_.state() != QProcess::NotRunning; }

  void Signal(int number) const;
  /// SIGKILL; returns when the process is gone.
  void Kill();
  /// The exit code; empty when it crashed or is still running.
  std::optional<int> WaitForExit(std::chrono::milliseconds timeout = kPatience);

  void WriteLine(const QString& line);
  /// The next line of standard output; empty when the process ended or the time ran out.
  QString ReadLine(std::chrono::milliseconds timeout = kPatience);
  /// All standard output not read yet.
  QString ReadAll();

 private:
  QProcess process_;
  qint64 id_ = 0;
};

/// The interpreter that has numpy and scipy.
inline constexpr char kPython[] = "/usr/bin/python3";

/// Runs a Python script, which finds the arguments in sys.argv[1:], and returns what it printed. Throws when it fails.
QString RunPython(const QString& script, const QStringList& arguments = {});

/// The same for a script that prints numbers separated by white space.
std::vector<double> PythonNumbers(const QString& script, const QStringList& arguments = {});

/// Processor time that a process has used so far.
double CpuSeconds(qint64 process);

/// Resident memory of a process in MB.
double ResidentMegabytes(qint64 process);

}  // namespace qelora::test
