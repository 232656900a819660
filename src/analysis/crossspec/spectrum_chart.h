#pragma once

#include "activex/glchart/glchart_ctrl.h"

namespace qelora::crossspec {

/// The main chart: the modulus of the cross spectrum. An axis that stays the same keeps the user's zoom.
class SpectrumChart : public glchart::CGlchartCtrl {
 public:
  SpectrumChart();

  /// `shown_share` is how much of a new axis is in view.
  void SetFrequencyAxis(int lines, double half_rate_hz, double shown_share);
  /// Scales the levels for a channel whose range ends at `max_level`.
  void SetLevelAxis(double max_level);
  void SetUnit(const QString& unit);

 private:
  double half_rate_hz_ = 0;
  double max_level_ = 0;
};

}  // namespace qelora::crossspec
