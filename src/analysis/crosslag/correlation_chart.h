#pragma once

#include <span>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/crosslag/description.h"

namespace qelora::crosslag {

/// The main chart. The user's view of an axis stays until the range of that axis changes.
class CorrelationChart : public glchart::CGlchartCtrl {
 public:
  enum Curve { kLevel, kMaximum, kMean, kEnvelope, kCurves };

  CorrelationChart();

  /// Sets the axes and the read-outs, and which curves are shown.
  void Describe(const Description& measured);
  /// Takes over a stored look, and the stored view of each axis that still has the same range.
  void Restore(const glchart::GraphBlock& stored, const Description& measured);
  /// No values are zeros.
  void ShowCurve(Curve curve, std::span<const float> values);
  /// Gives up the Y view, which belonged to other signals.
  void ForgetYView() { has_y_view_ = false; }
  /// Fits the Y view to the curves, unless there is a view already. True when it was fitted.
  bool FitFirstView();

 private:
  void ViewDelays(const Description& measured);
  void ViewLevels(const Description& measured);
  void DescribeCurves(const Description& measured);

  bool has_y_view_ = false;
};

}  // namespace qelora::crosslag
