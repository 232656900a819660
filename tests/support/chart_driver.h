#pragma once

#include <QApplication>
#include <QImage>
#include <QMouseEvent>
#include <QWheelEvent>
#include <QWidget>

/// The input that Qt Test does not make, and ways to judge a picture. For tests that use widgets.
namespace qelora::test {

/// Turns the wheel over `position`; positive is away from the user.
inline void TurnWheel(QWidget& widget, QPoint position, int notches, Qt::KeyboardModifiers modifiers = {}) {
  QWheelEvent event(position, widget.mapToGlobal(position), {}, {0, notches * QWheelEvent::DefaultDeltasPerStep}, {},
                    modifiers, Qt::NoScrollPhase, false);
  QApplication::sendEvent(&widget, &event);
}

/// Moves the mouse to `position` with `buttons` held.
inline void DragTo(QWidget& widget, QPoint position, Qt::MouseButtons buttons = Qt::LeftButton) {
  QMouseEvent event(QEvent::MouseMove, position, widget.mapToGlobal(position), Qt::NoButton, buttons, {});
  QApplication::sendEvent(&widget, &event);
}

inline bool IsRed(QRgb pixel) {
  return qRed(pixel) > 150 && qGreen(pixel) < 100 && qBlue(pixel) < 100;
}

/// The smallest rectangle around the red pixels within `area`, by default the whole picture; null when there are none.
inline QRect RedBounds(const QImage& picture, QRect area = {}) {
  area = area.isNull() ? picture.rect() : area & picture.rect();
  QRect bounds;
  for (int y = area.top(); y <= area.bottom(); ++y) {
    for (int x = area.left(); x <= area.right(); ++x) {
      if (IsRed(picture.pixel(x, y))) bounds |= QRect(x, y, 1, 1);
    }
  }
  return bounds;
}

}  // namespace qelora::test
