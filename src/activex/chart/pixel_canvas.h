#pragma once

#include <QImage>
#include <QLine>
#include <QPoint>
#include <QRect>
#include <QRgb>
#include <optional>
#include <span>

#include "activex/chart/columns.h"
#include "activex/chart/image_pixels.h"

namespace qelora::chart {

/// The part of a line that lies in `box` (Liang and Barsky).
std::optional<QLine> ClipLine(QPointF from, QPointF to, const QRect& box);

/// Draws straight into the pixels of an image, without anti-aliasing: many times faster than QPainter for dense curves.
///
/// Everything is clipped, so any int is a valid coordinate, and both ends of a line are drawn. A colour whose alpha is
/// below 255 is blended over the picture. A QPainter may be open on the same image meanwhile.
class PixelCanvas {
 public:
  /// `image` is opaque, has 32 bits per pixel (Format_RGB32), and is neither copied nor replaced while the canvas
  /// lives.
  PixelCanvas(QImage& image, const QRect& clip);
  explicit PixelCanvas(QImage& image) : PixelCanvas(image, image.rect()) {}

  /// A square of `size` pixels around `centre`.
  void Point(QPoint centre, QRgb color, int size = 1);

  /// A straight line, `width` pixels thick across its main direction.
  void Line(QPoint from, QPoint to, QRgb color, int width = 1);

  void FillRect(const QRect& rect, QRgb color);

  /// One vertical line per entry, in adjacent pixel columns from `first_x` on: the raster of a dense curve.
  /// Much faster than as many calls of Line, because it writes the image row by row.
  void FillColumns(int first_x, std::span<const ColumnSpan> columns, QRgb color);

 private:
  bool Contains(QPoint point) const;
  void ThinLine(QPoint from, QPoint to, QRgb color);

  ImagePixels pixels_;
  QRect clip_;
};

}  // namespace qelora::chart
