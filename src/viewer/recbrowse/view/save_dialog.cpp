#include "viewer/recbrowse/view/save_dialog.h"

#include <QFileDialog>
#include <QMessageBox>

namespace qelora::recbrowse {

std::optional<QString> AskSavePath(QWidget* parent, const SaveDialog& options) {
  QFileDialog dialog(parent, options.title, options.folder);
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  dialog.setOption(QFileDialog::HideNameFilterDetails);
  dialog.setNameFilters(options.filters);
  dialog.setDefaultSuffix(options.extensions.front());
  dialog.selectFile(options.name);
  if (dialog.exec() != QDialog::Accepted) return std::nullopt;
  const QString chosen = dialog.selectedFiles().value(0);
  if (options.extensions.contains(QFileInfo(chosen).suffix(), Qt::CaseInsensitive)) return chosen;

  // The dialog has not seen this name.
  const QFileInfo file(chosen + '.' + options.extensions.front());
  const QString question = QFileDialog::tr("%1 already exists.\nDo you want to replace it?").arg(file.fileName());
  if (file.exists() && QMessageBox::question(parent, options.title, question) != QMessageBox::Yes) return std::nullopt;
  return file.filePath();
}

}  // namespace qelora::recbrowse
