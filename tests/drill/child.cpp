#include "child.h"

#include <sys/prctl.h>

#include <QCoreApplication>
#include <QDir>
#include <algorithm>
#include <csignal>
#include <cstring>
#include <stdexcept>

#include "support/home.h"

namespace qelora::drill {
namespace {

constexpr qsizetype kShownLines = 40;

QString ErrorFolder() {
  return test::ScratchPath("stderr/");
}

}  // namespace

Child::Child(const QString& program) {
  process_.emplace();
  // Not a pipe, which would break under a process that the child starts and that outlives it.
  process_->setStandardErrorFile(ErrorFolder() + program, QIODevice::Append);
  process_->setChildProcessModifier([] { ::prctl(PR_SET_PDEATHSIG, SIGKILL); });
  process_->start(QCoreApplication::applicationDirPath() + "/../bin/" + program, {});
  if (!process_->waitForStarted(-1)) throw std::runtime_error("cannot start " + program.toStdString());
  id_ = process_->processId();
}

Child::~Child() {
  Signal(SIGKILL);
  if (process_) process_->waitForFinished(-1);
}

bool Child::IsRunning() const {
  if (process_) return process_->state() != QProcess::NotRunning;
  return !test::ReadFile(QString("/proc/%1/environ").arg(id_)).isEmpty();  // That of a zombie is empty.
}

void Child::Signal(int number) const {
  if (IsRunning()) ::kill(static_cast<pid_t>(id_), number);
}

void Child::WriteLine(const QByteArray& line) {
  process_->write(line + '\n');
  process_->waitForBytesWritten();
}

bool Child::HasEndedWell() const {
  return !process_ || (process_->exitStatus() == QProcess::NormalExit && process_->exitCode() == 0);
}

bool Child::HasDiedOf(int signal) const {
  return process_ && process_->exitStatus() == QProcess::CrashExit && process_->exitCode() == signal;
}

QString Child::Ending() const {
  if (!process_) return "an unknown exit code";
  const int code = process_->exitCode();
  if (process_->exitStatus() == QProcess::NormalExit) return QString("exit code %1").arg(code);
  return QString("signal %1 (%2)").arg(code).arg(::strsignal(code));
}

QString ErrorOutputOfChildren() {
  QString text;
  for (const QFileInfo& file : QDir(ErrorFolder()).entryInfoList(QDir::Files)) {
    QStringList lines = QString::fromUtf8(test::ReadFile(file.filePath())).split('\n', Qt::SkipEmptyParts);
    lines.removeDuplicates();  // Every start says the same.
    for (const QString& line : lines.last(std::min(lines.size(), kShownLines))) {
      text += '\n' + file.fileName() + ": " + line;
    }
  }
  return text;
}

}  // namespace qelora::drill
