#pragma once

#include <span>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/histview/settings.h"

namespace qelora::histview {

/// The histogram as curve 0, and after it the curves that are on.
class HistogramChart : public glchart::CGlchartCtrl {
  Q_OBJECT

 public:
  HistogramChart();

  /// Makes room for results like this one. The view stays unless the axis or the mode has changed; then it shows the
  /// whole axis, and its height follows the results until the user takes over.
  void SetUp(const Distribution& result, const Settings& settings, const frame::ChannelInfo& channel);
  /// A height that nobody has chosen is stored as 0, and goes on following the results when it is restored.
  void Store(glchart::GraphBlock& block);
  void Restore(const glchart::GraphBlock& stored);

  void Show(const Distribution& result);
  /// Fits the view to the columns that are not empty.
  void AutoScale(const Distribution& result);
  Columns ColumnsInView() const;

 private:
  void Load(int curve, std::span<const float> values);
  void FitHeight(const Distribution& result);

  Axis axis_{.columns = 0};
  YMode mode_ = YMode::kCounts;
  bool by_voltage_ = false;
  bool height_follows_ = true;
  /// For an axis with more columns than the chart has points.
  std::vector<float> thinned_;
};

}  // namespace qelora::histview
