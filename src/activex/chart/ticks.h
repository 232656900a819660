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

/// The power of ten at or below `span / divisions`; for a quotient of exactly 0.1, 0.01, ... the next one down.
/// Returns 0 for a span that is not positive and finite.
double DecadeStep(double span, int divisions);

/// Ten to the integer part of log10(`span / divisions`): as `DecadeStep` for a quotient of 1 or more, and the power
/// of ten at or above a smaller one.
double TruncatedDecadeStep(double span, int divisions);

/// The multiples of `step` from `start` to `start + span`, both ends included, in rising order. They are counted from
/// the window, so one far from zero has its ticks too. Empty when an argument is not finite, `span` or `step` is not
/// positive, or there would be more than 10000.
std::vector<double> Ticks(double start, double span, double step);

/// A tick that is drawn as a line of `width` pixels.
struct RuledTick {
  double value;
  int width;
};

/// The ticks of `step` as thin lines, followed by every fifth of them once more as a thick one.
std::vector<RuledTick> RuledTicks(double start, double span, double step);

/// A tick's value as "%g" writes it, with more than six digits where ticks `step` apart would else read the same.
QString TickLabel(double value, double step);

/// The label of a point's own X coordinate: four digits, in thousands with a "k" from 1000 on (" 1.5k").
QString CoordinateLabel(double value);

}  // namespace qelora::chart
