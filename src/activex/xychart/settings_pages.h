#pragma once

#include <QWidget>
#include <vector>

#include "activex/xychart/settings_sheet.h"

class QGroupBox;
class QLineEdit;
class QPushButton;

/// The pages of the settings sheet. Each edits the sheet's values in place.
namespace qelora::xychart {

/// The bounds, the grid lines and the plane.
class CPage1 : public QWidget {
  Q_OBJECT

 public:
  explicit CPage1(SheetValues& values);

  /// Rewrites the bounds' texts from their values.
  void ShowBounds();

 signals:
  void Modified();

 private:
  QGroupBox* MakeBoundsGroup();
  QWidget* MakeBoundEdit(double& bound, const QString& tip);
  QGroupBox* MakeLinesGroup();
  QGroupBox* MakePlaneGroup();

  SheetValues& values_;
  struct BoundEdit {
    QLineEdit* edit;
    double* bound;
    double shown;  ///< The last bound written into the box, which an entry that is none gives way to.
  };

  std::vector<BoundEdit> bound_edits_;
};

/// The colours.
class CPage2 : public QWidget {
  Q_OBJECT

 public:
  explicit CPage2(Colors& colors);

 signals:
  void Modified();

 private:
  QPushButton* MakeColorButton(activex::OleColor& color, const QString& caption, const QString& tip);
};

}  // namespace qelora::xychart
