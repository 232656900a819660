#pragma once

#include "generators/common/main_window.h"
#include "generators/randshake/analysers.h"
#include "generators/randshake/editor.h"
#include "generators/randshake/project_file.h"
#include "generators/randshake/random_law.h"
#include "generators/randshake/report.h"
#include "generators/randshake/schedule_editor.h"

namespace qelora::randshake {

class CRandshakeDlg : public shaker::MainWindow {
 public:
  CRandshakeDlg();

 private:
  using Lamp = activex::CLampctlCtrl;

  std::optional<shaker::ProfileError> LoadProfile(const QString& path) override;
  bool SaveProfile(const QString& path) const override;
  std::optional<shaker::JournalEntry> CheckTest() const override;
  std::unique_ptr<shaker::ControlLaw> BeginTest(const shaker::LawContext& context) override;
  QStringList SetupLines() const override;
  bool HasTestedProfile() const override;
  void OnResumedAfterAlarm() override { peaks_left_->SetValue(static_cast<float>(allowed_peaks_)); }
  void OnTestEnded() override;
  void OnIdle() override;

  Project CurrentProject() const;
  /// The profile as a test would run it at the present rate, which may soon be another.
  RandomProfile FittedProfile() const;
  void UpdateAnalysers();
  /// After any change of the profile.
  void BuildTargetPsd();
  void ShowProgress(const RandomProgress& progress);
  void DrawCurves();
  void LimitChartZoom();

  // main_window_indicators.cpp
  void BuildIndicators();
  void BuildLevelGroup();
  void ShowLevel(double level);
  void ShowStatus(const RandomStatus& status);
  LiveSettings CurrentLiveSettings() const;
  void TellLiveSettings();

  RandomProfile profile_;
  double rate_hz_ = shaker::kInputRateHz;
  Target target_{profile_, rate_hz_};
  RandomResults results_{profile_, rate_hz_};
  shaker::Recording recording_;
  Analysers analysers_{data()};
  /// As shown: a share of the profile's power.
  double level_ = 1;
  int allowed_peaks_ = 0;

  CRSXEditor* editor_;
  CRSXSchedule* schedule_;
  CRSXReport* report_;
  Lamp* full_rms_;
  Lamp* required_rms_;
  Lamp* control_rms_;
  Lamp* peak_;
  Lamp* voltage_;
  Lamp* averages_;
  Lamp* peak_limit_;
  Lamp* peaks_left_;
  shaker::TransferFields transfer_;
  Lamp* level_percent_;
  Lamp* level_db_;
  QAction* manual_level_;
};

}  // namespace qelora::randshake
