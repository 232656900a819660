#include "recording/reader/folder_dialog.h"

#include <QFileDialog>

#include "recording/reader/record.h"

namespace qelora::reader {
namespace {

/// A double click enters a folder; the button takes it.
class FolderOrFileDialog : public QFileDialog {
 public:
  using QFileDialog::QFileDialog;

  void accept() override {
    if (QFileInfo::exists(selectedFiles().value(0))) QDialog::accept();
  }
};

}  // namespace

std::optional<QString> AskForRecordFolder(QWidget* parent, const QString& current) {
  FolderOrFileDialog dialog(parent, "Выбор папки файлов сигналов...");
  dialog.setOption(QFileDialog::DontUseNativeDialog);
  dialog.setFileMode(QFileDialog::ExistingFile);
  const QFileInfo folder(QDir::cleanPath(current));
  dialog.setDirectory(folder.path());
  dialog.selectFile(folder.fileName());
  if (dialog.exec() != QDialog::Accepted) return std::nullopt;
  return FolderOf(dialog.selectedFiles().value(0));
}

}  // namespace qelora::reader
