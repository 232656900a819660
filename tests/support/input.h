#pragma once

#include <QApplication>
#include <QContextMenuEvent>
#include <QMenu>
#include <QTest>
#include <QWheelEvent>
#include <cstdlib>

/// The input that Qt Test does not send: wheel turns, drags and choices from a popup list.
namespace qelora::test {

/// All the notches in one event, as a fast turn arrives. Positive notches turn the wheel away from the user.
inline void SpinWheel(QWidget& widget, int notches, const QPointF& position, Qt::KeyboardModifiers modifiers = {}) {
  QWheelEvent event(position, widget.mapToGlobal(position), {}, {0, notches * QWheelEvent::DefaultDeltasPerStep}, {},
                    modifiers, Qt::NoScrollPhase, false);
  QApplication::sendEvent(&widget, &event);
}

/// One event for each notch.
inline void TurnWheel(QWidget& widget, int notches, const QPointF& position = {1, 1},
                      Qt::KeyboardModifiers modifiers = {}) {
  for (int notch = 0; notch < std::abs(notches); ++notch) SpinWheel(widget, notches > 0 ? 1 : -1, position, modifiers);
}

inline void MoveMouse(QWidget& widget, const QPointF& position, Qt::MouseButtons held = {}) {
  QMouseEvent event(QEvent::MouseMove, position, widget.mapToGlobal(position), Qt::NoButton, held, {});
  QApplication::sendEvent(&widget, &event);
}

/// Presses the left button in the middle of `widget` and releases it at `target`.
inline void DragTo(QWidget& widget, const QPoint& target) {
  QTest::mousePress(&widget, Qt::LeftButton);
  MoveMouse(widget, target, Qt::LeftButton);
  QTest::mouseRelease(&widget, Qt::LeftButton, {}, target);
}

inline void RequestContextMenu(QWidget& widget) {
  const QPoint position = widget.rect().center();
  QContextMenuEvent event(QContextMenuEvent::Mouse, position, widget.mapToGlobal(position));
  QApplication::sendEvent(&widget, &event);
}

/// The popup menu that is open, or null.
inline QMenu* OpenMenu() {
  return qobject_cast<QMenu*>(QApplication::activePopupWidget());
}

/// The entries of the open menu, each marked one with a leading "*".
inline QStringList MenuEntries() {
  QStringList entries;
  if (const QMenu* menu = OpenMenu()) {
    for (const QAction* action : menu->actions()) entries << (action->isChecked() ? "*" : "") + action->text();
  }
  return entries;
}

/// False when no menu is open or it has no such entry.
[[nodiscard]] inline bool ChooseMenuEntry(int index) {
  QMenu* menu = OpenMenu();
  if (!menu || index >= menu->actions().size()) return false;
  menu->setActiveAction(menu->actions()[index]);
  QTest::keyClick(menu, Qt::Key_Return);
  return true;
}

}  // namespace qelora::test
