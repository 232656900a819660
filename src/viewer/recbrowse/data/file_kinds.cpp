#include "viewer/recbrowse/data/file_kinds.h"

#include <QDir>
#include <QFileInfo>

namespace qelora::recbrowse {

FileKind KindOf(const QString& path) {
  const QString extension = QFileInfo(path).suffix().toLower();
  if (extension == "dtu" || extension == "dtn") return FileKind::kTable;
  if (extension == "gru" || extension == "grn") return FileKind::kSpectrogram;
  if (extension == "anp" || extension == "ana") return FileKind::kSignal;
  return FileKind::kUnknown;
}

QString SiblingFile(const QString& path, const QString& extension) {
  const QFileInfo file(path);
  if (file.suffix().toLower() == extension) return path;
  const QString name = file.completeBaseName() + '.' + extension;
  const QDir folder = file.dir();
  if (!folder.exists(name)) {
    for (const QString& other : folder.entryList(QDir::Files, QDir::Name)) {
      if (other.compare(name, Qt::CaseInsensitive) == 0) return folder.filePath(other);
    }
  }
  return folder.filePath(name);
}

QString DocumentPath(const QString& path) {
  return QFileInfo(KindOf(path) == FileKind::kSignal ? SiblingFile(path, "anp") : path).absoluteFilePath();
}

QString FileStamp(const QString& path) {
  QStringList stamp;
  for (const QString& part : {path, KindOf(path) == FileKind::kSignal ? SiblingFile(path, "ana") : QString()}) {
    const QFileInfo file(part);
    stamp << file.lastModified().toString(Qt::ISODateWithMs) << QString::number(file.size());
  }
  return stamp.join(' ');
}

}  // namespace qelora::recbrowse
