#pragma once

#include <QPushButton>
#include <QWidget>
#include <functional>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/windows/floating_window.h"
#include "analysis/windows/number_edit.h"

namespace qelora::tfspectrum {

/// The column beside a graph of the baseband: start, stop, the interval, and the fitting of the graph.
class TraceControls : public QWidget {
 public:
  using IntervalTaker = std::function<void(double interval_s)>;

  TraceControls(glchart::CGlchartCtrl& graph, const IntervalTaker& take_interval);

  bool IsRunning() const { return stop_->isEnabled(); }
  void SetRunning(bool running);
  void ShowInterval(double interval_s);

 private:
  QPushButton* start_;
  QPushButton* stop_;
  QPushButton* apply_;
  analysis::NumberEdit* interval_ = new analysis::NumberEdit("trace_interval");
};

/// A window with these controls of its own. Nothing is drawn on its graph.
class HeterodyneWindow : public analysis::FloatingWindow {
 public:
  HeterodyneWindow(frame::CDialog_QEL& host, const TraceControls::IntervalTaker& take_interval);

  void ShowInterval(double interval_s) { controls_->ShowInterval(interval_s); }

 private:
  TraceControls* controls_;
};

}  // namespace qelora::tfspectrum
