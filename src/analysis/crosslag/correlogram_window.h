#pragma once

#include "activex/colorbar/colorbar_ctrl.h"
#include "analysis/crosslag/description.h"
#include "analysis/windows/history_window.h"

namespace qelora::crosslag {

/// The correlation over time, flat or in 3-D, with its colour scale.
class CorrelogramWindow : public analysis::HistoryWindow {
 public:
  /// `measured` and `main_chart`, whose view and colours it takes on opening, outlive the window.
  CorrelogramWindow(frame::CDialog_QEL& host, analysis::SpectrogramForm form, const Description& measured,
                    glchart::CGlchartCtrl& main_chart);

  /// Follows a change of the measurement. The rows stay unless they no longer fit it.
  void Renew(const Description& earlier);
  void TakeLevelsFromMainChart();

 private:
  QStringList Comments() const override;
  void OnOpening() override;
  void OnStart() override;

  void Retitle();
  void TakeAxisFromMainChart();

  const Description& measured_;
  glchart::CGlchartCtrl& main_chart_;
  colorbar::CColorbarCtrl* const bar_ = new colorbar::CColorbarCtrl;
};

}  // namespace qelora::crosslag
