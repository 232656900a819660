#include "platform/folders.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>
#include <QtDebug>
#include <mutex>

namespace qelora::platform {
namespace {

QString Home() {
  const QString home = qEnvironmentVariable("QELORA_HOME");
  return home.isEmpty() ? home : QDir::cleanPath(QDir(home).absolutePath());
}

/// Creates the folder if need be. False unless it is a real folder of this user, closed to all others.
bool MakeOwnerOnly(const QString& folder) {
  const QByteArray path = QFile::encodeName(folder);
  struct stat status {};
  if (::lstat(path, &status) != 0) {
    QDir().mkpath(QFileInfo(folder).path());
    ::mkdir(path, S_IRWXU);
    if (::lstat(path, &status) != 0) return false;
  }
  // A sticky folder, such as /tmp, is there for everybody: not even its owner may close it.
  if (!S_ISDIR(status.st_mode) || status.st_uid != ::geteuid() || (status.st_mode & S_ISVTX) != 0) return false;
  return (status.st_mode & (S_IRWXG | S_IRWXO)) == 0 || ::chmod(path, S_IRWXU) == 0;
}

QString PrivateFolder(const char* in_home, QStandardPaths::StandardLocation location) {
  const QString home = Home();
  const QString folder = home.isEmpty() ? QStandardPaths::writableLocation(location) + "/qelora" : home + in_home;
  MakeOwnerOnly(folder);
  return folder + '/';
}

QString DefaultRuntimeFolder() {
  const QByteArray digest = QCryptographicHash::hash(ConfigFolder().toUtf8(), QCryptographicHash::Sha256);
  return QString("/dev/shm/qelora-%1-%2").arg(::geteuid()).arg(QString::fromLatin1(digest.toHex().left(12)));
}

/// The libraries lie in lib/ of the build tree and in lib/qelora/ when installed.
QString Prefix() {
  QDir folder(LibraryFolder());
  if (folder.dirName() == "qelora") folder.cdUp();
  folder.cdUp();
  return folder.path();
}

}  // namespace

QString ConfigFolder() {
  return PrivateFolder("/config", QStandardPaths::GenericConfigLocation);
}

QString DataFolder() {
  return PrivateFolder("/data", QStandardPaths::GenericDataLocation);
}

QString DocumentsFolder() {
  const QString home = Home();
  const QString folder =
      home.isEmpty() ? QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation) : home + "/documents";
  QDir().mkpath(folder);
  return folder + '/';
}

QString RuntimeFolder() {
  const QString chosen = qEnvironmentVariable("QELORA_RUNTIME");
  const QString folder = chosen.isEmpty() ? DefaultRuntimeFolder() : QDir::cleanPath(QDir(chosen).absolutePath());
  if (MakeOwnerOnly(folder)) return folder + '/';
  static std::once_flag told;
  std::call_once(told, [&] { qWarning().noquote() << folder + ": папка недоступна или не является личной"; });
  return {};
}

QString RuntimePath(const QString& name) {
  const QString folder = RuntimeFolder();
  return folder.isEmpty() ? folder : folder + QString(name).replace('/', '_');
}

QString InstallFolder() {
  return Prefix() + "/bin/";
}

QString LibraryFolder() {
  Dl_info library{};
  ::dladdr(reinterpret_cast<void*>(&Prefix), &library);
  return QFileInfo(QFile::decodeName(library.dli_fname)).canonicalPath() + '/';
}

QString HelpFolder() {
  return Prefix() + "/share/qelora/docs/programs/";
}

QString SuiteVersion() {
  return QELORA_VERSION;
}

}  // namespace qelora::platform
