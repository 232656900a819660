#pragma once

#include <QDialog>

#include "frame/editable_table.h"
#include "generators/randshake/profile.h"

class QLabel;

namespace qelora::randshake {

/// "Расписание виброиспытаний". Only "Применить" changes the profile; edits stay in the list until that, "Отменить" or
/// `LoadSchedule`.
class CRSXSchedule : public QDialog {
 public:
  /// The profile outlives the dialog's use.
  CRSXSchedule(RandomProfile& profile, QWidget* parent);

  void LoadSchedule();
  /// Whether "Применить" would change the profile.
  bool HasEdits() const { return Edited() != profile_; }

 private:
  RandomProfile Edited() const;
  void StoreSchedule();
  void OnCellEdited(int row, int column);
  void UpdateTotals();

  RandomProfile& profile_;
  frame::CListCtrlEx* table_;
  QLabel* total_;
};

}  // namespace qelora::randshake
