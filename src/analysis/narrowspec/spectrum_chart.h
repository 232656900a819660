#pragma once

#include <span>

#include "analysis/common/analyser_chart.h"
#include "analysis/narrowspec/worker.h"

namespace qelora::narrowspec {

/// The main chart: the spectrum, and over it the maximum, the average and the norm.
class SpectrumChart : public analysis::AnalyserChart {
 public:
  SpectrumChart();

  /// Sets the axes and the read-outs.
  void Describe(const Measurement& measurement, const frame::ChannelInfo& channel);

  /// An empty curve is hidden.
  void Show(const Snapshot& snapshot);
  void ShowNorm(std::span<const float> norm) { ShowCurve(kNorm, norm); }

 private:
  enum Curve { kSpectrum, kMaximum, kAverage, kNorm };
};

}  // namespace qelora::narrowspec
