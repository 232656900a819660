#pragma once

#include <QDialog>

#include "activex/glchart/glchart_ctrl.h"
#include "activex/lampctl/lampctl_ctrl.h"
#include "frame/editable_table.h"
#include "generators/sweepshake/profile.h"

class QButtonGroup;
class QStatusBar;

namespace qelora::sweepshake {

/// "Профиль виброиспытаний". Edits change the profile at once. "Применить" checks it against the shaker, and
/// "Отменить" goes back to the bands that were last applied or loaded.
class CSweepEditor : public QDialog {
 public:
  /// The shaker outlives the editor's use.
  CSweepEditor(const shaker::SHAKERINFO& shaker, QWidget* parent);

  SweepProfile Profile() const;
  bool HasInterval() const { return bands_.size() >= 2; }
  void Load(const SweepProfile& profile);

 private:
  QLayout* BuildSideColumn();
  void OnCellClicked(int row, int column);
  void Apply();
  void Revert();
  void Close();
  int SelectedRow() const;
  void FillTable();
  void Redraw();

  const shaker::SHAKERINFO& shaker_;
  Bands bands_;
  Bands snapshot_;

  frame::CListCtrlEx* table_;
  glchart::CGlchartCtrl* chart_;
  QStatusBar* status_;
  QButtonGroup* unit_;
  QButtonGroup* direction_;
  activex::CLampctlCtrl* passes_;
  activex::CLampctlCtrl* percent_;
};

}  // namespace qelora::sweepshake
