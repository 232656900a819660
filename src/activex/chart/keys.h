#pragma once

#include <QKeyEvent>

namespace qelora::chart {

/// The key of `event` whatever the keyboard layout: a Russian letter counts as the Latin letter on the same key, so
/// "ф" is `Qt::Key_A`. Every other key is itself.
Qt::Key LayoutIndependentKey(const QKeyEvent& event);

/// The step on the screen that the arrows, W A S D and 2 4 6 8 ask of a cursor; null for any other key.
QPoint CursorDirection(const QKeyEvent& event);

}  // namespace qelora::chart
