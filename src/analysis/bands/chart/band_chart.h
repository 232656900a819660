#pragma once

#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/common/options.h"
#include "frame/channel_list.h"

namespace qelora::analysis {

/// The levels that an octave analyser shows of a channel.
struct BandLevelRange {
  /// In decibels: from 20 dB below the channel's smallest step to its full scale.
  static BandLevelRange Of(const frame::ChannelInfo& channel, YScale y_scale);

  YScale y_scale = YScale::kDecibel;
  /// Unless the spectrum is integrated or differentiated, lower levels are raised to this one.
  double bottom = 0;
  double top = 0;

  bool operator==(const BandLevelRange&) const = default;
};

/// The main chart of an octave analyser: bars of equal width, labelled with their frequencies.
/// The user's view of an axis stays until what the axis shows is another thing.
class BandChart : public glchart::CGlchartCtrl {
 public:
  BandChart();

  /// `coordinates_hz` are a bank's `ChartCoordinates`. Other bands than before clear the curves.
  void SetBands(const std::vector<float>& coordinates_hz, double rate_hz);
  /// The view is kept inside the range only for a spectrum in the channel's own unit.
  void SetLevels(const BandLevelRange& range, Integration integration);
  /// After both: takes over a stored look, and the stored view of each axis that still has the same range.
  void Restore(const glchart::GraphBlock& stored);

 private:
  void ViewBands();
  void ViewLevels();

  std::vector<float> coordinates_hz_;
  double rate_hz_ = 0;
  BandLevelRange levels_;
};

}  // namespace qelora::analysis
