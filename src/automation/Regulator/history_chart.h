#pragma once

#include <array>
#include <cmath>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "automation/Regulator/control_loop.h"

namespace qelora::regulator {

/// The measured value, the set value and the output over the last steps, the newest at time 0.
class HistoryChart : public glchart::CGlchartCtrl {
  Q_OBJECT

 public:
  HistoryChart();

  void SetLength(double length_s);
  void Clear();
  void Append(const StepResult& step);

  QSize sizeHint() const override { return {470, 260}; }

 private:
  void Draw();

  double length_s_ = 0;
  /// Of the longest history, whatever is shown. Time before the first step is NaN.
  std::array<std::vector<float>, 3> curves_;
  /// The extremes of this run, for which the scale has been fitted.
  float lowest_ = HUGE_VALF;
  float highest_ = -HUGE_VALF;
};

}  // namespace qelora::regulator
