#include "viewer/recbrowse/data/graph_axes.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>
#include <map>

#include "platform/numbers.h"

namespace qelora::recbrowse {
namespace {

constexpr int kFewestCurvePoints = 3;
/// Twice the rounding of a number that was written with six digits.
constexpr double kWrittenPrecision = 1e-5;

/// A prefix has a unit behind it: the "м" of "м/с" is none.
double PrefixFactor(const QString& unit) {
  static const QRegularExpression kPrefixed(R"(^\s*(мк|м|к|М)\p{L})");
  const QString prefix = kPrefixed.match(unit).captured(1);
  return prefix == "мк" ? 1e-6 : prefix == "м" ? 1e-3 : prefix == "к" ? 1e3 : prefix == "М" ? 1e6 : 1;
}

LevelAxis DecibelAxis(const QString& unit) {
  static const QRegularExpression kReferenced(R"(дБ\s*\(\s*(-?[\d.,]+(?:[eE][-+]?\d+)?)([^),]*)(?:\)|$))");
  const auto match = kReferenced.match(unit);
  if (!match.hasMatch()) return {unit};
  LevelAxis axis{"дБ(" + match.captured(2) + ')'};
  const double reference = platform::ParseNumber(match.captured(1)).value_or(0) * PrefixFactor(match.captured(2));
  if (reference > 0) axis.reference = reference;
  return axis;
}

/// Of the first rows of a numeric X, as exactly as files hold them.
std::optional<Ramp> EvenSteps(const ResultData& data, int count) {
  if (data.x_axis_type != XAxisType::kUniform || count < 2) return std::nullopt;
  const Series<float>& x = data.FindColumn(kXColumn)->values;
  if (x.AsRamp()) return x.AsRamp();
  const Ramp ramp{x[0], (x[count - 1] - x[0]) / (count - 1), count};
  if (!(ramp.step > 0 && std::isfinite(ramp.step))) return std::nullopt;
  for (int row = 0; row < count; ++row) {
    const double even = ramp.first + row * ramp.step;
    if (!(std::abs(x[row] - even) <= std::max(ramp.step / 4, kWrittenPrecision * std::abs(even)))) return std::nullopt;
  }
  return ramp;
}

}  // namespace

int GraphPointCount(const ResultData& data) {
  const int count = data.Length(kXColumn);
  return count >= (data.HasDates() ? 2 : kFewestCurvePoints) && data.ColumnLimit() > kXColumn + 1 ? count : 0;
}

std::optional<Ramp> UniformX(const ResultData& data) {
  const int count = GraphPointCount(data);
  return count > 0 ? EvenSteps(data, count) : std::nullopt;
}

double RowsPerSecond(const ResultData& data) {
  constexpr double kSecondsPerDay = 86400;
  // The "c" is the Latin one, which modalscope writes.
  static const std::map<QString, double> kSecondsOfUnit{
      {"мкс", 1e-6}, {"мс", 1e-3}, {"с", 1}, {"сек", 1}, {"c", 1}, {"мин", 60}, {"ч", 3600}, {"час", 3600}, {"s", 1}};
  const int steps = data.Length(kXColumn) - 1;
  if (steps < 1) return 1;
  double unit_s = kSecondsPerDay;
  if (!data.HasDates()) {
    const auto unit = kSecondsOfUnit.find(data.FindColumn(kXColumn)->unit.trimmed().remove('.'));
    if (unit == kSecondsOfUnit.end() || !EvenSteps(data, steps + 1)) return 1;
    unit_s = unit->second;
  }
  const double duration_s = (data.X(steps) - data.X(0)) * unit_s;
  return duration_s > 0 && std::isfinite(duration_s) ? steps / duration_s : 1;
}

std::optional<RowRange> SavedXWindow(const ResultData& data) {
  constexpr double kLeastSpan = 0.0001;
  const auto [start, span, y_start, y_span] = data.graph.window;
  if (span <= kLeastSpan) return std::nullopt;
  const double end = data.graph.type_x_axis == 0 ? start + span : start * span;  // Else the span is a ratio.
  const double slack = data.HasDates() ? 0 : kWrittenPrecision;
  const auto first_from = [&](double x) {
    int row = 0;
    for (const int count = GraphPointCount(data); row < count && data.X(row) < x;) ++row;
    return row;
  };
  const int first = first_from(start - slack * std::abs(start));
  const int count = first_from(end + slack * std::abs(end)) - first;
  return count >= kFewestCurvePoints ? std::optional(RowRange{first, count}) : std::nullopt;
}

LevelAxis LevelAxisOf(const ResultData& data) {
  QStringList units;
  for (const Column& column : data.columns) {
    if (column.number == kXColumn) continue;
    if (column.unit.contains("дБ")) return DecibelAxis(column.unit);
    if (!units.contains(column.unit)) units << column.unit;
  }
  return {units.size() == 1 ? units.front() : QString()};
}

}  // namespace qelora::recbrowse
