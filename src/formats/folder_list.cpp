#include "formats/folder_list.h"

#include <QFile>
#include <QFileInfo>
#include <chrono>

#include "platform/file_lock.h"
#include "platform/files.h"

namespace qelora::formats {
namespace {

using platform::TextEncoding;

constexpr auto kLockPatience = std::chrono::seconds(3);

/// Beside the list: on a share of Windows, replacing a file that somebody has open fails and deletes it.
platform::FileDescriptor Lock(const QString& list_path) {
  return platform::OpenLocked(list_path + ".lock", kLockPatience);
}

/// Empty for a relative path, and for one whose line break would put a second folder on the list.
QString FormatLine(const ListedFolder& folder) {
  if (!folder.path.startsWith('/') || folder.path.contains('\n') || folder.path.contains('\r')) return {};
  return (folder.is_new ? kNewMark.toString() : QString()) + WithSlash(folder.path) + '\n';
}

}  // namespace

QString WithSlash(const QString& folder) {
  return folder.endsWith('/') ? folder : folder + '/';
}

QString RealFolder(const QString& folder) {
  const QString real = QFileInfo(folder).canonicalFilePath();
  return WithSlash(real.isEmpty() ? folder : real);
}

std::optional<FolderList> ReadFolderList(const QString& list_path) {
  if (!QFile::exists(list_path)) return FolderList();
  const std::optional<QStringList> lines = platform::ReadTextLines(list_path, TextEncoding::kUtf8);
  if (!lines) return std::nullopt;
  FolderList folders;
  for (const QString& line : *lines) {
    const bool is_new = line.startsWith(kNewMark);
    const QString path = is_new ? line.mid(kNewMark.size()) : line;
    if (path.startsWith('/')) folders.push_back({WithSlash(path), is_new});
  }
  return folders;
}

bool AppendToFolderList(const QString& list_path, const QString& folder) {
  const QString line = folder.startsWith('/') ? FormatLine({RealFolder(folder), true}) : QString();
  if (line.isEmpty()) return false;
  const platform::FileDescriptor lock = Lock(list_path);
  if (!lock) return false;
  const std::optional<QByteArray> bytes = QFile::exists(list_path) ? platform::ReadWholeFile(list_path) : QByteArray();
  if (!bytes) return false;
  QString text = platform::DecodeTextFile(*bytes, TextEncoding::kUtf8);
  if (!text.isEmpty() && !text.endsWith('\n')) text += '\n';
  return platform::WriteTextFile(list_path, text + line, TextEncoding::kUtf8);
}

bool UpdateFolderList(const QString& list_path, const std::function<void(FolderList&)>& change) {
  const platform::FileDescriptor lock = Lock(list_path);
  if (!lock) return false;
  std::optional<FolderList> folders = ReadFolderList(list_path);
  if (!folders) return false;
  change(*folders);
  QString text;
  for (const ListedFolder& folder : *folders) text += FormatLine(folder);
  return platform::WriteTextFile(list_path, text, TextEncoding::kUtf8);
}

bool ClearFolderList(const QString& list_path) {
  const platform::FileDescriptor lock = Lock(list_path);
  return lock && platform::WriteTextFile(list_path, {}, TextEncoding::kUtf8);
}

bool RemoveFolderList(const QString& list_path) {
  if (!QFile::exists(list_path)) return false;
  const platform::FileDescriptor lock = Lock(list_path);
  return lock && QFile::remove(list_path);
}

}  // namespace qelora::formats
