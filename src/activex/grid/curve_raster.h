#pragma once

#include <QPoint>
#include <vector>

#include "activex/chart/columns.h"
#include "activex/chart/picture.h"
#include "activex/grid/model.h"

namespace qelora::grid {

/// A curve as the rows that it covers in each pixel column of the plot, in the picture's pixels.
struct CurveRaster {
  int first_x = 0;
  std::vector<chart::ColumnSpan> columns;
  /// The samples' places, when they are far enough apart to be marked.
  std::vector<QPoint> markers;
};

/// Replaces `raster`, whose storage is reused, by that of a curve of a settled model. Every sample in the window is
/// visited once; what lies above or below the window runs along its edge, and a gap covers no row.
void Rasterize(const Model& model, int curve, chart::PixelScale scale, CurveRaster& raster);

}  // namespace qelora::grid
