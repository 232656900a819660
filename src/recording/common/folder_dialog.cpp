#include "recording/common/folder_dialog.h"

namespace qelora::recording {

FolderDialog::FolderDialog(QWidget* parent, const QString& current)
    : QFileDialog(parent, "Выбор папки файлов сигналов...") {
  setOption(DontUseNativeDialog);
  setFileMode(ExistingFile);
  const QFileInfo folder(QDir::cleanPath(current));
  setDirectory(folder.path());
  selectFile(folder.fileName());
}

void FolderDialog::accept() {
  if (QFileInfo::exists(selectedFiles().value(0))) QDialog::accept();
}

}  // namespace qelora::recording
