#pragma once

#include <QImage>
#include <QString>
#include <vector>

#include "activex/grid/axes.h"
#include "activex/grid/curve_raster.h"
#include "activex/grid/model.h"

namespace qelora::grid {

/// Paints each frame of a grid over the one before, which shows through as the afterglow.
class Renderer {
 public:
  Renderer();

  /// The plot area that leaves room for the labels and the read-out of a settled model in a picture of `size`.
  QRect LayOut(const Model& model, QSize size);

  /// Paints the next frame of a model that has been laid out, for a screen of `pixel_ratio`. A new size or ratio starts
  /// from an empty picture.
  void Render(const Model& model, QSize size, double pixel_ratio);

  /// The latest frame; null before the first.
  const QImage& picture() const { return picture_; }

 private:
  struct PlacedText {
    QString text;
    activex::OleColor color;
    int x;
    int row;
  };

  std::vector<PlacedText> PlaceReadout(const Model& model, int plot_width) const;
  void Wash(const Model& model, QSize size);
  void DrawCursor(const Model& model);
  void DrawCurve(const Model& model, int curve, QPainter& painter);
  void DrawReadout(const Model& model, QPainter& painter) const;

  Fonts fonts_;
  int line_height_;
  int left_margin_;
  QImage picture_;
  CurveRaster raster_;
};

}  // namespace qelora::grid
