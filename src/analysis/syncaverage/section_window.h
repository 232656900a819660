#pragma once

#include <QTimer>
#include <span>
#include <vector>

#include "analysis/syncaverage/curve_windows.h"
#include "analysis/windows/level_history.h"
#include "frame/chart_link.h"

namespace qelora::syncaverage {

/// Up to ten orders over time, one point for each average, above the speed of the shaft.
class SectionWindow : public analysis::FloatingWindow {
 public:
  /// `measured` outlives the window.
  SectionWindow(frame::CDialog_QEL& host, const Description& measured);

  void Retitle();
  /// Takes the curves and their length over, and empties them.
  void Reset();
  void Feed(std::span<const float> levels, float speed_rpm, const analysis::RowPlace& place);

 private:
  void PaintHistories();
  bool Write(const QString& path) const;

  const Description& measured_;
  glchart::CGlchartCtrl* const orders_chart_ = NewLevelChart();
  glchart::CGlchartCtrl* const speed_chart_ = analysis::MakeChart();
  frame::ChartLink<glchart::CGlchartCtrl> link_{{orders_chart_, speed_chart_}};
  std::vector<analysis::LevelHistory> curves_;
  analysis::LevelHistory speed_;
  GrowingRange orders_range_;
  GrowingRange speed_range_;
  QTimer paint_soon_;  ///< Merges the painting of a burst of results.
};

}  // namespace qelora::syncaverage
