#pragma once

#include "activex/glchart/glchart_ctrl.h"
#include "generators/Shock/profile.h"
#include "generators/common/shocks/profile_editor.h"

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QLabel;

namespace qelora::shock {

/// Edits the pulse and the series, and shows the pulse and the motion that it takes.
class CShockEditor : public shaker::ShockProfileEditor {
 public:
  CShockEditor(const shaker::SHAKERINFO& shaker, QWidget* parent);

  /// As it was last applied or loaded.
  const SHOCKPROFILE& Profile() const { return applied_; }
  bool HasEdits() const override { return working_ != applied_; }
  /// Brings it into the editor's ranges. Its amplitudes are in `unit`.
  void Load(const SHOCKPROFILE& profile, const QString& unit);

 private:
  void ScaleAccelerations(double factor) override;
  void Apply() override { applied_ = working_; }
  void Revert() override;
  void ShowProfile() override;

  QWidget* BuildShapeGroup();
  QWidget* BuildDirectionGroup();
  QWidget* BuildPulseGroup();
  QLayout* BuildSeriesGroups();
  /// Makes a check box, or a group that has one, edit a flag of the working copy.
  template <typename Box>
  Box* Bind(Box* box, const QString& name, bool& flag);
  void ShowPreview();

  SHOCKPROFILE applied_;
  SHOCKPROFILE working_;

  glchart::CGlchartCtrl* chart_;
  QLabel* summary_;
  QComboBox* type_;
  QButtonGroup* direction_;
  QCheckBox* seismic_;
  QCheckBox* compensation_;
  shaker::IndicatorGroup* pulse_;
  shaker::IndicatorGroup* preliminary_;
  shaker::IndicatorGroup* autosave_;
  Lamp* amplitude_;
  Lamp* rise_;
  Lamp* fall_;
  Lamp* preliminary_amplitude_;
};

}  // namespace qelora::shock
