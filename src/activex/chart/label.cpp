#include "activex/chart/label.h"

#include <algorithm>

namespace qelora::chart {

void DrawLabel(QPainter& painter, const QRect& box, Qt::AlignmentFlag side, const QString& text) {
  if (box.isEmpty() || text.isEmpty()) return;
  const QFontMetrics metrics = painter.fontMetrics();
  const int natural_width = std::max(metrics.horizontalAdvance(text), 1);
  const int width = std::min(natural_width, box.width());
  painter.save();
  painter.translate(side == Qt::AlignRight ? box.right() + 1 - width : box.left(),
                    box.top() + (box.height() - metrics.height()) / 2 + metrics.ascent());
  painter.scale(static_cast<double>(width) / natural_width, 1);
  painter.drawText(0, 0, text);
  painter.restore();
}

}  // namespace qelora::chart
