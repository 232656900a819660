#pragma once

#include <QString>
#include <span>

#include "activex/glchart/glchart_ctrl.h"
#include "generators/common/control/journal_entry.h"

/// What the shaker programs' charts have in common.
namespace qelora::shaker {

/// A chart of lines in the suite's colours, named "chart".
glchart::CGlchartCtrl* NewChart();

struct CurveStyle {
  QString format;  ///< Of the cursor's read-out.
  Color color = 0;
  int line_width = 2;
  bool is_shown = true;
};

/// Without values the curve is hidden.
void DrawCurve(glchart::CGlchartCtrl& chart, int index, const CurveStyle& style, std::span<const float> values);

/// What the curves of further quantities need of a chart's height. Empty while `top` is 0.
struct ExtraHeight {
  /// Makes room for the curve's values above this one.
  void Include(std::span<const float> curve, float above = 0);
  /// Whether a chart that makes room for `shown` should be fitted anew. If not, the user's own zoom can stay.
  bool Exceeds(const ExtraHeight& shown) const;

  double bottom = 0;
  double top = 0;
};

/// Sets the range of the data, and shows all of it on any kind of scale.
void SetXRange(glchart::CGlchartCtrl& chart, double first, double end);

/// A read-out such as "Стол %.2f g".
QString ReadOutFormat(QString name, const QString& conversion, const QString& unit = {});

}  // namespace qelora::shaker
