#pragma once

#include <QSet>
#include <QString>

namespace qelora::sigsweep {

/// Where a folder's path leads, ending in "/". A folder that has been deleted is known by the path itself.
QString ResolveFolder(const QString& folder);

/// What clients may see: the folders of the folder list and the files directly in them. A path is judged by where it
/// leads once links and ".." are resolved.
class ServedFolders {
 public:
  /// Reads the list as it is now. One that cannot be read serves nothing.
  explicit ServedFolders(const QString& list_path);

  bool HasFolder(const QString& folder) const;

  /// The resolved path of a regular file that may be served, else an empty text.
  QString Resolve(const QString& file) const;

 private:
  QSet<QString> folders_;
};

}  // namespace qelora::sigsweep
