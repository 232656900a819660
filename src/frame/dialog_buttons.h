#pragma once

#include <QString>

class QDialog;
class QWidget;

namespace qelora::frame {

/// The buttons "apply" and "cancel", which accept and reject the dialog.
QWidget* NewDialogButtons(QDialog& dialog, const QString& apply = "Применить", const QString& cancel = "Отменить");

}  // namespace qelora::frame
