#include "recording/sigsweep/folder_content.h"

#include <QDirIterator>
#include <QHash>

namespace qelora::sigsweep {

FolderContent ReadFolder(const QString& folder, Links links) {
  constexpr int kExtensionLength = 4;
  QDir::Filters filters = QDir::Dirs | QDir::Files | QDir::Hidden | QDir::NoDotAndDotDot;
  filters.setFlag(QDir::NoSymLinks, links == Links::kSkip);

  FolderContent content;
  QStringList sample_names;
  QMultiHash<QString, QString> headers;  // By their names in lower case.
  for (QDirIterator entries(folder, filters); entries.hasNext();) {
    const QFileInfo entry = entries.nextFileInfo();
    const QString name = entry.fileName();
    if (entry.isDir()) {
      content.subfolders << name;
    } else if (name.endsWith(".anp", Qt::CaseInsensitive)) {
      headers.insert(name.toLower(), name);
    } else if (name.contains(".ana", Qt::CaseInsensitive)) {
      sample_names << name;
    }
  }

  content.subfolders.sort(Qt::CaseInsensitive);
  sample_names.sort(Qt::CaseInsensitive);
  for (const QString& name : sample_names) {
    const QString exact = name.chopped(kExtensionLength) + ".anp";
    const QStringList found = headers.values(exact.toLower());
    if (!found.isEmpty()) content.pairs.push_back({name, found.contains(exact) ? exact : found.first()});
  }
  return content;
}

}  // namespace qelora::sigsweep
