#pragma once

// None of these waits: the worker's results and the host's commands go on arriving while a box is open.

#include <QMessageBox>
#include <functional>

namespace qelora::autolog {

inline constexpr char kProgramTitle[] = "Автономный регистратор";

/// Shows a dialog modally, and deletes it when it is closed.
void OpenOnce(QDialog& dialog);

QMessageBox* Tell(QWidget& parent, QMessageBox::Icon icon, const QString& text);

/// `consent` is Ok, which stands beside Cancel, or Yes, beside No.
QMessageBox* Confirm(QWidget& parent, const QString& question, QMessageBox::StandardButton consent,
                     std::function<void()> act, QMessageBox::Icon icon = QMessageBox::Question);

}  // namespace qelora::autolog
