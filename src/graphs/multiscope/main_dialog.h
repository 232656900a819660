#pragma once

#include "graphs/common/scope_dialog.h"
#include "graphs/multiscope/screen.h"
#include "graphs/multiscope/settings.h"
#include "graphs/multiscope/side_panel.h"
#include "graphs/multiscope/sweep_reader.h"

namespace qelora::multiscope {

/// The remote commands beside `graphs::ScopeCommand`.
enum Command {
  kSelectWindow = 0,
  kSetChannel = 1,  ///< of the selected window
  kSetUpdate = 2,
  kSetLastWindow = 3,
  kSetCombined = 9,
  kSetBottom = 10,
  kSetHeight = 11,
  kSetMarkers = 12,
};

/// Shows up to eight channels against time, or a result file.
class MainDialog : public graphs::ScopeDialog<Settings> {
 public:
  MainDialog();

 private:
  /// Of the window's height, a graph that is added needs so much; one that is there stays down to the second figure.
  static constexpr int kNewGraphHeight = 80;
  static constexpr int kKeptGraphHeight = 75;

  void SetDefaults(Settings& settings) override;
  void Validate(Settings& settings) const override;
  void CollectSettings(Settings& settings) override { screen_->StoreRanges(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void resizeEvent(QResizeEvent* event) override;

  void ShowSweep(const graphs::Sweep& sweep);
  void FollowPulseLength(const graphs::Sweep& sweep);
  void ShowCursorTime();
  void OpenTable();
  void CloseTable();

  Screen* screen_;
  SidePanel* side_;
  int selected_window_ = 0;
  int graph_height_ = kNewGraphHeight;
  /// Whether the sweep on screen is a result file's.
  bool shows_table_ = false;

  /// The first window's channel and the time of the pulse record whose length became the interval.
  std::pair<std::int32_t, double> followed_pulse_;

  SweepPlan plan_;
  frame::ResultQueue<graphs::Sweep> sweeps_{frame::Delivery::kLatest, this, &MainDialog::ShowSweep};
  SweepReader sweep_reader_;
};

}  // namespace qelora::multiscope
