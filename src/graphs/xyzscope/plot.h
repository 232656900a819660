#pragma once

#include <array>

#include "activex/xychart/xychart_ctrl.h"
#include "graphs/common/sweep.h"
#include "graphs/xyzscope/settings.h"

namespace qelora::xyzscope {

/// The chart, in the oscilloscope's terms. An `axis` is 0 for X, 1 for Y and 2 for Z.
class Plot : public xychart::CXychartCtrl {
 public:
  Plot();

  /// A row of `xychart::kPlanes`. The user can also choose it on the chart's own sheet.
  int View() const;
  void SetView(int view);
  /// Such as "( Sig_1 | t )".
  QString AxesText(const graphs::Sweep& sweep) const;

  AxisRange Range(int axis) const;
  void SetRange(int axis, const AxisRange& range);
  /// Draws a sweep, with the limits and the read-outs of its own channels.
  void ShowSweep(const graphs::Sweep& sweep);
  /// Shows the whole of the time axis when that is new, or asked for.
  void SetTimeBase(const graphs::TimeBase& base, bool show_whole);
  void SetComment(int line, const QString& text);

  void FitRangeTo(int axis, std::span<const float> values);
  /// Fits the shown coordinates to the sweep: in a time plot to its visible part, and in the XYZ view not at all.
  void AutoScaleView(const graphs::Sweep& sweep);

 private:
  void SetChannel(int axis, const frame::ChannelInfo& channel);

  std::array<float, kAxes> channel_tops_{};
};

}  // namespace qelora::xyzscope
