#pragma once

#include <QTimer>
#include <optional>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "graphs/stripchart/history.h"
#include "graphs/stripchart/settings.h"

namespace qelora::stripchart {

/// The chart of a history. It takes only the curves that it will paint, and no more often than it can afford.
class StripView : public glchart::CGlchartCtrl {
 public:
  /// The history must outlive the view.
  explicit StripView(const History& history);

  /// The user's zoom stays unless the time axis changes. With `takes_graph` the stored view and look are restored
  /// first.
  void Configure(const Settings& settings, const frame::ChannelList& channels, bool takes_graph);
  /// Moves the axis, with the user's zoom, so that it ends at that time.
  void ScrollTo(double end);
  /// The history has changed.
  void Refresh();

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  struct TimeAxis {
    int points;
    double first;
    double span;
    bool is_relative;

    bool operator==(const TimeAxis&) const = default;
  };

  static TimeAxis AxisOf(const Settings& settings);
  void ShowRange(double first, double span, double view_offset, double view_span);
  void LoadCurves();

  const History& history_;
  std::optional<TimeAxis> axis_;
  std::vector<std::uint32_t> colours_;
  bool is_stale_ = false;
  QTimer pause_;
  std::vector<float> values_;
  std::vector<double> dates_;
};

}  // namespace qelora::stripchart
