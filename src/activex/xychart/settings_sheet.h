#pragma once

#include <QDialog>
#include <array>

#include "activex/xychart/model.h"

class QGroupBox;
class QPushButton;

namespace qelora::xychart {

/// What the settings sheet edits.
struct SheetValues {
  struct Bounds {
    double lower;
    double upper;
  };

  explicit SheetValues(const Model& model);

  /// An upper bound that is not above the lower one is taken as the lower plus 0.1.
  void ApplyTo(Model& model) const;

  std::array<Bounds, 4> bounds;  ///< By `AxisId`.
  int plane_code;
  bool horizontal_lines;
  bool vertical_lines;
  Colors colors;
};

/// The dialog of a chart's bounds, grid lines, plane and colours.
class CPropSheet : public QDialog {
  Q_OBJECT

 public:
  CPropSheet(const SheetValues& values, QWidget* parent);

 signals:
  /// The user has pressed OK or Apply.
  void Applied(const SheetValues& values);

 private:
  QWidget* MakeDisplayPage();
  QGroupBox* MakeBoundsGroup();
  QWidget* MakeBoundEdit(double& bound, const QString& tip);
  QGroupBox* MakeLinesGroup();
  QGroupBox* MakePlaneGroup();
  QWidget* MakeColorsPage();
  QPushButton* MakeColorButton(activex::OleColor& color, const QString& caption, const QString& tip);
  void MarkModified();

  SheetValues values_;
  QPushButton* apply_button_;
};

}  // namespace qelora::xychart
