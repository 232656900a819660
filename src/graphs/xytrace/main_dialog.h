#pragma once

#include <array>
#include <optional>
#include <span>

#include "frame/chosen_channels.h"
#include "frame/dialog_qel.h"
#include "graphs/xytrace/controls.h"
#include "graphs/xytrace/pairing.h"
#include "graphs/xytrace/plot.h"
#include "platform/clock.h"

namespace qelora::xytrace {

/// Plots the readings of two meters, which it runs; it measures nothing itself.
class MainDialog : public frame::CDialog_QEL {
 public:
  explicit MainDialog(const platform::Clock& clock = platform::SystemClock());

 private:
  void ConnectControls();
  void ExplainFailedStart();

  // A block is a header and the settings text; the file is the text alone.
  QByteArray DefaultBlock() override;
  QByteArray CollectBlock() override;
  void ApplyBlock(const QByteArray& block, frame::SettingsSource source) override;
  std::optional<QByteArray> LoadParameters() override;
  bool SaveParameters() override;
  void KeepChosen(frame::ChannelList& present) const override { following_.KeepIn(present); }
  void OnServerModify(int reason) override;
  void OnClosing() override;

  QString SettingsPath() const;
  QByteArray SettingsText();

  /// Chooses those channels of the stored settings that have been listed since.
  void ChooseAwaited();
  /// Finds the chosen channels in the present list, and passes them to the panel, the plot and the meters.
  void FollowChannels();
  /// Keeps in the settings what the measured channels are called now: they may have been renamed, and the first one is
  /// measured without having been picked.
  void NameMeasured();
  /// Those that the axis's meter needs.
  std::span<const ChosenChannel> Measured(const std::array<ChosenChannels, 2>& chosen, Axis axis) const;
  /// Whether the axis has anything to measure now that belongs to the curve.
  bool HasSignal(Axis axis) const;
  void PickChannel(Axis axis, int place, int channel);
  void StartInstrument(Axis axis);
  /// Starts the meters that do not run.
  void EnsureInstruments();
  void DescribeSource(Axis axis);
  /// The first one whose channel is so slow that its meter gives only a reading a second.
  std::optional<Axis> SlowAxis() const;
  void ClearCurve();
  void PrepareRun();
  void SetRunning(bool is_running);
  void TakeReading(Axis axis, float value);
  /// Until both axes have given a reading again.
  void BeginGap(Axis axis);
  /// Leaves the time since the last point empty when there was a gap.
  void PlotGap();
  void CloseAfterMeter();
  void AskAndSave();

  Settings settings_;
  std::array<ChosenChannels, 2> chosen_;
  /// The names of those that have yet to be listed, with channel 0 in their place.
  std::array<std::array<QString, 2>, 2> awaited_;
  frame::ChosenChannels following_;
  std::array<MeterSlot, 2> meters_;
  const platform::Clock& clock_;
  Pairing pairing_;
  platform::Clock::SteadyTime last_point_time_;
  bool has_gap_ = false;  ///< Since the last point.
  bool is_running_ = false;
  bool has_lost_meter_ = false;

  Plot* plot_ = new Plot;
  CControlsDlg* controls_ = new CControlsDlg(settings_, port());
};

}  // namespace qelora::xytrace
