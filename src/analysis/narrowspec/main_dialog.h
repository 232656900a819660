#pragma once

#include <QTimer>
#include <memory>
#include <optional>
#include <vector>

#include "analysis/common/picture_rows.h"
#include "analysis/common/waiting_title.h"
#include "analysis/narrowspec/remote.h"
#include "analysis/narrowspec/settings.h"
#include "analysis/narrowspec/side_panel.h"
#include "analysis/narrowspec/spectrum_chart.h"
#include "analysis/narrowspec/worker.h"
#include "analysis/windows/child_windows.h"
#include "frame/instrument.h"

namespace qelora::narrowspec {

/// The narrow-band analyser's window. It leads settings to the worker, and the worker's results to the chart, the child
/// windows, the result file and the unit host.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  /// A completed average, and where it ends.
  struct Row {
    std::vector<float> levels;
    double end_s;
  };

  // What the shell calls.
  void Validate(Settings& settings) const override { narrowspec::Validate(settings); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  void mouseReleaseEvent(QMouseEvent* event) override;

  // The steps of applying settings.
  void KeepBandOfOpenSpectrogram(const Settings& previous);
  /// Prepares the reader. False when the powers that it reads are the same as before.
  bool RenewWorker(const Settings& previous);
  void RenewChart(const Settings& previous, frame::SettingsSource source);
  void RenewChildWindows(const Settings& previous);

  // Running.
  void Start();
  void Stop();
  void StartReader();
  void RestartHolding();

  // Results.
  void Show(const Snapshot& snapshot);
  void ShowPeak();
  void ShowRow(const Row& row);
  void ShowInputLevel();
  void TakeNormFromHost(std::span<const float> levels);
  /// For each line; empty when there is no norm.
  std::vector<float> NormLevels() const;
  void AskAndSave();
  void Save(const QString& path);

  const frame::ChannelInfo& channel() const { return channels()[settings().channel]; }
  const Measurement& measurement() const { return worker_->measurement(); }

  analysis::WaitingTitle title_{*this};
  SpectrumChart* chart_ = new SpectrumChart;
  SidePanel* side_ = new SidePanel;
  analysis::ChildWindows windows_{analysis::Analyser::kNarrowspec, *this, *chart_};
  QTimer input_level_timer_;

  std::unique_ptr<Worker> worker_;  ///< There from the first settings on.
  frame::ResultQueue<Snapshot> snapshots_{frame::Delivery::kLatest, this, &MainDialog::Show};
  frame::ResultQueue<Row> rows_{frame::Delivery::kEvery, this, &MainDialog::ShowRow};
  bool running_ = true;

  Snapshot shown_;
  std::optional<analysis::FrequencyCurve> norm_;
  Command host_request_ = Command::kSendNothing;
};

}  // namespace qelora::narrowspec
