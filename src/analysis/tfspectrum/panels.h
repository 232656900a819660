#pragma once

#include <QWidget>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/tfspectrum/trace_controls.h"
#include "analysis/tfspectrum/zoom.h"

/// The two panels that open below the spectrogram.
namespace qelora::tfspectrum {

/// A graph in a titled frame, with a column of controls beside it. It is hidden at first.
class GraphPanel : public QWidget {
 public:
  static constexpr int kHeight = 180;

 protected:
  /// `name` is the graph's `objectName`.
  GraphPanel(const QString& name, const QString& title);

  glchart::CGlchartCtrl* const graph_;
};

/// The real and the imaginary part of the baseband.
class TracePanel : public GraphPanel {
 public:
  explicit TracePanel(const TraceControls::IntervalTaker& take_interval);

  TraceControls& controls() { return *controls_; }
  void SetUnit(const QString& unit);
  /// Starts it, and fits the graph to the next trace.
  void Restart();
  void Show(const Trace& trace);

 private:
  TraceControls* controls_;
  bool needs_fitting_ = false;
};

/// The mean of the written rows in view, scaled to a maximum of 1. Empty when there are none, or only zeros.
std::vector<float> ResonanceAverage(const activex::SpectrogramView& picture);

class ResonancePanel : public GraphPanel {
 public:
  ResonancePanel();

  void SetGeometry(const Geometry& geometry, int decimals);
  void Show(const std::vector<float>& average) { graph_->Paint(average); }
};

}  // namespace qelora::tfspectrum
