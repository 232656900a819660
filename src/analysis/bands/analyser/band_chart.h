#pragma once

#include <vector>

#include "analysis/common/analyser_chart.h"
#include "analysis/common/options.h"
#include "frame/channel_list.h"

namespace qelora::analysis {

/// The main chart of an octave analyser: bars of equal width, labelled with their frequencies.
class BandChart : public AnalyserChart {
 public:
  using AnalyserChart::ShowUsualLevels;

  BandChart();

  /// `coordinates_hz` are a bank's `ChartCoordinates`.
  void SetBands(const std::vector<float>& coordinates_hz, double rate_hz);
  /// The view is kept inside the channel's range only for a spectrum in the channel's own unit.
  void SetLevels(const frame::ChannelInfo& channel, YScale y_scale, Integration integration);
  /// Shows all levels of an integrated or differentiated spectrum, unless the user has chosen others. The channel's
  /// range says little of them.
  void FitDerivedLevels();
};

}  // namespace qelora::analysis
