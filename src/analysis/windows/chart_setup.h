#pragma once

#include <optional>
#include <utility>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/windows/spectrum_info.h"

/// How the child windows take their scales over from the main chart, and set up charts of their own.
namespace qelora::analysis {

struct Range {
  double start = 0;
  double span = 1;
};

/// The whole X axis of a spectrum. Bands stand at equal steps over the main chart's range.
Range WholeSpectrum(const SpectrumInfo& info, const glchart::CGlchartCtrl& main_chart);
/// The part of that axis which the chart shows, whatever its scale.
Range FrequenciesInView(glchart::CGlchartCtrl& chart);
/// The values, in the units of its data, that the chart shows, whatever its scale.
Range LevelsInView(glchart::CGlchartCtrl& chart);
/// The first level range for a quantity: that of the main chart, mirrored for signed parts, or the natural one.
Range FirstLevels(Quantity quantity, glchart::CGlchartCtrl& main_chart);

/// The unit after a level in a read-out that has no room for the reference.
QString ShortUnit(const SpectrumInfo& info, Quantity quantity);

/// Shows this part of the X axis of a `glchart` or a `grid`.
void SetXView(auto& chart, Range in_view) {
  chart.ShowX(in_view.start, in_view.start + in_view.span);
}

/// Gives a `glchart` or a `grid` so many points over `whole`, and shows `in_view` of them. This clears its curves.
void SetXAxis(auto& chart, int points, Range whole, Range in_view) {
  chart.SetSize(points);
  chart.SetXfirst(whole.start);
  chart.SetXend(whole.start + whole.span);
  SetXView(chart, in_view);
}

void SetLevels(auto& chart, Range levels) {
  chart.ShowY(levels.start, levels.start + levels.span);
}

/// Fits a chart's levels to its curves, for as long as nobody else changes them.
class FittedLevels {
 public:
  FittedLevels() = default;
  /// Those that the chart has now are nobody's choice either.
  explicit FittedLevels(const auto& chart) : fitted_(LevelsOf(chart)) {}

  void Fit(auto& chart) {
    if (!IsFitting(chart)) return;
    chart.AutoScaleY();
    fitted_ = LevelsOf(chart);
  }
  /// Whether nobody else has changed them yet.
  bool IsFitting(const auto& chart) const { return fitted_.value_or(LevelsOf(chart)) == LevelsOf(chart); }

 private:
  using Levels = std::pair<double, double>;

  static Levels LevelsOf(const auto& chart) { return {chart.Mathly(), chart.Mathdy()}; }

  std::optional<Levels> fitted_;
};

/// Labels the points with the band centres, if the spectrum has bands. Call it after `SetXAxis`.
void LabelBands(glchart::CGlchartCtrl& chart, const SpectrumInfo& info);

/// A new line chart on the dialog's background, whose values may be zoomed and scrolled without limits.
glchart::CGlchartCtrl* MakeChart();
/// The same, drawing dark bars.
glchart::CGlchartCtrl* MakeBarChart();

}  // namespace qelora::analysis
