#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <optional>
#include <vector>

#include "analysis/common/side_column.h"
#include "analysis/syncaverage/child_windows.h"
#include "analysis/syncaverage/remote.h"
#include "frame/instrument.h"
#include "frame/result_queue.h"

namespace qelora::syncaverage {

/// The main window: the averaged period, and beside it the buttons and the speed.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  // What the shell calls.
  void Validate(Settings& wanted) const override { syncaverage::Validate(wanted); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerFileMode(int reading) override;
  void OnServerSetTime(float time_s) override;
  void OnServerStartFile(int start) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void OnClosing() override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

  void SetUpGraph();
  QWidget* NewSideColumn();
  void Describe();
  void RestoreView();
  void StartMeasuring();
  void StartReading();
  void SetRunning(bool running);
  /// Runs on the reader's thread.
  void Measure(const frame::Block& block);
  void Show(const Average& average);
  void ShowLevels(const Average& average);
  void ShowPeriod(std::span<const float> period);
  void ShowSpeed(double speed_rpm);
  void AutoScale();
  void SavePeriod();

  grid::CGridCtrl* const graph_ = new grid::CGridCtrl;
  QComboBox* const decades_ = new QComboBox;
  QPushButton* const stop_ = new QPushButton("Стоп");
  QLineEdit* const speed_ = analysis::NewReadout();
  Description measured_;
  ChildWindows windows_{*this, measured_, *graph_};

  /// The reader's, while it runs.
  std::optional<SyncAccumulator> accumulator_;
  frame::ResultQueue<Average> results_{frame::Delivery::kEvery, this, &MainDialog::Show};

  analysis::RowClock row_clock_;
  std::vector<float> period_;  ///< Empty before the first average of this measurement.
  ResultKind exported_ = kPeriodResult;
  bool running_ = true;
  /// Until there is a Y view, the next period sets it.
  bool has_y_view_ = false;
};

}  // namespace qelora::syncaverage
