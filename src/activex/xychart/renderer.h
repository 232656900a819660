#pragma once

#include <QImage>

#include "activex/xychart/model.h"

/// Both draw a model that has been laid out for the logical size of `picture`, which comes from `chart::FitPicture`
/// and is filled with the background.
namespace qelora::xychart {

/// A time plot or a figure: grid, labels, curve, cursor and read-out.
void DrawFlatView(const Model& model, QImage& picture);

/// A 3-D view in perspective: box, axes and curve.
void DrawSpaceView(const Model& model, QImage& picture);

}  // namespace qelora::xychart
