#include "server/pathctl/pathctl.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <limits>

#include "platform/folders.h"
#include "platform/machine.h"
#include "platform/numbers.h"
#include "platform/registry.h"

namespace qelora::pathctl {
namespace {

using platform::Hive;
using platform::RegistryKey;

constexpr qsizetype kLongestValue = 259;
constexpr qsizetype kLongestStoredPath = 199;

bool Is(const QString& name, const char* known) {
  return name.compare(QLatin1String(known), Qt::CaseInsensitive) == 0;
}

std::optional<QString> Read(Hive hive, const QString& name) {
  auto value = RegistryKey(hive).Read(name);
  return value && value->size() <= kLongestValue ? value : std::nullopt;
}

/// Of programs that ask at the same moment, all get the value that the first one stored.
QString UserValueOr(const QString& name, const QString& fallback) {
  const RegistryKey key(Hive::kCurrentUser);
  if (const QString value = key.ReadOrStore(name, fallback); value.size() <= kLongestValue) return value;
  key.Write(name, fallback);
  return fallback;
}

QString MachineValueOr(const QString& name, const QString& fallback) {
  return Read(Hive::kLocalMachine, name).value_or(fallback);
}

QString Created(const QString& folder) {
  if (!folder.isEmpty()) QDir().mkpath(folder);
  return folder;
}

QString SuiteDocuments() {
  return platform::DocumentsFolder() + "Qelora/";
}

QString SignalBase() {
  return UserValueOr(kDirSignal, SuiteDocuments() + platform::UserName() + "/signals/");
}

QString ResultBase() {
  return UserValueOr(kDirResult, SuiteDocuments() + platform::UserName() + "/result/");
}

QString CurrentSession() {
  return UserValueOr(kDirSuffix, SessionName(QDateTime::currentDateTime()));
}

/// The clock shows a second again after a step back and at the end of summer time. A session of that name keeps its
/// folders for itself.
QString UnusedSessionName(const QDateTime& start) {
  const QString name = SessionName(start);
  const QDateTime next = start.addSecs(1);
  const bool is_used = QFileInfo::exists(SignalBase() + name) || QFileInfo::exists(ResultBase() + name);
  return is_used && SessionName(next) != name ? UnusedSessionName(next) : name;
}

QString StartSession(const QDateTime& start) {
  const QString old_session = CurrentSession();
  const QString old_signals = SignalBase() + old_session;
  if (QDir(old_signals).isEmpty(QDir::Files | QDir::Hidden)) {
    QDir().rmdir(old_signals);
    QDir().rmdir(ResultBase() + old_session);
  }
  const QString session = UnusedSessionName(start);
  const QString signal_folder = Created(SignalBase() + session + '/');
  Created(ResultBase() + session + '/');
  CPathctlCtrl::QelSetPath(kDirSuffix, session);
  return signal_folder;
}

QString HelpFolder() {
  const auto install = Read(Hive::kLocalMachine, kInstallLocation);
  return install ? *install + "hlp/" : platform::HelpFolder();
}

QString OtherValue(const QString& name) {
  if (!RegistryKey(Hive::kCurrentUser).Exists()) return {};
  const auto value = Read(Hive::kCurrentUser, name);
  return value ? *value : MachineValueOr(name, {});
}

}  // namespace

QString SessionName(const QDateTime& start) {
  constexpr int kCentury = 2000;
  constexpr int kLastYear = 3000;
  if (!start.isValid() || start.toSecsSinceEpoch() < 0 || start.date().year() > kLastYear) return "s-2001-1-1_-1-1-1";
  return QString::asprintf("s%02i", start.date().year() - kCentury) + start.toString("MMdd_HHmmss");
}

QString CPathctlCtrl::Pathctl(const QString& name) {
  if (Is(name, kInstallLocation) || Is(name, kDirScada)) return MachineValueOr(name, platform::InstallFolder());
  if (Is(name, kDirWatchDogTimer)) return MachineValueOr(name, "0");
  if (Is(name, kDirConfig)) return Created(UserValueOr(kDirConfig, SuiteDocuments() + "config/"));
  if (Is(name, kDirSignal)) return Created(SignalBase() + CurrentSession() + '/');
  if (Is(name, kDirResult)) return Created(ResultBase() + CurrentSession() + '/');
  if (Is(name, kDirCorrect)) return MachineValueOr(name, platform::InstallFolder() + "correct/");
  if (Is(name, kDirHelp)) return HelpFolder();
  if (Is(name, kDirScadaHelp)) return Pathctl(kDirScada) + "HELP/";
  return OtherValue(name);
}

int CPathctlCtrl::QelLetPath(const QString& name, const QString& path) {
  constexpr int kRefused = -1;
  for (const char* fixed : {kInstallLocation, kDirCorrect, kDirHelp}) {
    if (name.startsWith(QLatin1String(fixed), Qt::CaseInsensitive)) return kRefused;
  }
  if (path.size() > kLongestStoredPath) return kRefused;
  const bool lacks_slash = path.size() > 2 && !path.endsWith('/');
  return RegistryKey(Hive::kCurrentUser).Write(name.toLower(), lacks_slash ? path + '/' : path) ? 0 : kRefused;
}

int CPathctlCtrl::QelSetPath(const QString& name, const QString& value) {
  constexpr int kRefused = 1;
  if (Is(name, kDirCorrect) || Is(name, kDirHelp)) return kRefused;
  const RegistryKey key(Hive::kCurrentUser);
  return key.Exists() && key.Write(name, value) ? 0 : kRefused;
}

QString CPathctlCtrl::GetNextFileInDir(const QString& folder, const QString& prefix, const QString& extension) {
  std::int64_t highest = 0;
  for (const QString& file : QDir(folder).entryList(QDir::Files | QDir::Hidden, QDir::Unsorted)) {
    if (!file.startsWith(prefix, Qt::CaseInsensitive) || !file.contains(extension, Qt::CaseInsensitive)) continue;
    const std::int64_t number = platform::LeadingInteger(QStringView(file).mid(prefix.size())).value_or(0);
    if (number < std::numeric_limits<std::int64_t>::max()) highest = std::max(highest, number);
  }
  return prefix + QString::number(highest + 1) + extension;
}

QString CPathctlCtrl::GetNextSignals() {
  return StartSession(QDateTime::currentDateTime());
}

QString CPathctlCtrl::GetNextSignalsByDate(std::int64_t seconds_since_1970) {
  return StartSession(QDateTime::fromSecsSinceEpoch(seconds_since_1970));
}

}  // namespace qelora::pathctl
