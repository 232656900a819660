#include "recording/sigsweep/served_folders.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <array>
#include <climits>

#include "formats/folder_list.h"

namespace qelora::sigsweep {
namespace {

QString FolderOf(const QString& file) {
  return file.left(file.lastIndexOf('/') + 1);
}

/// Takes hold of whatever the path leads to. A pipe or a device does not notice.
platform::FileDescriptor Grip(const QString& path) {
  return platform::FileDescriptor(::open(QFile::encodeName(path), O_PATH | O_CLOEXEC));
}

QString PathOfDescriptor(const platform::FileDescriptor& file) {
  return QString("/proc/self/fd/%1").arg(file.Get());
}

/// Where an open file lies, without any link on the way.
QString RealPath(const platform::FileDescriptor& file) {
  std::array<char, PATH_MAX> path;
  const ssize_t length = ::readlink(QFile::encodeName(PathOfDescriptor(file)), path.data(), path.size());
  return length > 0 && length < std::ssize(path) ? QFile::decodeName(QByteArray(path.data(), length)) : QString();
}

}  // namespace

QString ServedFile::Path() const {
  return PathOfDescriptor(file_);
}

ServedFolders::ServedFolders(const QString& list_path) {
  for (const formats::ListedFolder& folder : formats::ReadFolderList(list_path).value_or(formats::FolderList())) {
    folders_ << folder.path;
  }
}

bool ServedFolders::Lacks(const QString& file) const {
  const QString folder = FolderOf(file);
  if (!IsListed(folder)) return false;
  const platform::FileDescriptor opened = Grip(folder);
  if (!opened || formats::WithSlash(RealPath(opened)) != folder) return false;
  struct stat status {};
  return ::fstatat(opened.Get(), QFile::encodeName(file.mid(folder.size())), &status, AT_SYMLINK_NOFOLLOW) != 0;
}

std::optional<ServedFile> ServedFolders::Open(const QString& file) const {
  if (!IsListed(FolderOf(file))) return std::nullopt;
  platform::FileDescriptor opened = Grip(file);
  struct stat status {};
  if (!opened || ::fstat(opened.Get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  if (!IsListed(FolderOf(RealPath(opened)))) return std::nullopt;
  return ServedFile(std::move(opened));
}

}  // namespace qelora::sigsweep
