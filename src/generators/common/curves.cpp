#include "generators/common/curves.h"

#include <algorithm>

#include "frame/controls.h"
#include "platform/format_literal.h"

namespace qelora::shaker {

glchart::CGlchartCtrl* NewChart() {
  auto* chart = frame::Named(new glchart::CGlchartCtrl, "chart");
  frame::ApplyGraphColors(chart);
  chart->SetTypeLine(1);
  return chart;
}

void DrawCurve(glchart::CGlchartCtrl& chart, int index, const CurveStyle& style, std::span<const float> values) {
  chart.SetInd(index);
  chart.SetClrGrf(style.color);
  chart.FormatY(style.format);
  chart.SetLineWidth(style.line_width);
  const bool is_shown = style.is_shown && !values.empty();
  chart.SetValid(is_shown);
  if (is_shown) chart.Paint(values);
}

void ExtraHeight::Include(std::span<const float> curve, float above) {
  for (const double value : curve) {
    if (!(value > above)) continue;
    bottom = top > 0 ? std::min(bottom, value) : value;
    top = std::max(top, value);
  }
}

bool ExtraHeight::Exceeds(const ExtraHeight& shown) const {
  return (top > 0) != (shown.top > 0) || bottom < shown.bottom || top > shown.top;
}

void SetXRange(glchart::CGlchartCtrl& chart, double first, double end) {
  chart.SetXfirst(first);
  chart.SetXend(end);
  chart.ShowX(first, end);
}

QString ReadOutFormat(QString name, const QString& conversion, const QString& unit) {
  return (platform::AsLiteral(std::move(name)) + ' ' + conversion + ' ' + unit).trimmed();
}

}  // namespace qelora::shaker
