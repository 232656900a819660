#include "activex/common/bevel.h"

#include <algorithm>

namespace qelora::activex {
namespace {

constexpr QColor kOutline(0, 0, 0, 96);
constexpr QColor kShade(0, 0, 0, 34);
constexpr QColor kGleam(255, 255, 255, 120);

/// An upright line, in pieces: Qt shares out a taller translucent area among threads, and to wake them takes far longer
/// than to draw the line.
void DrawUpright(QPainter& painter, int x, const QRect& bounds, const QColor& color) {
  constexpr int kPiece = 64;
  for (int y = bounds.top(); y <= bounds.bottom(); y += kPiece) {
    painter.fillRect(x, y, 1, std::min(kPiece, bounds.bottom() + 1 - y), color);
  }
}

/// A line along the given edges of `bounds`; returns what lies inside it. No pixel is shaded twice.
QRect DrawRing(QPainter& painter, QRect bounds, Qt::Edges edges, const QColor& top_left, const QColor& bottom_right) {
  if (edges & Qt::TopEdge) {
    painter.fillRect(bounds.left(), bounds.top(), bounds.width(), 1, top_left);
    bounds.adjust(0, 1, 0, 0);
  }
  if (edges & Qt::BottomEdge) {
    painter.fillRect(bounds.left(), bounds.bottom(), bounds.width(), 1, bottom_right);
    bounds.adjust(0, 0, 0, -1);
  }
  if (edges & Qt::LeftEdge) {
    DrawUpright(painter, bounds.left(), bounds, top_left);
    bounds.adjust(1, 0, 0, 0);
  }
  if (edges & Qt::RightEdge) {
    DrawUpright(painter, bounds.right(), bounds, bottom_right);
    bounds.adjust(0, 0, -1, 0);
  }
  return bounds;
}

}  // namespace

void DrawBevel(QPainter& painter, const QRect& bounds, Relief relief, Qt::Edges edges) {
  const QRect inside = DrawRing(painter, bounds, edges, kOutline, kOutline);
  const bool sunken = relief == Relief::kSunken;
  DrawRing(painter, inside, edges, sunken ? kShade : kGleam, sunken ? kGleam : kShade);
}

}  // namespace qelora::activex
