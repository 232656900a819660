#pragma once

#include <QString>
#include <functional>
#include <initializer_list>

class QDialog;
class QKeyEvent;
class QLayout;
class QLineEdit;
class QWidget;

/// What the device manager's dialogs share.
namespace qelora::devhub {

/// The bottom row: the `leading` controls at the left, and at the right "ОК" and "Отмена", named "ok" and "cancel".
/// Enter presses none of the buttons.
QLayout* ButtonRow(QDialog& dialog, std::initializer_list<QWidget*> leading = {});
bool IsEnter(const QKeyEvent& event);

/// A text without a frame that can be copied but not edited.
QLineEdit* ReadOnlyBox(const QString& name, const QString& text = {});
/// For a whole number, which `CTab::CheckNumber` judges.
QLineEdit* CountBox(const QString& name, int value);
/// Lets the user go on typing while the text does not fit, but has `CTab::Check` object to it.
void SetFit(QLineEdit& box, std::function<bool(const QString&)> fits);

QString SaveFailureText(const QString& path);

}  // namespace qelora::devhub
