#pragma once

#include <QPainter>
#include <QWidget>

namespace qelora::activex {

/// How many lamps of a level bar of this size a level lights.
int LitLampCount(QSize bar, double level);

/// Paints a level bar. It is grey when `owner` is disabled.
void PaintLevelBar(QPainter& painter, const QRect& bar, double level, const QWidget& owner);

}  // namespace qelora::activex
