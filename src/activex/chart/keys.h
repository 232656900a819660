#pragma once

#include <QKeyEvent>

namespace qelora::chart {

/// The key of `event` whatever the keyboard layout: a Russian letter counts as the Latin letter on the same key, so
/// "ф" is `Qt::Key_A`. Every other key is itself.
Qt::Key LayoutIndependentKey(const QKeyEvent& event);

}  // namespace qelora::chart
