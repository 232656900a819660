#pragma once

#include <QDialog>
#include <array>

#include "activex/xychart/model.h"

namespace qelora::xychart {

/// What the settings sheet edits.
struct SheetValues {
  struct Bounds {
    double lower;
    double upper;
  };

  explicit SheetValues(const Model& model);

  /// An upper bound that is not above the lower one becomes the lower plus 0.1.
  void OrderBounds();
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
  SheetValues values_;
};

}  // namespace qelora::xychart
