#pragma once

#include <QElapsedTimer>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <atomic>
#include <optional>
#include <vector>

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "activex/progress/progress_ctrl.h"
#include "analysis/common/picture_rows.h"
#include "analysis/tfspectrum/panel_switches.h"
#include "analysis/tfspectrum/panels.h"
#include "analysis/tfspectrum/settings.h"
#include "analysis/tfspectrum/zoom.h"
#include "frame/instrument.h"

namespace qelora::tfspectrum {

/// The window of the zoomed spectrogram.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  /// What one block of the channel has brought.
  struct Progress {
    std::vector<float> rows = {};
    /// Where the last row ends.
    double end_s = 0;
    int countdown_s = 0;
  };

  // What the shell calls.
  void Validate(Settings& wanted) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OpenParameters() override;
  void OnClosing() override { heterodyne_window_.Close(); }

  void LayOut();
  QWidget* NewSideColumn();
  void TakeTraceInterval(double interval_s);
  void ShowTraceInterval();

  bool IsMeasuring() const { return zoom_.has_value(); }
  /// Whether the run is still on the chosen channel.
  bool CanGoOn() const { return channel().Signal() == measured_.Signal(); }
  void StartMeasuring();
  void StopMeasuring();
  void ShowTitle();
  void SetUpPicture();
  /// Runs on the reader's thread.
  void Measure(const frame::Block& block);

  void ShowProgress(const Progress& progress);
  void ShowTrace(const Trace& trace);
  void ShowResonances();

  const frame::ChannelInfo& channel() const { return channels()[settings().channel]; }

  QStackedWidget* stage_ = new QStackedWidget;
  activex::CHeatplotCtrl* picture_ = new activex::CHeatplotCtrl;
  activex::CDQxProgress* waiting_ = new activex::CDQxProgress;
  QLabel* no_rows_ = new QLabel("Строк не будет: для такой полосы разрешение слишком мелкое.");
  colorbar::CColorbarCtrl* colours_ = new colorbar::CColorbarCtrl;
  QPushButton* start_ = nullptr;
  QPushButton* stop_ = nullptr;
  QLabel* countdown_ = new QLabel;
  TracePanel* trace_ = new TracePanel(std::bind_front(&MainDialog::TakeTraceInterval, this));
  ResonancePanel* resonances_ = new ResonancePanel;
  HeterodyneWindow heterodyne_window_{*this, std::bind_front(&MainDialog::TakeTraceInterval, this)};
  std::optional<PanelSwitches> switches_;

  // The reader's, while it runs.
  std::optional<Zoom> zoom_;
  /// Where the samples began that follow each other without a gap.
  double begin_s_ = 0;
  std::atomic<bool> wants_trace_ = false;

  frame::ResultQueue<Progress> progress_{frame::Delivery::kEvery, this, &MainDialog::ShowProgress};
  frame::ResultQueue<Trace> traces_{frame::Delivery::kLatest, this, &MainDialog::ShowTrace};
  /// While the program follows a change of the server's list.
  bool may_go_on_ = false;
  /// As it was when the run began.
  frame::ChannelInfo measured_;
  analysis::RowClock row_clock_;
  QElapsedTimer since_resonances_;
  bool has_colour_range_ = false;
};

}  // namespace qelora::tfspectrum
