#include "activex/chart/ticks.h"

#include <algorithm>
#include <cmath>

namespace qelora::chart {
namespace {

constexpr int kPixelsPerDivision = 50;
constexpr int kFewestDivisions = 4;
constexpr double kMaxTicks = 10000;
/// The share of a step by which rounding may put a tick outside its window.
constexpr double kEdgeTolerance = 1e-9;

bool IsPositive(double value) {
  return std::isfinite(value) && value > 0;
}

/// The power of ten at or below `span / divisions`; for a quotient of exactly 0.1, 0.01, ... the next one down.
double DecadeStep(double span, int divisions) {
  if (!IsPositive(span / divisions)) return 0;
  const double exponent = std::log10(span / divisions);
  return std::pow(10.0, std::trunc(exponent) - (exponent < 0 ? 1 : 0));
}

}  // namespace

int Divisions(int length_px, int at_least) {
  return std::max(length_px / kPixelsPerDivision, at_least);
}

double NiceStep(double span, int divisions, int tie_factor) {
  const double decade = DecadeStep(span, divisions);
  if (decade == 0) return 0;
  const double mantissa = span / divisions / decade * (1 + 1e-14);
  if (mantissa < 2) return 2 * decade;
  if (mantissa < 5) return 5 * decade;
  return (mantissa < 10 ? 10 : tie_factor) * decade;
}

double TruncatedDecadeStep(double span, int divisions) {
  if (!IsPositive(span / divisions)) return 0;
  return std::pow(10.0, std::trunc(std::log10(span / divisions)));
}

double FineStep(double span, int length_px) {
  const double step = DecadeStep(span, Divisions(length_px, kFewestDivisions));
  return step / span * length_px > kLeastLineDistance ? step : 0;
}

std::vector<double> Ticks(double start, double span, double step) {
  if (!IsPositive(span) || !IsPositive(step)) return {};
  const double first = std::ceil(start / step - kEdgeTolerance);
  const double count = std::floor((start + span) / step + kEdgeTolerance) - first + 1;
  if (!(count >= 1 && count <= kMaxTicks)) return {};
  std::vector<double> ticks(static_cast<std::size_t>(count));
  for (std::size_t i = 0; i < ticks.size(); ++i) ticks[i] = (first + static_cast<double>(i)) * step;
  return ticks;
}

std::vector<RuledTick> RuledTicks(double start, double span, int length_px) {
  const double thick_step = 5 * DecadeStep(span, Divisions(length_px, kFewestDivisions));
  std::vector<RuledTick> ticks;
  for (const double value : Ticks(start, span, FineStep(span, length_px))) ticks.push_back({value, 1});
  for (const double value : Ticks(start, span, thick_step)) ticks.push_back({value, 2});
  return ticks;
}

QString TickLabel(double value, double step) {
  constexpr double kUsualDigits = 6;
  constexpr double kMostDigits = 15;
  double digits = kUsualDigits;
  if (IsPositive(std::abs(value)) && IsPositive(step)) {
    const double needed = std::floor(std::log10(std::abs(value))) - std::floor(std::log10(step) + kEdgeTolerance) + 1;
    digits = std::clamp(needed, kUsualDigits, kMostDigits);
  }
  return QString::number(value, 'g', static_cast<int>(digits));
}

QString CoordinateLabel(double value) {
  return value >= 1000 ? QString::asprintf("%4.4gk", value / 1000) : QString::asprintf("%4.4g", value);
}

}  // namespace qelora::chart
