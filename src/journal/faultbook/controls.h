#pragma once

#include <QIcon>
#include <QMessageBox>
#include <QPushButton>

/// What both windows are made of.
namespace qelora::faultbook {

/// A button that Enter does not press.
QPushButton* NewButton(const char* name, const QString& text, const QIcon& icon = {});

QPushButton* NewSendButton();

/// Shows a modal message box without waiting for it. The box deletes itself.
QMessageBox* OpenMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& text,
                            QMessageBox::StandardButtons buttons = QMessageBox::Ok);

}  // namespace qelora::faultbook
