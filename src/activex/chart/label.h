#pragma once

#include <QPainter>

namespace qelora::chart {

/// Draws one line in the painter's font and pen, in the vertical middle of `box` and at its left or right side.
/// A text too long for the box is narrowed, so that a scale of fixed width never cuts a digit off.
void DrawLabel(QPainter& painter, const QRect& box, Qt::AlignmentFlag side, const QString& text);

}  // namespace qelora::chart
