#pragma once

#include <QImage>
#include <QRect>
#include <algorithm>
#include <cmath>

#include "activex/chart/pixel_canvas.h"
#include "activex/chart/truncate.h"

/// A chart is laid out in its widget's logical pixels, and drawn into a picture that has the screen's own pixels.
/// A QPainter on the picture takes logical coordinates by itself; a `PixelCanvas` takes the picture's.
namespace qelora::chart {

/// Makes `picture` an opaque image for a widget of `size` whose devicePixelRatioF() is `ratio`.
/// True when it had to be replaced: its pixels are then undefined.
bool FitPicture(QImage& picture, QSize size, double ratio);

/// From logical pixels to those of a picture. At a ratio of 1 whole numbers stay as they are.
class PixelScale {
 public:
  explicit PixelScale(const QImage& picture) : ratio_(picture.devicePixelRatio()) {}

  /// The pixel at a logical position, of which a whole number is the middle of a logical pixel. Pass the position
  /// unrounded: the finer pixels are what makes a curve smooth. One far outside the picture stays far outside.
  int Pixel(double position) const { return Truncate(std::floor((position + 0.5) * ratio_)); }
  QPoint Pixel(QPointF position) const { return {Pixel(position.x()), Pixel(position.y())}; }
  /// The logical position at which `pixel` begins.
  double Start(int pixel) const { return pixel / ratio_ - 0.5; }

  double Length(double length) const { return length * ratio_; }
  /// The thickness of a line or the size of a point.
  int Width(int width) const { return std::max(static_cast<int>(Length(width)), 1); }
  /// The pixels that a logical rectangle covers. Rectangles that touch still do.
  QRect Rect(const QRect& rect) const;

 private:
  double ratio_;
};

/// A `PixelCanvas` that takes logical coordinates and widths: for grids, frames, cursors and sparse curves.
class ScaledCanvas {
 public:
  ScaledCanvas(QImage& picture, const QRect& clip) : scale_(picture), canvas_(picture, scale_.Rect(clip)) {}
  explicit ScaledCanvas(QImage& picture) : scale_(picture), canvas_(picture) {}

  void Point(QPointF centre, QRgb color, int size = 1) {
    canvas_.Point(scale_.Pixel(centre), color, scale_.Width(size));
  }
  void Line(QPointF from, QPointF to, QRgb color, int width = 1) {
    canvas_.Line(scale_.Pixel(from), scale_.Pixel(to), color, scale_.Width(width));
  }
  void FillRect(const QRect& rect, QRgb color) { canvas_.FillRect(scale_.Rect(rect), color); }
  /// Fills the outermost `width` pixels of `rect`.
  void Frame(const QRect& rect, QRgb color, int width = 1);

 private:
  PixelScale scale_;
  PixelCanvas canvas_;
};

}  // namespace qelora::chart
