#pragma once

#include <QImage>

#include "activex/glchart/render/curve_columns.h"

namespace qelora::glchart {

/// Turns a model into its picture.
class Renderer {
 public:
  /// Draws a settled model, at its size.
  void Render(const ChartModel& model);

  /// The last picture drawn; null before the first.
  const QImage& Picture() const { return picture_; }

 private:
  QImage picture_;
  CurveColumns columns_;
};

}  // namespace qelora::glchart
