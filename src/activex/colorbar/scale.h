#pragma once

#include <QPainter>
#include <QRect>

#include "activex/chart/scale_step.h"
#include "activex/chart/zones.h"
#include "activex/common/ole_color.h"

namespace qelora::colorbar {

/// The range and the look of a colour scale.
struct Scale {
  double bottom = 0;
  double span = 100;
  int grey = 0;  ///< 1 for white to black in place of the colours.
  activex::OleColor background = 0;
  activex::OleColor ticks = 0;
  activex::OleColor digits = 0;

  void Apply(chart::ScaleStep step);
};

/// The fifths of a scale's height act as the five zones beside a chart's Y axis.
chart::Zone ZoneAt(QSize size, int y);

/// Paints all pixels of a scale of `size`.
void DrawScale(QPainter& painter, const Scale& scale, QSize size);

}  // namespace qelora::colorbar
