#pragma once

#include <QString>
#include <vector>

namespace qelora::chart {

/// How many divisions a scale of `length_px` aims at: one for every 50 pixels, and at least `at_least`.
int Divisions(int length_px, int at_least);

/// The smallest of 2, 5 and 10 times a power of ten that exceeds `span / divisions`.
///
/// When that quotient is exactly 0.1, 0.01, ... the step is `tie_factor` tenths of it. The charts differ there:
/// 10 gives the quotient itself, and 5, 2 or 1 a finer step. Returns 0 for a span that is not positive and finite.
double NiceStep(double span, int divisions, int tie_factor);

/// Ten to the integer part of log10(`span / divisions`): the power of ten at or below a quotient of 1 or more, and the
/// one at or above a smaller one. Returns 0 for a span that is not positive and finite.
double TruncatedDecadeStep(double span, int divisions);

/// Grid lines that do not stand further apart than this, in pixels, would hide the curve.
inline constexpr double kLeastLineDistance = 4;

/// The step of the fine lines on a linear scale of `length_px`: a power of ten, so 1 to 10 lines for each division.
/// Returns 0 where they would stand too close, and for a span that is not positive and finite.
double FineStep(double span, int length_px);

/// The multiples of `step` from `start` to `start + span`, both ends included, in rising order. They are counted from
/// the window, so one far from zero has its ticks too. Empty when an argument is not finite, `span` or `step` is not
/// positive, or there would be more than 10000.
std::vector<double> Ticks(double start, double span, double step);

/// A tick that is drawn as a line of `width` pixels.
struct RuledTick {
  double value;
  int width;
};

/// The fine lines of a linear scale of `length_px`, followed by a thick one in the place of every fifth.
std::vector<RuledTick> RuledTicks(double start, double span, int length_px);

/// A tick's value as "%g" writes it, with more than six digits where ticks `step` apart would else read the same.
QString TickLabel(double value, double step);

/// The label of a point's own X coordinate: four digits, in thousands with a "k" from 1000 on (" 1.5k").
QString CoordinateLabel(double value);

}  // namespace qelora::chart
