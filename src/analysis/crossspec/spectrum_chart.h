#pragma once

#include "analysis/common/analyser_chart.h"

namespace qelora::crossspec {

/// The main chart: the modulus of the cross spectrum.
class SpectrumChart : public analysis::AnalyserChart {
 public:
  using AnalyserChart::ShowUsualLevels;

  SpectrumChart();

  /// `shown_share` is how much of a new axis is in view.
  void SetFrequencyAxis(int lines, double half_rate_hz, double shown_share);
  void SetUnit(const QString& unit);
  /// For the first spectrum of a measurement. A channel's range says little of the powers, so unless the user has
  /// chosen another one, the scale is fitted to them.
  void FitFirst(std::span<const float> levels);
};

}  // namespace qelora::crossspec
