#pragma once

#include <QWidget>
#include <array>
#include <optional>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/eventtrigger/worker.h"
#include "analysis/windows/chart_setup.h"
#include "frame/chart_link.h"

namespace qelora::eventtrigger {

/// The charts "x", "y", "z" and "detection", one below another over the same dates.
class ChartStack : public QWidget {
 public:
  ChartStack();

  /// Shows the charts that the signal needs, with their read-outs and views. `now_s` counts from 1970.
  void SetUp(const Settings& settings, const frame::ChannelList& channels, double now_s);
  void Label(const Settings& settings, const frame::ChannelList& channels);
  void CollectViews(Settings& settings) const;
  /// Says that the settings have just been loaded, or are those of a first start. Levels that the user has never seen
  /// will be fitted to the signal, until the charts are full of it.
  void JudgeLevels(const Settings& settings);
  /// Fits the component's levels to its next signal.
  void FitNext(int component) { first_levels_[component].emplace(); }

  void Show(const Curves& curves, bool auto_scale);

 private:
  void ShowDates(double last_time_s);

  std::array<glchart::CGlchartCtrl*, kCharts> charts_;
  /// In the order of `Curves::charts`.
  std::vector<glchart::CGlchartCtrl*> in_use_;
  frame::ChartLink<glchart::CGlchartCtrl> link_;
  /// For the charts whose levels nobody has chosen yet, or not for a channel of this unit and range.
  std::array<std::optional<analysis::FittedLevels>, kVectorComponents> first_levels_;
  std::vector<double> dates_;
  double step_days_ = 0;
};

/// "Сигнал" for a scalar signal, and else with the component's letter.
QString ComponentName(const Settings& settings, int component);

}  // namespace qelora::eventtrigger
