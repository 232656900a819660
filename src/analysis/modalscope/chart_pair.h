#pragma once

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/modalscope/pair.h"
#include "analysis/windows/chart_setup.h"
#include "frame/chart_link.h"

/// What the program's charts have in common.
namespace qelora::modalscope {

inline constexpr activex::OleColor kCurveColor = 0x2020C0;

/// Two charts over frequency, "upper" and "lower", that keep one view, one cursor and one style.
class ChartPair {
 public:
  /// With `share_y_scale` they also keep one kind of Y scale.
  explicit ChartPair(bool share_y_scale);

  glchart::CGlchartCtrl& operator[](int index) const { return *charts_[index]; }

  /// Gives both so many lines from 0 Hz to half the rate. Nothing changes when they have them already.
  void SetLines(int lines, double rate_hz);
  /// The same for points at the given frequencies, on logarithmic scales.
  void SetFrequencies(std::span<const float> frequencies_hz, double rate_hz);
  /// Fits a chart's Y view to its curve, unless the user has chosen another since the axis was set.
  void FitLevels(int index) { levels_[index].Fit(*charts_[index]); }

 private:
  struct Axis {
    bool is_explicit = false;
    int points = 0;
    double rate_hz = 0;

    bool operator==(const Axis&) const = default;
  };

  /// False when the charts have this axis.
  bool TakeAxis(const Axis& axis);

  Pair<glchart::CGlchartCtrl*> charts_;
  frame::ChartLink<glchart::CGlchartCtrl> link_;
  Axis axis_;
  Pair<analysis::FittedLevels> levels_ = {};
};

}  // namespace qelora::modalscope
