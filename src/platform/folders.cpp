#include "platform/folders.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QStandardPaths>
#include <array>
#include <cerrno>
#include <mutex>

#include "platform/report_aloud.h"

namespace qelora::platform {
namespace {

QString Home() {
  const QString home = qEnvironmentVariable("QELORA_HOME");
  return home.isEmpty() ? home : QDir::cleanPath(QDir(home).absolutePath());
}

/// A link counts, wherever it leads.
bool Exists(const QByteArray& path) {
  struct stat status {};
  return ::lstat(path, &status) == 0;
}

/// Whether it is a real folder of this user. It is then closed to all others.
bool IsOwnFolder(const QString& folder) {
  const QByteArray path = QFile::encodeName(folder);
  struct stat status {};
  if (::lstat(path, &status) != 0) return false;
  // A sticky folder, such as /tmp, is there for everybody: not even its owner may close it.
  if (!S_ISDIR(status.st_mode) || status.st_uid != ::geteuid() || (status.st_mode & S_ISVTX) != 0) return false;
  return (status.st_mode & (S_IRWXG | S_IRWXO)) == 0 || ::chmod(path, S_IRWXU) == 0;
}

/// The same, but creates the folder if need be.
bool MakeOwnerOnly(const QString& folder) {
  if (IsOwnFolder(folder)) return true;
  QDir().mkpath(QFileInfo(folder).path());
  ::mkdir(QFile::encodeName(folder), S_IRWXU);
  return IsOwnFolder(folder);
}

QString PrivateFolder(const char* in_home, QStandardPaths::StandardLocation location) {
  const QString home = Home();
  const QString folder = home.isEmpty() ? QStandardPaths::writableLocation(location) + "/qelora" : home + in_home;
  MakeOwnerOnly(folder);
  return folder + '/';
}

/// Anybody may make a folder in /dev/shm, and only its maker can remove it. So a name that is taken is passed over for
/// a random one, which a link in the private configuration folder keeps for all programs of the home.
QString DefaultRuntimeFolder() {
  const QString config = ConfigFolder();
  const QByteArray digest = QCryptographicHash::hash(config.toUtf8(), QCryptographicHash::Sha256);
  const QString first = QString("/dev/shm/qelora-%1-%2").arg(::geteuid()).arg(QString(digest.toHex().left(12)));
  QString folder = first;
  for (int number = 1; !IsOwnFolder(folder); ++number) {
    const QByteArray link = QFile::encodeName(config + QString("runtime-%1").arg(number));
    if (!Exists(link)) {
      if (MakeOwnerOnly(folder) || !Exists(QFile::encodeName(folder))) break;
      // Of several programs that try this at once, one succeeds.
      const QByteArray suffix = QByteArray::number(QRandomGenerator::system()->generate64(), 16);
      if (::symlink(suffix, link) != 0 && errno != EEXIST) break;
    }
    std::array<char, 32> suffix;
    const ssize_t length = ::readlink(link, suffix.data(), suffix.size());
    if (length <= 0) break;
    folder = first + '-' + QString::fromLatin1(suffix.data(), length);
  }
  return folder;
}

/// The folder that holds bin/, lib/ and share/: the build folder, or lib/qelora/ of an installation.
QString Root() {
  QDir folder(LibraryFolder());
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
  std::call_once(told, [&] { ReportAloud("Папка " + folder + " недоступна или не является личной"); });
  return {};
}

QString RuntimePath(const QString& name) {
  const QString folder = RuntimeFolder();
  return folder.isEmpty() ? folder : folder + QString(name).replace('/', '_');
}

QString InstallFolder() {
  return Root() + "/bin/";
}

QString LibraryFolder() {
  Dl_info library{};
  ::dladdr(reinterpret_cast<void*>(&Root), &library);
  return QFileInfo(QFile::decodeName(library.dli_fname)).canonicalPath() + '/';
}

QString HelpFolder() {
  return Root() + "/share/qelora/docs/programs/";
}

QString SuiteVersion() {
  return QELORA_VERSION;
}

}  // namespace qelora::platform
