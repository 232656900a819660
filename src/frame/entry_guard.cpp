#include "frame/entry_guard.h"

#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPointer>
#include <optional>

#include "activex/common/number_entry.h"
#include "frame/message_box.h"

namespace qelora::frame {
namespace {

constexpr char kIsHeld[] = "isHeldForEntry";

QPointer<QMessageBox> open_message;

/// The text in a box that would give way if the entry ended now.
std::optional<QString> RefusedText(const QWidget* box) {
  const bool has_edit = qobject_cast<const QAbstractSpinBox*>(box) || qobject_cast<const QComboBox*>(box);
  const auto* edit = has_edit ? box->findChild<QLineEdit*>() : qobject_cast<const QLineEdit*>(box);
  if (!edit) return std::nullopt;
  const bool is_refused = qobject_cast<const QAbstractSpinBox*>(box) ? edit->isModified() && !edit->hasAcceptableInput()
                                                                     : activex::WillGiveWay(*edit);
  return is_refused ? std::optional(edit->text()) : std::nullopt;
}

void Tell(QWidget* window, const QString& refused) {
  delete open_message;
  QMessageBox* const message =
      NewMessageBox(QMessageBox::Warning, window, "Недопустимое значение: " + refused + "\nОсталось прежнее.");
  open_message = message;
  // The focus may just be on its way to another window.
  QMetaObject::invokeMethod(message, &QDialog::open, Qt::QueuedConnection);
}

bool RefuseEntryIn(QWidget* box) {
  const std::optional<QString> text = RefusedText(box);
  if (!text) return false;
  QWidget* window = box->window();
  box->clearFocus();
  if (window->windowType() == Qt::Popup) {
    // It would keep the mouse from the message.
    window->close();
    window = window->parentWidget()->window();
  }
  Tell(window, *text);
  return true;
}

bool IsInDialog(const QWidget& box) {
  const QWidget& window = *box.window();
  return window.parentWidget() || window.property(kIsHeld).toBool();
}

bool IsHeld(const QWidget& control) {
  const auto* button = qobject_cast<const QAbstractButton*>(&control);
  return button && button->property(kIsHeld).toBool() && !button->isChecked();
}

bool EndsEntry(const QKeyEvent& event) {
  const int key = event.key();
  return key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Tab || key == Qt::Key_Backtab;
}

}  // namespace

bool RefuseEntry() {
  const bool is_untold = open_message && !open_message->isVisible();
  return is_untold || RefuseEntryIn(QApplication::focusWidget());
}

void EntryGuard::Hold(QAbstractButton& button) {
  button.setProperty(kIsHeld, true);
}

void EntryGuard::HoldWindow(QWidget& window) {
  window.setProperty(kIsHeld, true);
}

bool EntryGuard::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::FocusOut && static_cast<QFocusEvent*>(event)->reason() == Qt::ActiveWindowFocusReason) {
    // The click may be on "Старт" in another window, which gets it only after the entry has ended.
    auto* box = qobject_cast<QWidget*>(watched);
    const std::optional<QString> text = RefusedText(box);
    if (text && IsInDialog(*box)) Tell(box->window(), *text);
    return false;
  }
  // Only the native window gets the event before the box loses the focus, and with it the text.
  QWidget* const box = watched->isWindowType() ? QApplication::focusWidget() : nullptr;
  if (!box) return false;
  if (event->type() == QEvent::KeyPress) return EndsEntry(*static_cast<QKeyEvent*>(event)) && RefuseEntryIn(box);
  if (event->type() != QEvent::MouseButtonPress) return false;
  const QPoint place = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
  const QWidget& window = *box->window();
  if (window.windowType() == Qt::Popup && !window.geometry().contains(place)) return RefuseEntryIn(box);
  const QWidget* target = QApplication::widgetAt(place);
  if (!target || target->window() != &window || target == box || box->isAncestorOf(target)) return false;
  return (IsInDialog(*box) || IsHeld(*target)) && RefuseEntryIn(box);
}

}  // namespace qelora::frame
