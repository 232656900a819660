#pragma once

#include <QImage>
#include <optional>

#include "activex/spectrogram/level_scale.h"
#include "activex/spectrogram/peak_grid.h"

namespace qelora::activex {

/// The levels as a solid landscape, seen from the front and above: the newest row is in front, and older ones recede
/// up and to the right. All measures are device pixels.
///
/// It is built from one slice for each pixel of depth, front to back, and each slice paints only what rises above the
/// slices before it. So no pixel is painted twice, however many cells there are.
struct Surface {
  int width;   ///< Along X.
  int height;  ///< Of the level range.
  int rise;    ///< How far the back stands above the front; also the number of slices.
  int skew;    ///< How far it stands to the right. No more than `rise`, or thin ridges would fall apart.

  QSize ImageSize() const { return {width + skew, height + rise}; }
  /// The size at which the `PeakGrid` is to be laid.
  QSize GridSize() const { return {width, rise}; }

  /// Paints over the whole of `image`, leaving the sky transparent. The crest of grid line `marked_line` stands out in
  /// `mark_color`.
  void Paint(QImage& image, PeakGrid& peaks, const LevelScale& scale, int marked_line, QRgb mark_color) const;

  /// Column and row of the cell that is seen at a pixel of the image.
  std::optional<QPoint> CellAt(QPoint pixel, PeakGrid& peaks, const LevelScale& scale) const;

 private:
  /// The pixel of a slice's lower left corner.
  QPoint Foot(int slice) const { return {slice * skew / rise, height + rise - 1 - slice}; }
  int LineOf(int slice) const { return rise - 1 - slice; }
  int PixelsOf(float fraction) const { return static_cast<int>(fraction * static_cast<float>(height)); }
};

}  // namespace qelora::activex
