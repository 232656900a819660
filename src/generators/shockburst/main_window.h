#pragma once

#include "generators/common/shocks/shock_window.h"
#include "generators/shockburst/editor.h"
#include "generators/shockburst/report.h"

namespace qelora::shockburst {

class CShockburstDlg : public shaker::ShockWindow {
 public:
  CShockburstDlg();

 private:
  std::optional<shaker::ProfileError> LoadProfile(const QString& path) override;
  bool SaveProfile(const QString& path) const override;
  std::optional<shaker::JournalEntry> CheckTest() const override;
  std::unique_ptr<shaker::ControlLaw> BeginTest(const shaker::LawContext& context) override;
  QStringList SetupLines() const override;
  /// The profile's control channel, if it is there.
  std::vector<shaker::CHANNELINFO> TestRows() const override;
  QStringList MissingControls() const override;
  QString TestName() const override;

  shaker::SeriesFacts Describe(const QString& device) const override;
  shaker::PeakMotion LeastMotion(const QString& unit) const override;
  QString ProfileText() const override;
  Band ResponseBand() const override;
  bool HasTestedProfile() const override { return editor_->Profile() == tested_.profile; }
  void KeepProfile() override { tested_ = {editor_->Profile(), InputRate()}; }
  void SetUpShockChart() override;
  void DrawShock() override { tested_.Draw(chart(), series().results.control.last, series().facts.unit); }

  RequiredBurst tested_{{}, shaker::kInputRateHz};
  CShockburstEditor* editor_;
};

}  // namespace qelora::shockburst
