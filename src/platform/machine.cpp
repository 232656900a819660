#include "platform/machine.h"

#include <pwd.h>
#include <unistd.h>

#include <QDateTime>
#include <QProcess>
#include <QSysInfo>
#include <array>
#include <ctime>

#include "platform/event_log.h"
#include "platform/program.h"

namespace qelora::platform {
namespace {

/// True when the machine must be left alone; the request is then in the journal.
bool IsDryRun(const QString& request) {
  if (!qEnvironmentVariableIsSet("QELORA_DRY_RUN")) return false;
  ReportEvent({.type = EventType::kWarning, .text = ProgramName() + ": не выполнено (QELORA_DRY_RUN): " + request});
  return true;
}

}  // namespace

QString ComputerName() {
  return QSysInfo::machineHostName();
}

QString UserName() {
  std::array<char, 4096> buffer;
  passwd entry{};
  passwd* found = nullptr;
  ::getpwuid_r(::geteuid(), &entry, buffer.data(), buffer.size(), &found);
  return found ? QString::fromLocal8Bit(found->pw_name) : QString::number(::geteuid());
}

QString OperatingSystem() {
  return QString("%1 (kernel %2), %3-bit")
      .arg(QSysInfo::prettyProductName(), QSysInfo::kernelVersion(), QString::number(QSysInfo::WordSize));
}

bool RestartComputer() {
  return IsDryRun("перезагрузка компьютера") || QProcess::execute("systemctl", {"reboot", "--ignore-inhibitors"}) == 0;
}

bool SetComputerClock(std::int64_t second) {
  constexpr long kMilliseconds = 290;
  const QDateTime moment = QDateTime::fromSecsSinceEpoch(second, Qt::UTC).addMSecs(kMilliseconds);
  const timespec time{.tv_sec = second, .tv_nsec = kMilliseconds * 1'000'000};
  return IsDryRun("установка часов на " + moment.toString(Qt::ISODateWithMs)) ||
         ::clock_settime(CLOCK_REALTIME, &time) == 0;
}

}  // namespace qelora::platform
