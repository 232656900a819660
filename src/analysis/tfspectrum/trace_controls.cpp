#include "analysis/tfspectrum/trace_controls.h"

#include <QLabel>

#include "analysis/common/side_column.h"
#include "analysis/windows/chart_setup.h"

namespace qelora::tfspectrum {

using analysis::NewButton;

TraceControls::TraceControls(glchart::CGlchartCtrl& graph, const IntervalTaker& take_interval)
    : start_(NewButton("trace_start", "Старт", [this] { SetRunning(true); })),
      stop_(NewButton("trace_stop", "Стоп", [this] { SetRunning(false); })),
      apply_(NewButton("trace_apply", "Применить", [this, take_interval] { take_interval(interval_->Value()); })) {
  analysis::LayOutSideColumn(*this, {start_, stop_, new QLabel("Интервал, с"), interval_, apply_,
                                     NewButton("trace_scale", "Автомас.", [&graph] { graph.AutoScaleY(); })});
  connect(interval_, &QLineEdit::textEdited, this, [this] { apply_->setEnabled(true); });
  SetRunning(true);
}

void TraceControls::SetRunning(bool running) {
  start_->setEnabled(!running);
  stop_->setEnabled(running);
}

void TraceControls::ShowInterval(double interval_s) {
  interval_->ShowValue(interval_s, "%0.2f");
  apply_->setEnabled(false);
}

HeterodyneWindow::HeterodyneWindow(frame::CDialog_QEL& host, const TraceControls::IntervalTaker& take_interval)
    : FloatingWindow(host) {
  setWindowTitle("Гетеродин");
  glchart::CGlchartCtrl* graph = analysis::MakeChart();
  SetView(graph);
  controls_ = new TraceControls(*graph, take_interval);
  AddControl(controls_);
}

}  // namespace qelora::tfspectrum
