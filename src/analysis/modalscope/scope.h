#pragma once

#include <QWidget>
#include <functional>
#include <optional>
#include <vector>

#include "activex/grid/grid_ctrl.h"
#include "analysis/modalscope/worker.h"
#include "analysis/windows/chart_setup.h"
#include "frame/chart_link.h"

namespace qelora::modalscope {

/// The charts "reference" and "measured", over the time from half a capture before the trigger to as much after it.
class Scope : public QWidget {
 public:
  explicit Scope(const std::function<void()>& on_right_click);

  /// The view stays while the sizes do.
  void SetSizes(const Sizes& sizes);
  /// `shift` is the channel's DC shift.
  void Label(Side side, const frame::ChannelInfo& channel, double shift, int y_unit_mode);
  void ShowWhole();

  void Show(const Signals& both, DetectState state);
  /// Frames the samples from `first` on with two marker curves, or takes the markers away.
  void MarkWindow(std::optional<std::size_t> first);
  void AutoScale();

  void CollectView(Settings& settings) const;
  /// Whatever the fields hold; a view without a height or a width is left as it is.
  void RestoreView(const Settings& settings);
  /// Nobody has chosen levels for this channel yet: they are its range, and follow each capture until the user does.
  void FitNext(Side side, float full_scale);
  bool IsFitting(Side side) const;

  const std::vector<float>& shown(Side side) const { return shown_[side]; }

 private:
  void PaintSignal(Side side);

  Pair<grid::CGridCtrl*> charts_;
  frame::ChartLink<grid::CGridCtrl> link_;
  Sizes sizes_;
  Pair<std::vector<float>> shown_;
  Pair<std::optional<analysis::FittedLevels>> first_levels_;
};

}  // namespace qelora::modalscope
