#pragma once

#include <QLineF>
#include <QPainter>
#include <span>
#include <vector>

#include "activex/spectrogram/cell_axis.h"

namespace qelora::activex {

struct ScaleMark {
  double fraction;  ///< 0 to 1 along the scale.
  QString label;
};
using ScaleMarks = std::vector<ScaleMark>;

/// Round values from `start` over `span`, for a scale of the given length.
ScaleMarks RangeMarks(double start, double span, int length_px);

/// The same for the view of an axis. With a `table` of the cells' own values, every few cells are marked instead.
ScaleMarks AxisMarks(const CellAxis& axis, int length_px, std::span<const float> table = {});

/// The room that the marks and their labels take beside an upright scale.
int ScaleWidth(const ScaleMarks& marks);

/// The room that they take under a lying one.
inline constexpr int kScaleHeight = 21;

/// Draws marks and labels on one `side` (left, right or bottom) of `line`, with the painter's pen. Labels that would
/// touch each other or leave `room` are left out.
void DrawScale(QPainter& painter, const QLineF& line, Qt::Edge side, const ScaleMarks& marks, const QRectF& room);

}  // namespace qelora::activex
