#include "recording/common/folder_dialog.h"

#include <QLineEdit>

namespace qelora::recording {

FolderDialog::FolderDialog(QWidget* parent, const QString& current)
    : QFileDialog(parent, "Выбор папки файлов сигналов...") {
  setFileMode(ExistingFile);
  const QFileInfo folder(QDir::cleanPath(current));
  setDirectory(folder.path());
  selectFile(folder.fileName());
  // The name of the folder before would stay, which is missing there and disables the button.
  auto* name = findChild<QLineEdit*>("fileNameEdit");
  connect(this, &QFileDialog::directoryEntered, name, [name] { name->setText("."); });
}

void FolderDialog::accept() {
  if (QFileInfo::exists(selectedFiles().value(0))) QDialog::accept();
}

}  // namespace qelora::recording
