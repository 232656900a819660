#pragma once

#include <QPainter>

#include "activex/chart/picture.h"
#include "activex/polar/curve.h"
#include "activex/polar/disc.h"

/// The layers of the plot, from the back to the front.
namespace qelora::polar {

inline constexpr QRgb kScaleColour = qRgb(190, 190, 190);
inline constexpr QRgb kLabelColour = qRgb(70, 70, 70);
inline constexpr QRgb kWheelColour = qRgb(0, 150, 0);
inline constexpr QRgb kCursorColour = qRgb(32, 32, 192);
inline constexpr QRgb kCurveColour = qRgb(192, 32, 32);

/// The circles and the rays.
void DrawScale(chart::ScaledCanvas& canvas, const Disc& disc);
/// The outline of a toothed wheel just inside the rim, with the middle of a tooth at 0°.
void DrawWheel(chart::ScaledCanvas& canvas, const Disc& disc, int teeth);
/// `ratio` is that of the picture's pixels to the logical ones.
void DrawCurve(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve, double ratio);
void DrawCursor(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve, std::size_t point);
/// The values of the circles, and outside the rim the angles of the rays.
void DrawLabels(QPainter& painter, const Disc& disc);

/// The room that the angles need on each side of the disc.
QSize LabelMargin(const QFontMetrics& metrics);

}  // namespace qelora::polar
