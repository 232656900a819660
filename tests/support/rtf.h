#pragma once

#include <QDir>
#include <QImage>
#include <QTemporaryDir>
#include <QTextDocumentFragment>
#include <stdexcept>

#include "support/process.h"

namespace qelora::test {

struct RtfContent {
  QString text;
  QList<QImage> pictures;
};

/// What `unrtf` makes of a document. Throws when it refuses it.
inline RtfContent ReadRtf(const QString& path) {
  const QTemporaryDir folder;  // It leaves the pictures in its working folder.
  Process unrtf("/usr/bin/env", {"--chdir", folder.path(), "unrtf", "--html", path});
  if (unrtf.WaitForExit() != 0) throw std::runtime_error("unrtf refuses " + path.toStdString());
  RtfContent content{QTextDocumentFragment::fromHtml(unrtf.ReadAll()).toPlainText(), {}};
  for (const QFileInfo& file : QDir(folder.path()).entryInfoList(QDir::Files))
    content.pictures << QImage(file.filePath());
  return content;
}

}  // namespace qelora::test
