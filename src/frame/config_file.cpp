#include "frame/config_file.h"

#include <QMessageBox>

#include "frame/completing_dialog.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::frame {
namespace {

QString AskBareName(QWidget* parent, const ConfigFileKind& kind, QFileDialog::AcceptMode mode) {
  CompletingDialog dialog(parent, kind.title, pathctl::ConfigPath({}), kind.filter);
  dialog.setAcceptMode(mode);
  dialog.setFileMode(mode == QFileDialog::AcceptOpen ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
  dialog.setDefaultSuffix(kind.suffix);
  // It would ask about the folder that it shows, which need not be the one that is written to.
  dialog.setOption(QFileDialog::DontConfirmOverwrite);
  return dialog.exec() == QDialog::Accepted ? platform::BareName(dialog.selectedFiles().value(0)) : QString();
}

/// Enter gives the `usual` answer.
bool Ask(QWidget* parent, const QString& title, const QString& question, QMessageBox::StandardButton usual) {
  return QMessageBox::question(parent, title, question, QMessageBox::Ok | QMessageBox::Cancel, usual) ==
         QMessageBox::Ok;
}

}  // namespace

QString AskConfigFileToOpen(QWidget* parent, const ConfigFileKind& kind) {
  return AskBareName(parent, kind, QFileDialog::AcceptOpen);
}

QString AskConfigFileToSave(QWidget* parent, const ConfigFileKind& kind) {
  const QString name = AskBareName(parent, kind, QFileDialog::AcceptSave);
  if (name.isEmpty()) return {};
  const QString path = pathctl::ConfigPath(name);
  const bool agrees = QFileInfo::exists(path)
                          ? Confirm(parent, kind.title, "Файл " + path + " уже существует.\nЗаменить его?")
                          : Ask(parent, kind.title, "Файл " + path + " не существует.\nСоздать его?", QMessageBox::Ok);
  return agrees ? name : QString();
}

bool Confirm(QWidget* parent, const QString& title, const QString& question) {
  return Ask(parent, title, question, QMessageBox::Cancel);
}

}  // namespace qelora::frame
