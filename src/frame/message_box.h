#pragma once

#include <QMessageBox>

namespace qelora::frame {

/// A box with the caption of its parent's window, for a caller that need not wait: `show` or `open` it. It deletes
/// itself when it is closed.
inline QMessageBox* NewMessageBox(QMessageBox::Icon icon, QWidget* parent, const QString& text) {
  auto* box = new QMessageBox(icon, parent->window()->windowTitle(), text, QMessageBox::Ok, parent);
  box->setAttribute(Qt::WA_DeleteOnClose);
  return box;
}

/// Asks whether to save changed work before it is left: Save, Discard or Cancel.
inline QMessageBox::StandardButton AskToSave(QWidget* parent, const QString& name) {
  return QMessageBox::question(parent, parent->window()->windowTitle(), QString("Сохранить изменения в %1?").arg(name),
                               QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
}

}  // namespace qelora::frame
