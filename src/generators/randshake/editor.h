#pragma once

#include <QDialog>

#include "activex/glchart/glchart_ctrl.h"
#include "frame/editable_table.h"
#include "generators/common/control/shaker_info.h"
#include "generators/randshake/profile.h"

class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QRadioButton;

namespace qelora::randshake {

/// "Редактирование профиля виброиспытаний": breakpoints, tones, scale and lines. Only "Применить", which accepts the
/// dialog, changes the profile.
class CRSXEditor : public QDialog {
 public:
  /// The profile and the shaker outlive the dialog's use.
  CRSXEditor(RandomProfile& profile, const shaker::SHAKERINFO& shaker, QWidget* parent);

  /// Shows the profile as it is, for inputs at this rate.
  void LoadTables(double rate_hz);
  /// Whether "Применить" would change the profile.
  bool HasEdits() const;

 private:
  QLayout* BuildSideColumn();
  QWidget* BuildPointGroup();
  QWidget* BuildToneGroup();

  /// The profile with what the controls hold now.
  RandomProfile Edited() const;
  /// That, as it is stored.
  RandomProfile Tidied() const;
  void StoreTables();
  void FillLinesList();
  void FillAveragesList();
  void BuildPreview();
  void ScaleToRequiredRms();
  /// Limits what the box holds, and returns it.
  double TakeRequiredRms();
  void Validate();

  RandomProfile& profile_;
  const shaker::SHAKERINFO& shaker_;
  double rate_hz_;
  double required_rms_g_ = 0;

  glchart::CGlchartCtrl* chart_;
  frame::CListCtrlEx* points_;
  frame::CListCtrlEx* tones_;
  QRadioButton* linear_;
  QRadioButton* logarithmic_;
  QLabel* rms_;
  QLineEdit* required_rms_;
  QComboBox* lines_;
  QComboBox* averages_;
  QLabel* complaint_;
  QPushButton* apply_;
};

}  // namespace qelora::randshake
