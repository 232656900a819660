#pragma once

#include <vector>

#include "analysis/bands/analyser/band_chart.h"
#include "analysis/common/cross_dialog.h"
#include "analysis/crossoctave/remote.h"
#include "analysis/crossoctave/result.h"
#include "analysis/crossoctave/settings.h"
#include "analysis/crossoctave/worker.h"
#include "analysis/windows/child_windows.h"

namespace qelora::crossoctave {

/// The cross spectrum of two channels in fractional-octave bands.
class CcrossoctaveDlg : public analysis::CrossDialog<Settings, analysis::BandChart> {
 public:
  CcrossoctaveDlg();

  const analysis::ChildWindows& windows() const { return windows_; }
  const analysis::CrossSpectrum& spectrum() const override { return result_.spectrum(); }

 private:
  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void CollectSettings(Settings& settings) override;
  void OpenParameters() override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerStartFile(int start) override;
  void OnServerSetTime(float time_s) override;
  void SetProcessing(bool on) override;
  void WriteResultFile(const QString& path) override;

  void RenewBands();
  void RenewChart(const analysis::SpectrumInfo& info, frame::SettingsSource source);
  void ShowLevels();
  analysis::SpectrumInfo Describe() const;
  void OnResultReady(const Worker::Average& average);
  void FeedWindows(analysis::Fed fed);

  analysis::ChildWindows windows_{analysis::Analyser::kCrossoctave, *this, *chart_};
  Worker worker_{reader(), port(), std::bind_front(&CcrossoctaveDlg::OnResultReady, this)};

  std::vector<double> frequencies_hz_;
  Presentation presentation_;
  Result result_;
  Command host_request_ = Command::kSendNothing;
};

}  // namespace qelora::crossoctave
