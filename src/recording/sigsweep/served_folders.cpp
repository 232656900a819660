#include "recording/sigsweep/served_folders.h"

#include <QFileInfo>

#include "formats/folder_list.h"

namespace qelora::sigsweep {

ServedFolders::ServedFolders(const QString& list_path) {
  for (const formats::ListedFolder& folder : formats::ReadFolderList(list_path).value_or(formats::FolderList())) {
    const QString resolved = QFileInfo(folder.path).canonicalFilePath();
    if (!resolved.isEmpty()) folders_ << resolved;
  }
}

bool ServedFolders::HasFolder(const QString& folder) const {
  return folders_.contains(QFileInfo(folder).canonicalFilePath());
}

QString ServedFolders::Resolve(const QString& file) const {
  const QFileInfo resolved(QFileInfo(file).canonicalFilePath());
  return resolved.isFile() && folders_.contains(resolved.path()) ? resolved.filePath() : QString();
}

}  // namespace qelora::sigsweep
