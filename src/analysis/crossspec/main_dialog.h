#pragma once

#include <QTimer>
#include <vector>

#include "analysis/common/cross_side_panel.h"
#include "analysis/common/units.h"
#include "analysis/crossspec/floating_windows.h"
#include "analysis/crossspec/remote.h"
#include "analysis/crossspec/settings.h"
#include "analysis/crossspec/spectrum_chart.h"
#include "analysis/crossspec/worker.h"
#include "frame/instrument.h"

namespace qelora::crossspec {

/// The narrow-band cross spectrum of two channels.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

  const FloatingWindows& windows() const { return windows_; }
  /// The last completed average; zeros before the first.
  const analysis::CrossSpectrum& spectrum() const { return spectrum_; }

 private:
  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void CollectSettings(Settings& settings) override;
  void OpenParameters() override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerModify(int reason) override;
  void OnServerFileMode(int reading) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void mouseReleaseEvent(QMouseEvent* event) override;

  const frame::ChannelInfo& Channel(int side) const { return channels()[settings().channels[side]]; }
  double RateHz() const { return analysis::DecadeRate(Channel(0).rate_hz, settings().decade); }
  QString Unit() const { return analysis::CrossUnit(Channel(0).unit, Channel(1).unit, settings().integration); }

  void SetRunning(bool running);
  void ForgetSpectrum();
  void OnSpectrum(const analysis::CrossSpectrum& spectrum);
  void ShowSpectrum();
  void ShowReadouts();
  void ShowLevels();
  void OnRecord();
  void WriteResultFile(const QString& path);

  SpectrumChart* chart_ = new SpectrumChart;
  analysis::CrossSidePanel* side_ =
      new analysis::CrossSidePanel({.power = "%.3g", .phase = "%.2f", .coherence = "%.4f", .response = "%.3g"});
  QTimer level_timer_;
  FloatingWindows windows_{*this, *chart_};
  Worker worker_{reader(), std::bind_front(&MainDialog::OnSpectrum, this)};

  analysis::CrossSpectrum spectrum_;
  std::vector<double> frequencies_hz_;
  /// For result files. It is not kept from one run to the next.
  QString comment_;
  RemoteCode unit_request_ = kSendNothing;
};

}  // namespace qelora::crossspec
