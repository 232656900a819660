#pragma once

#include <QPainter>

/// The tachometer's pictures, drawn around the origin in a square of `kDialSize`.
namespace qelora::activex {

inline constexpr double kDialSize = 218;
inline constexpr int kDialTopNumber = 10;
inline constexpr double kDialSweepDegrees = 260;

/// The rim, the ticks and the numbers.
void DrawDialFace(QPainter& painter);

/// The multiplier above the hub, and the value below it.
void DrawDialTexts(QPainter& painter, const QString& multiplier, const QString& value);

/// The needle, `degrees` clockwise from the mark 0, and the hub over it.
void DrawDialNeedle(QPainter& painter, double degrees);

}  // namespace qelora::activex
