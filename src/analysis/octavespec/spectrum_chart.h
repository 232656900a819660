#pragma once

#include <span>

#include "analysis/bands/analyser/band_chart.h"
#include "analysis/octavespec/levels.h"
#include "analysis/octavespec/settings.h"

namespace qelora::octavespec {

/// The main chart: the bands as bars, and over them the collected curves and the norm. An empty curve is hidden.
class SpectrumChart : public analysis::BandChart {
 public:
  SpectrumChart();

  void SetReadouts(Representation representation, bool decibels, const QString& level_unit);
  void Show(const Result& result, std::span<const float> norm);
};

}  // namespace qelora::octavespec
