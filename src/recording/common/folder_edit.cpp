#include "recording/common/folder_edit.h"

namespace qelora::recording {

QString CompactPath(const QString& path, int width, const QFontMetrics& metrics) {
  const qsizetype root = path.startsWith('/') ? 1 : 0;
  QString text = path;
  for (qsizetype kept = root; metrics.horizontalAdvance(text) > width;) {
    kept = path.indexOf('/', kept) + 1;
    if (kept == 0 || kept == path.size()) break;
    text = path.left(root) + ".../" + path.mid(kept);
  }
  return text;
}

FolderEdit::FolderEdit(QWidget* parent) : QLineEdit(parent) {
  setReadOnly(true);
}

void FolderEdit::SetFolder(const QString& folder) {
  folder_ = folder;
  setToolTip(folder);
  ShowFolder();
}

void FolderEdit::resizeEvent(QResizeEvent* event) {
  QLineEdit::resizeEvent(event);
  ShowFolder();
}

void FolderEdit::ShowFolder() {
  constexpr int kFrameAndMargins = 10;
  setText(CompactPath(folder_, width() - kFrameAndMargins, fontMetrics()));
}

}  // namespace qelora::recording
