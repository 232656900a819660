#pragma once

#include <span>

#include "activex/grid/grid_ctrl.h"
#include "analysis/syncaverage/description.h"
#include "analysis/syncaverage/growing_range.h"
#include "analysis/windows/history_window.h"

namespace qelora::syncaverage {

/// The orders of one row of a spectrogram.
class CutWindow : public analysis::FloatingWindow {
 public:
  explicit CutWindow(frame::CDialog_QEL& host);

  /// Opens the window on the row of the cursor.
  void Show(const activex::SpectrogramView& source, const QString& level_unit);

 private:
  grid::CGridCtrl* const graph_ = new grid::CGridCtrl;
};

/// The orders over time, flat or in 3-D.
class SpectrogramWindow : public analysis::HistoryWindow {
 public:
  /// `measured` and `main_graph`, whose colours it takes, outlive the window.
  SpectrogramWindow(frame::CDialog_QEL& host, analysis::SpectrogramForm form, const Description& measured,
                    const grid::CGridCtrl& main_graph);

  void Retitle();
  /// Takes the number of orders and the averaging time over, and empties the history.
  void Reset();
  void Feed(std::span<const float> levels, const analysis::RowPlace& place);

  CutWindow& cut() { return cut_; }

 private:
  QStringList Comments() const override;
  void OnClosed() override;

  const Description& measured_;
  const grid::CGridCtrl& main_graph_;
  CutWindow cut_;
  GrowingRange range_;
};

}  // namespace qelora::syncaverage
