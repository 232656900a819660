#pragma once

#include <QWidget>
#include <array>
#include <optional>
#include <span>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/grid/grid_ctrl.h"
#include "frame/chart_link.h"
#include "graphs/common/sweep.h"
#include "graphs/common/time_base.h"
#include "graphs/common/unchosen_ranges.h"
#include "graphs/multiscope/settings.h"

namespace qelora::multiscope {

/// The colour of a curve in the combined view: red through green to blue as `share` goes from 0 to 1.
activex::OleColor CurveColour(double share);

/// The windows' graphs with their lists of channels. In the combined view the first graph holds all curves.
class Screen : public QWidget {
  Q_OBJECT

 public:
  explicit Screen(dataport::CDataportCtrl& port);

  /// Takes over the windows, the look of their curves and the trigger's line, but neither axis.
  void Arrange(const Settings& settings);
  /// Sets the graphs up for live sweeps. The whole time axis is shown when it is new, or when that is asked for.
  void ShowTimeBase(const graphs::TimeBase& base, bool show_whole);
  /// Paints a live sweep, with the limits and the read-outs of its own channels.
  void ShowSweep(const graphs::Sweep& sweep);
  /// Sets the graphs up for the table of a result file, and paints it.
  void ShowTable(const graphs::Sweep& table);

  // The visible ranges, as the settings hold them.
  void RestoreRanges(const Settings& settings);
  void StoreRanges(Settings& settings) const;
  void SetBottoms(double bottom);
  void SetHeights(double height);
  void AutoScale();
  /// Its range will be fitted to the next sweep.
  void FitNext(int window) { unscaled_.Set(GraphOf(window)); }
  /// Fits the window's range to what has been painted, if nobody has chosen one for a channel of this unit and range.
  void FitFirstRange(int window, bool is_stand_in);

  /// Where the cursor stands in the sweep, from 0 to 1.
  double CursorShare() const;

 signals:
  void ChannelPicked(int window, int channel);
  /// The value at which the trigger's line now lies.
  void LevelMoved(float level);
  void CursorMoved();

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  /// The graph that shows a window, with that window's curve as its current one.
  grid::CGridCtrl& CurveOf(int window);
  void StyleCurves();
  void PlaceWindows();
  int GraphOf(int window) const { return settings_.combined ? 0 : window; }
  void SetTimeAxis(double first_s, double duration_s);
  void DrawTriggerLevel();

  std::array<grid::CGridCtrl*, kMostWindows> graphs_{};
  std::array<activex::CChanpickCtrl*, kMostWindows> pickers_{};
  frame::ChartLink<grid::CGridCtrl> link_;
  /// As last arranged.
  Settings settings_;
  bool shows_table_ = false;
  /// By graph.
  graphs::UnchosenRanges unscaled_;
};

}  // namespace qelora::multiscope
