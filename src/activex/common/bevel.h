#pragma once

#include <QPainter>
#include <QRect>

namespace qelora::activex {

enum class Relief { kSunken, kRaised };

/// How far a bevel reaches into its rectangle.
inline constexpr int kBevelWidth = 2;

inline constexpr Qt::Edges kAllEdges = Qt::LeftEdge | Qt::TopEdge | Qt::RightEdge | Qt::BottomEdge;

/// Shades the given edges of `bounds`, over whatever is there, as if lit from the top left. Controls that stand side
/// by side leave out the edges where they meet and so read as one display.
void DrawBevel(QPainter& painter, const QRect& bounds, Relief relief, Qt::Edges edges = kAllEdges);

}  // namespace qelora::activex
