#pragma once

#include "generators/common/main_window.h"
#include "generators/sweepshake/editor.h"
#include "generators/sweepshake/report.h"
#include "generators/sweepshake/sweep_law.h"

namespace qelora::sweepshake {

class CSweepshakeDlg : public shaker::MainWindow {
 public:
  CSweepshakeDlg();

 private:
  using Lamp = activex::CLampctlCtrl;
  /// What the server was last told.
  struct ReferenceDescription {
    float rate_hz = 0;
    float full_scale_mv = 0;
    std::int32_t source = 0;  ///< The server's number of the channel whose clock they go by.

    bool operator==(const ReferenceDescription&) const = default;
  };

  std::optional<shaker::ProfileError> LoadProfile(const QString& path) override;
  bool SaveProfile(const QString& path) const override;
  std::optional<shaker::JournalEntry> CheckTest() const override;
  std::unique_ptr<shaker::ControlLaw> BeginTest(const shaker::LawContext& context) override;
  QStringList SetupLines() const override;
  bool HasTestedProfile() const override { return editor_->Profile().bands == results_.profile.bands; }
  void OnResumedAfterAlarm() override { recording_.DropLast(); }
  void OnTestEnded() override;
  void OnIdle() override;

  void BuildIndicators();
  void OnProfileEdited();
  /// How many rows have a measured curve.
  int UsedRows() const;
  SweepSetup CurrentSetup() const;
  void ShowProgress(const SweepProgress& progress);
  void DrawChannelCurves(double frequency_hz);
  void DescribeReferences();

  SweepResults results_{{}, {}};
  shaker::Recording recording_;
  References references_;
  ReferenceDescription reference_description_;

  CSweepEditor* editor_;
  CSweepReport* report_;
  Lamp* frequency_;
  Lamp* required_;
  Lamp* acceleration_;
  Lamp* velocity_;
  Lamp* displacement_;
  Lamp* passes_left_;
  Lamp* voltage_;
  shaker::TransferFields transfer_;
  Lamp* ramp_up_;
  Lamp* control_;
  QWidget* coefficients_;
};

}  // namespace qelora::sweepshake
