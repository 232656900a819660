#include "recording/sigsweep/served_folders.h"

#include <QFileInfo>

#include "formats/folder_list.h"

namespace qelora::sigsweep {

QString ResolveFolder(const QString& folder) {
  const QString resolved = QFileInfo(folder).canonicalFilePath();
  return formats::WithSlash(resolved.isEmpty() ? folder : resolved);
}

ServedFolders::ServedFolders(const QString& list_path) {
  for (const formats::ListedFolder& folder : formats::ReadFolderList(list_path).value_or(formats::FolderList())) {
    folders_ << ResolveFolder(folder.path);
  }
}

bool ServedFolders::HasFolder(const QString& folder) const {
  return folders_.contains(ResolveFolder(folder));
}

QString ServedFolders::Resolve(const QString& file) const {
  const QFileInfo resolved(QFileInfo(file).canonicalFilePath());
  return resolved.isFile() && folders_.contains(formats::WithSlash(resolved.path())) ? resolved.filePath() : QString();
}

}  // namespace qelora::sigsweep
