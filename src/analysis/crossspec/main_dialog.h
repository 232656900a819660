#pragma once

#include <vector>

#include "analysis/common/cross_dialog.h"
#include "analysis/crossspec/floating_windows.h"
#include "analysis/crossspec/remote.h"
#include "analysis/crossspec/settings.h"
#include "analysis/crossspec/spectrum_chart.h"
#include "analysis/crossspec/worker.h"

namespace qelora::crossspec {

/// The narrow-band cross spectrum of two channels.
class MainDialog : public analysis::CrossDialog<Settings, SpectrumChart> {
 public:
  MainDialog();

  const FloatingWindows& windows() const { return windows_; }
  const analysis::CrossSpectrum& spectrum() const override { return spectrum_; }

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
  void SetProcessing(bool on) override;
  void WriteResultFile(const QString& path) override;

  double RateHz() const { return analysis::DecadeRate(Channel(0).rate_hz, settings().decade); }

  void ForgetSpectrum();
  /// Also for a stopped analyser, which has no other spectrum.
  void FeedAgain();
  void OnSpectrum(const Worker::Average& average);

  FloatingWindows windows_{*this, *chart_};
  analysis::WaitingTitle title_{*this};
  Worker worker_{reader(), title_, std::bind_front(&MainDialog::OnSpectrum, this)};

  analysis::CrossSpectrum spectrum_;
  std::vector<double> frequencies_hz_;
  /// For result files. It is not kept from one run to the next.
  QString comment_;
  Command host_request_ = Command::kSendNothing;
};

}  // namespace qelora::crossspec
