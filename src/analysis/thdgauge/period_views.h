#pragma once

#include <QWidget>
#include <array>
#include <functional>

#include "activex/grid/grid_ctrl.h"
#include "activex/polar/polar_ctrl.h"
#include "analysis/thdgauge/distortion.h"
#include "analysis/thdgauge/settings.h"
#include "analysis/windows/floating_window.h"
#include "frame/chart_link.h"

/// The two ways in which the rebuilt periods are drawn.
namespace qelora::thdgauge {

struct PeriodTexts {
  /// `shift` is the channel's DC shift.
  PeriodTexts(int points, const frame::ChannelInfo& channel, double shift);

  int points;
  QString channel;
  // The formats of the read-outs.
  QString angle;
  QString signal;
  QString distortion;
};

/// The signal above its distortion, with one X view and cursor.
class PeriodGraphs : public QWidget {
 public:
  explicit PeriodGraphs(const std::function<void()>& on_right_click);

  void Describe(const PeriodTexts& texts, const QString& caption);
  /// The first result sets the Y ranges, unless they were restored.
  void Show(const Distortion& result);
  void AutoScale(const Distortion& result);
  /// The next result sets the Y ranges again.
  void FitNext() { has_y_view_ = false; }
  void FollowSignalGraph() { link_.Follow(*graphs_.front()); }

  void StoreView(Settings& settings) const;
  void RestoreView(const Settings& settings);

 private:
  const std::array<grid::CGridCtrl*, 2> graphs_{new grid::CGridCtrl, new grid::CGridCtrl};
  frame::ChartLink<grid::CGridCtrl> link_{{graphs_[0], graphs_[1]}};
  bool has_y_view_ = false;
};

/// The distortion around a circle whose radius is the signal's peak.
class PolarWindow : public analysis::FloatingWindow {
 public:
  static constexpr char kTitle[] = "Полярные координаты";

  explicit PolarWindow(frame::CDialog_QEL& host);

  void Describe(const PeriodTexts& texts);
  void Show(const Distortion& result);

 private:
  polar::CPolarCtrl* plot_ = new polar::CPolarCtrl;
};

}  // namespace qelora::thdgauge
