#pragma once

#include <QDialog>
#include <vector>

#include "frame/editable_table.h"
#include "generators/common/control/shaker_info.h"

class QLineEdit;
class QMenu;

namespace qelora::shakerprofile {

/// Edits the shaker in use and the catalogue of shakers. Nothing is written until the user saves.
class CShakerprofileDlg : public QDialog {
 public:
  CShakerprofileDlg();

  /// Asks first when something is not saved. It does not wait for the answer, and the end of the session needs none.
  void reject() override;

 private:
  QLayout* BuildFields();
  QLayout* BuildCommands();

  void ShowCurrentShaker(const shaker::SHAKERINFO& shaker);
  void ShowRow(int row);
  int SelectedRow() const;

  void OnSaveShaker();
  void OnSaveCatalogue();
  void OnAddRow();
  void OnDeleteRow();
  void OnSelectShaker();
  void OnCellChanged(int row, int column);
  void ChooseOrientation(int row);
  void ReportFailedSave(const QString& path);
  bool IsShakerSaved() const;
  bool IsAllSaved() const { return IsShakerSaved() && catalogue_ == saved_catalogue_; }

  shaker::SHAKERINFO current_;  ///< as last shown in the fields
  std::vector<shaker::SHAKERINFO> catalogue_;
  // As in the files.
  shaker::SHAKERINFO saved_;
  std::vector<shaker::SHAKERINFO> saved_catalogue_;
  std::vector<QLineEdit*> fields_;
  frame::CListCtrlEx* list_;
};

}  // namespace qelora::shakerprofile
