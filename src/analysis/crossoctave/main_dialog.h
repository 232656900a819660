#pragma once

#include <QTimer>
#include <vector>

#include "analysis/bands/chart/band_chart.h"
#include "analysis/common/cross_side_panel.h"
#include "analysis/crossoctave/remote.h"
#include "analysis/crossoctave/result.h"
#include "analysis/crossoctave/settings.h"
#include "analysis/crossoctave/worker.h"
#include "analysis/windows/child_windows.h"
#include "frame/instrument.h"

namespace qelora::crossoctave {

/// The cross spectrum of two channels in fractional-octave bands.
class CcrossoctaveDlg : public frame::Instrument<Settings> {
 public:
  CcrossoctaveDlg();

  const analysis::ChildWindows& windows() const { return windows_; }
  /// The last completed average; silence before the first.
  const Result& last_result() const { return result_; }

 private:
  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void CollectSettings(Settings& settings) override;
  void OpenParameters() override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

  const frame::ChannelInfo& Channel(int side) const { return channels()[settings().channels[side]]; }
  void KeepFractionOfOpenSpectrogram(const Settings& previous);
  void RenewBands();
  void RenewChart(const analysis::SpectrumInfo& info, frame::SettingsSource source);
  analysis::SpectrumInfo Describe() const;
  /// For use while settings are applied: the reader stands still then, and must not wait for the user.

  void Start();
  void Stop();
  void OnResultReady(const analysis::CrossBands& average);
  void ShowResult();
  void ShowReadouts();
  void OnTimer();
  void WriteOctaveResults(const QString& path);

  analysis::BandChart* chart_ = new analysis::BandChart;
  analysis::CrossSidePanel* side_ =
      new analysis::CrossSidePanel({.power = "%f", .phase = "%7.2f", .coherence = "%6.4f", .response = "%6.4f"});
  QTimer timer_;
  analysis::ChildWindows windows_{analysis::Analyser::kCrossoctave, *this, *chart_};
  Worker worker_{reader(), port(), std::bind_front(&CcrossoctaveDlg::OnResultReady, this)};

  std::vector<double> frequencies_hz_;
  Presentation presentation_;
  Result result_;
  Command host_request_ = Command::kSendNothing;
};

}  // namespace qelora::crossoctave
