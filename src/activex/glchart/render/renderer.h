#pragma once

#include <QImage>

#include "activex/glchart/render/curve_columns.h"

namespace qelora::glchart {

/// Turns a model into its picture.
class Renderer {
 public:
  /// Draws a settled model, at its size, for a screen with `pixel_ratio` pixels to a logical one.
  void Render(const ChartModel& model, double pixel_ratio);

  /// The last picture drawn; null before the first.
  const QImage& Picture() const { return picture_; }

 private:
  QImage picture_;
  CurveColumns columns_;
};

}  // namespace qelora::glchart
