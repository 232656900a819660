#pragma once

#include <span>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/narrowspec/worker.h"

namespace qelora::narrowspec {

/// The main chart: the spectrum, and over it the maximum, the average and the norm.
class SpectrumChart : public glchart::CGlchartCtrl {
 public:
  SpectrumChart();

  /// Sets the axes and the read-outs. The user's view of an axis stays unless the axis's range has changed.
  void Describe(const Measurement& measurement, const frame::ChannelInfo& channel);
  /// After `Describe`: takes over a stored look, and the stored view of each axis that still has the same range.
  void Restore(const glchart::GraphBlock& stored);

  /// An empty curve is hidden.
  void Show(const Snapshot& snapshot);
  void ShowNorm(std::span<const float> norm) { ShowCurve(kNorm, norm); }

 private:
  enum Curve { kSpectrum, kMaximum, kAverage, kNorm, kCurves };

  /// The levels that the channel can have, on the scale of the curves.
  struct LevelRange {
    glchart::YData data = glchart::YData::kDecibel;
    double bottom = 0;
    double top = 0;
    double top_in_view = 0;

    bool operator==(const LevelRange&) const = default;
  };

  static LevelRange RangeOf(const Measurement& measurement, const frame::ChannelInfo& channel);
  void ViewUsableBand();
  void ViewAllLevels();
  void ShowCurve(Curve curve, std::span<const float> values);

  double nyquist_hz_ = 0;
  LevelRange levels_;
};

}  // namespace qelora::narrowspec
