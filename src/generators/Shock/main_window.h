#pragma once

#include "generators/Shock/editor.h"
#include "generators/Shock/report.h"
#include "generators/common/shocks/shock_window.h"

namespace qelora::shock {

class CShockDlg : public shaker::ShockWindow {
 public:
  CShockDlg();

 private:
  std::optional<shaker::ProfileError> LoadProfile(const QString& path) override;
  bool SaveProfile(const QString& path) const override;
  std::optional<shaker::JournalEntry> CheckTest() const override;
  std::unique_ptr<shaker::ControlLaw> BeginTest(const shaker::LawContext& context) override;
  QStringList SetupLines() const override;

  shaker::SeriesFacts Describe(const QString& device) const override;
  shaker::PeakMotion LeastMotion(const QString& unit) const override;
  QString ProfileText() const override { return DescribeProfile(editor_->Profile(), editor_->unit()); }
  Band ResponseBand() const override { return {kLowestHz, editor_->Profile().HighestHz(), "Частота %.2f Гц"}; }
  bool HasTestedProfile() const override { return editor_->Profile() == tested_.profile; }
  void KeepProfile() override { tested_ = {editor_->Profile(), InputRate()}; }
  std::vector<float> RequiredPulse() const override { return tested_.pulse; }
  void SetUpShockChart() override;
  void DrawShock() override;
  void OnShockCounted() override { report_->Autosave(); }

  RequiredShock tested_{{}, shaker::kInputRateHz};
  CShockEditor* editor_;
  CReport* report_;
};

}  // namespace qelora::shock
