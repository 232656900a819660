#pragma once

#include <QImage>
#include <QRect>
#include <vector>
#include "activex/chart/image_pixels.h"

namespace qelora::xychart {

/// Draws opaque lines into a part of an RGB32 picture, where the nearer hides the farther whichever comes first.
class DepthCanvas {
 public:
  struct Vertex {
    QPoint pixel;
    float nearness;  ///< One over the depth, which unlike the depth runs evenly along a line in perspective.
  };

  /// `viewport` lies inside the picture.
  DepthCanvas(QImage& picture, const QRect& viewport);

  /// `width` pixels thick across its main direction. The ends may lie anywhere.
  void Line(Vertex from, Vertex to, QRgb color, int width);

 private:
  void Plot(QPoint pixel, float nearness, QRgb color);

  chart::ImagePixels pixels_;
  QRect viewport_;
  std::vector<float> nearest_;  ///< By pixel of the viewport; 0 where nothing is drawn.
};

}  // namespace qelora::xychart
