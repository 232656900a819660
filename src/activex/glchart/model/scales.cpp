#include "activex/glchart/model/scales.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "activex/chart/ticks.h"
#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/point_scale.h"
#include "platform/text.h"

namespace qelora::glchart {
namespace {

constexpr int kThick = 2;
constexpr int kScaleLabelGap = 3;
/// From this many decades on a logarithmic grid has no lines inside a decade.
constexpr double kManyDecades = 28;
constexpr double kDecadesForLongerStep = 32;

/// One axis, whichever way it runs.
struct Axis {
  double start;
  double span;
  int length;
  std::function<double(double)> to_pixel;

  int Divisions(int at_least) const { return chart::Divisions(length, at_least); }
  std::vector<double> Ticks(double step) const { return chart::Ticks(start, span, step); }

  void AddLines(double step, int width, std::vector<GridLine>& lines) const {
    for (const double tick : Ticks(step)) lines.push_back({to_pixel(tick), width});
  }
};

/// A label that has no position yet; `value` is on the scale.
struct Mark {
  double value;
  QString text;
};

Axis XAxis(const ChartModel& model) {
  const GraphBlock& block = model.block;
  return {block.Mathlx, block.Mathdx, block.PlotWidth, std::bind_front(&Axes::ScaleXToPixel, Axes(model))};
}

Axis YAxis(const ChartModel& model) {
  const GraphBlock& block = model.block;
  return {block.Mathly, block.Mathdy, block.PlotHeight, std::bind_front(&Axes::ScaleYToPixel, Axes(model))};
}

/// How many decades lie between the thick lines of a logarithmic axis.
double DecadesPerLine(const Axis& axis) {
  const double span = axis.span > kDecadesForLongerStep ? 10 * axis.span : axis.span;
  return std::max(chart::TruncatedDecadeStep(span, axis.Divisions(4)), 1.0);
}

/// Lines at 1 to 9 times a power of ten, as far as they keep their distance.
void AddSubDecadeLines(const Axis& axis, double decade, std::vector<GridLine>& lines) {
  const auto pixel = [&](int multiple) { return axis.to_pixel(decade + std::log10(multiple)); };
  const auto apart = [&](int one, int other) {
    return std::abs(pixel(one) - pixel(other)) > chart::kLeastLineDistance;
  };
  int last = 1;
  for (int multiple = 1; multiple < 10; ++multiple) {
    if (!apart(multiple, multiple + 1) && !(apart(multiple, last) && apart(multiple, 10))) continue;
    last = multiple;
    const double exponent = decade + std::log10(multiple);
    if (exponent >= axis.start && exponent <= axis.start + axis.span) lines.push_back({pixel(multiple)});
  }
}

std::vector<Mark> LinearMarks(const Axis& axis, double step) {
  std::vector<Mark> marks;
  for (const double tick : axis.Ticks(step)) marks.push_back({tick, chart::TickLabel(tick, step)});
  return marks;
}

std::vector<Mark> PowerMarks(const Axis& axis, double step) {
  std::vector<Mark> marks;
  for (const double exponent : axis.Ticks(step)) marks.push_back({exponent, QString::number(std::pow(10.0, exponent))});
  return marks;
}

/// The round values of a window too narrow to hold two powers of ten.
std::vector<Mark> MarksWithinADecade(const Axis& axis) {
  const double low = std::pow(10.0, axis.start);
  const Axis values{low, std::pow(10.0, axis.start + axis.span) - low, axis.length, {}};
  std::vector<Mark> marks = LinearMarks(values, chart::NiceStep(values.span, values.Divisions(5), 10));
  for (Mark& mark : marks) mark.value = std::log10(mark.value);
  return marks;
}

/// Powers of ten, or the round values within a decade.
std::vector<Mark> LogarithmicMarks(const Axis& axis, double decades_per_label) {
  std::vector<Mark> marks = PowerMarks(axis, decades_per_label);
  if (marks.size() >= 2) return marks;
  if (decades_per_label > 1) return PowerMarks(axis, std::max(decades_per_label / 10, 1.0));
  return MarksWithinADecade(axis);
}

std::vector<GridLine> LogarithmicGrid(const Axis& axis) {
  std::vector<GridLine> lines;
  axis.AddLines(DecadesPerLine(axis), kThick, lines);
  if (axis.span >= kManyDecades) {
    axis.AddLines(chart::TruncatedDecadeStep(axis.span, axis.Divisions(4)), 1, lines);
  } else {
    for (const double decade : chart::Ticks(axis.start - 1, axis.span + 1, 1)) AddSubDecadeLines(axis, decade, lines);
  }
  if (axis.Ticks(1).size() < 2) {
    for (const Mark& mark : MarksWithinADecade(axis)) lines.push_back({axis.to_pixel(mark.value)});
  }
  return lines;
}

std::vector<Mark> XMarks(const GraphBlock& block, const Axis& axis) {
  if (block.TypeXAxis == XScale::kLogarithmic) return LogarithmicMarks(axis, DecadesPerLine(axis));
  const double step = chart::NiceStep(axis.span, axis.Divisions(5), 1);
  return block.TypeXAxis == XScale::kOctave ? PowerMarks(axis, step) : LinearMarks(axis, step);
}

std::vector<Mark> YMarks(const GraphBlock& block, const Axis& axis) {
  if (block.TypeYAxis != YScale::kLogarithmic) {
    return LinearMarks(axis, chart::NiceStep(axis.span, axis.Divisions(5), 10));
  }
  if (block.TypeYData == YData::kLinear) return LogarithmicMarks(axis, DecadesPerLine(axis));
  return LogarithmicMarks(axis, std::max(chart::NiceStep(axis.span, axis.Divisions(4), 10), 1.0));
}

/// A spectrum has no label at zero, and no chart one beyond its data.
bool IsLabelled(const GraphBlock& block, double on_scale) {
  const double x = HasExponentX(block) ? std::pow(10.0, on_scale) : on_scale;
  return x >= block.Xfirst && x <= block.Xend && (x > 0 || !block.Narrowspec);
}

/// Labels start at their value's line. Where they would touch, every second or third is kept.
std::vector<Label> XLabels(const GraphBlock& block, const Axis& axis, const QFontMetrics& metrics, QPoint end) {
  std::vector<Label> candidates;
  int widest = 0;
  for (const auto& [value, text] : XMarks(block, axis)) {
    const int x = RoundPixel(axis.to_pixel(value));
    const int width = metrics.horizontalAdvance(text);
    if (x + width > end.x() || !IsLabelled(block, value)) continue;
    widest = std::max(widest, width);
    candidates.push_back({{x, end.y()}, text});
  }
  std::vector<Label> labels;
  for (const Label& label : candidates) {
    if (labels.empty() || label.origin.x() - labels.back().origin.x() > widest + kScaleLabelGap)
      labels.push_back(label);
  }
  return labels;
}

QString YUnit(const GraphBlock& block) {
  const QString text = platform::ReadField(block.TextYAxis);
  return block.TypeYAxis == YScale::kDecibel && !text.isEmpty() ? "дБ" : text;
}

/// Labels end left of the plot, level with their lines, and leave room for the unit at the top.
std::vector<Label> YLabels(const ChartModel& model, const QFontMetrics& metrics) {
  const GraphBlock& block = model.block;
  const Axis axis = YAxis(model);
  const int highest = block.PlotTop + metrics.height() + 1;
  int lowest = block.PlotTop + block.PlotHeight - (block.TypeYAxis == YScale::kLogarithmic ? 1 : 2);
  std::vector<Label> labels;
  for (const auto& [value, text] : YMarks(block, axis)) {
    const int y = RoundPixel(axis.to_pixel(value));
    if (y > lowest || y < highest) continue;
    labels.push_back({{block.PlotLeft - metrics.horizontalAdvance(text) - 4, y + metrics.capHeight() / 2}, text});
    lowest = y - metrics.height();
  }
  return labels;
}

}  // namespace

Scale MakeXScale(const ChartModel& model, const QFontMetrics& metrics) {
  const GraphBlock& block = model.block;
  const QString unit = platform::ReadField(block.TextXAxis);
  const QPoint unit_origin(block.PlotLeft + block.PlotWidth - metrics.horizontalAdvance(unit) - kScaleLabelGap,
                           block.PlotTop + block.PlotHeight + block.PlotBottomMargin - 4);
  const QPoint labels_end = unit_origin - QPoint(kScaleLabelGap, 0);
  Scale scale;
  if (block.AltCoords == XMode::kExplicit || block.AltCoords == XMode::kDates) {
    scale = MakePointScale(model, metrics, labels_end);
  } else {
    const Axis axis = XAxis(model);
    if (block.TypeXAxis == XScale::kLogarithmic) {
      scale.lines = LogarithmicGrid(axis);
    } else {
      axis.AddLines(chart::NiceStep(axis.span, axis.Divisions(5), 2), 1, scale.lines);
    }
    scale.labels = XLabels(block, axis, metrics, labels_end);
  }
  if (block.TypeAbs & kNoVerticalGrid) scale.lines.clear();
  if (block.TypeAbs & kNoXLabels) scale.labels.clear();
  if (block.TypeAbs & (block.AltCoords == XMode::kDates ? kNoXLabels : kNoVerticalGrid)) scale.ticks.clear();
  if (!unit.isEmpty()) scale.labels.push_back({unit_origin, unit});
  return scale;
}

Scale MakeYScale(const ChartModel& model, const QFontMetrics& metrics) {
  const GraphBlock& block = model.block;
  Scale scale;
  if (!(block.TypeAbs & kNoHorizontalGrid)) {
    const Axis axis = YAxis(model);
    if (block.TypeYAxis == YScale::kLogarithmic) {
      scale.lines = LogarithmicGrid(axis);
    } else {
      axis.AddLines(chart::FineStep(axis.span, axis.length), 1, scale.lines);
      axis.AddLines(chart::NiceStep(axis.span, axis.Divisions(5), 10), kThick, scale.lines);
    }
  }
  if (!(block.TypeAbs & kNoYLabels)) scale.labels = YLabels(model, metrics);
  const QString unit = YUnit(block);
  if (!unit.isEmpty()) scale.labels.push_back({{5, block.PlotTop + metrics.capHeight() / 2 + 1}, unit});
  return scale;
}

int YLabelsWidth(const ChartModel& model, const QFontMetrics& metrics) {
  int widest = metrics.horizontalAdvance(YUnit(model.block));
  if (model.block.TypeAbs & kNoYLabels) return widest;
  for (const Label& label : YLabels(model, metrics)) widest = std::max(widest, metrics.horizontalAdvance(label.text));
  return widest;
}

}  // namespace qelora::glchart
