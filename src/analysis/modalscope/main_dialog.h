#pragma once

#include <QTimer>
#include <memory>
#include <optional>

#include "analysis/modalscope/lists.h"
#include "analysis/modalscope/scope.h"
#include "analysis/modalscope/side_panel.h"
#include "analysis/modalscope/spectrum_window.h"
#include "frame/instrument.h"

namespace qelora::modalscope {

/// The modal analyser's window. It shows the running signals until a shock is captured, and then holds that, with its
/// figures, until detection is started again.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  // What the shell calls.
  void Validate(Settings& settings) const override { modalscope::Validate(settings, channels()); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void OnClosing() override;

  void LayOut();
  void ConnectControls();
  void ApplyInterval();
  void ToggleAutoStart(bool on);
  void ToggleJournal(bool on);

  // Detecting.
  void RestartDetection();
  /// Takes the names, units and levels of the channels over.
  void DescribeSource();
  /// On the reader's thread.
  void ProcessBlock(const frame::Block& block);
  /// Sends the reader back to running blocks, the next of which ends at that time.
  void ReadRunningBlocks(double end_s);

  // Results.
  void Show(const Snapshot& snapshot);
  void ShowState(DetectState state);
  void ShowShock(const Shock& shock);
  void ShowCapture();
  void StartCountdown();
  void ShowAnalysisWindow();
  void Analyse();
  void SendCurves();
  void AskAndSave(const frame::ResultDialog& dialog, const QString& text);
  void Save(const QString& path, const QString& text);

  const Sizes& sizes() const { return worker_->detection().sizes; }

  Scope* scope_;
  ParameterList* parameters_;
  JournalList* journal_;
  SidePanel* side_ = new SidePanel;
  std::unique_ptr<SpectrumWindow> spectrum_window_;
  QTimer level_timer_;
  QTimer auto_start_timer_;

  // The reader's while it runs.
  std::optional<Worker> worker_;  ///< There from the first settings on.
  /// Where the running blocks go on should the capture fail.
  double resume_s_ = 0;
  frame::ResultQueue<Snapshot> snapshots_{frame::Delivery::kLatest, this, &MainDialog::Show};

  /// A capture is held, or the user has stopped the signals.
  bool frozen_ = false;
  DetectState state_ = DetectState::kLearning;
  Source source_;
  Signals shown_;
  /// Whether that has come from the channels.
  bool has_signals_ = false;
  // Of the last shock.
  std::optional<Source> shock_source_;
  Pair<double> pulse_noise_ = {};
};

}  // namespace qelora::modalscope
