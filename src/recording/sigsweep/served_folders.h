#pragma once

#include <QSet>
#include <QString>
#include <optional>

#include "platform/file_descriptor.h"

namespace qelora::sigsweep {

/// A file that was opened and then judged. Whatever happens to its name afterwards, `Path` leads to that file, in this
/// process and while the object lives.
class ServedFile {
 public:
  explicit ServedFile(platform::FileDescriptor file) : file_(std::move(file)) {}

  QString Path() const;

 private:
  platform::FileDescriptor file_;
};

/// What clients may see: the folders of the folder list and the files directly in them. The list names each folder by
/// where it really lay, so a link that has since taken its place, or that of a folder above it, leads out of the list.
/// Clients must name a folder as the list does: how any other path fares does not depend on what exists.
class ServedFolders {
 public:
  /// Reads the list as it is now. One that cannot be read serves nothing.
  explicit ServedFolders(const QString& list_path);

  /// Whether the list has this folder, which ends in "/". It may have been deleted since.
  bool IsListed(const QString& folder) const { return folders_.contains(folder); }

  /// Whether the path names nothing in a folder that is served.
  bool Lacks(const QString& file) const;

  /// Empty unless it is a regular file that may be served.
  std::optional<ServedFile> Open(const QString& file) const;

 private:
  QSet<QString> folders_;
};

}  // namespace qelora::sigsweep
