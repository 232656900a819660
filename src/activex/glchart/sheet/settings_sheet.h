#pragma once

#include <QDialog>

#include "activex/glchart/sheet/sheet_values.h"

namespace qelora::glchart {

/// The modeless sheet of a chart's settings. "Применить" accepts it; "Отменить", or going to another window, rejects
/// it. It deletes itself when it closes.
class SettingsSheet : public QDialog {
  Q_OBJECT

 public:
  SettingsSheet(SheetValues values, bool with_scale_page, int page, QWidget* parent);

  /// Shows the sheet with its corner at `corner`, as far as it then fits on the screen.
  void ShowAt(QPoint corner);

  const SheetValues& Values() const { return values_; }

 signals:
  void PageChosen(int page);

 protected:
  bool event(QEvent* event) override;

 private:
  SheetValues values_;
};

}  // namespace qelora::glchart
