#pragma once

#include <QRect>
#include <QString>

#include "activex/chart/scale_step.h"
#include "activex/common/ole_color.h"
#include "activex/grid/curves.h"
#include "activex/grid/view_window.h"

namespace qelora::grid {

/// The bits of `TypeAbs`.
enum AxisFlag {
  kNoVerticalLines = 1,    ///< Also no uniform X labels.
  kOwnCoordinates = 2,     ///< X labels and the X read-out come from `AltC`.
  kNoHorizontalLines = 4,  ///< Also no Y labels.
  kAlwaysYLabels = 8,
  kAlwaysUniformXLabels = 16,  ///< Also switches `kOwnCoordinates` off.
};

struct Colors {
  activex::OleColor background = 0;
  activex::OleColor grid = 0;
  activex::OleColor cursor = 0;
  activex::OleColor digits = 0;
  activex::OleColor legend = 0;
};

/// The pixel columns that stand for the point under the cursor.
struct CursorBand {
  int column;
  int width;
};

/// All that a grid shows, and what the user can do to it; it knows no widget and paints nothing.
struct Model {
  ViewWindow window;
  Curves curves;
  Colors colors;
  int cursor = 0;           ///< Index of the point under the cursor.
  int visible_points = -1;  ///< How many points are drawn; -1 for all.
  int axis_flags = 0;
  int last_line_type = 1;  ///< The line type written last, to whichever curve.
  bool logarithmic = false;
  bool markers = true;
  int wash_alpha = 150;
  QString caption;
  QString x_format = "x=%7.2f";
  QRect plot{16, 16, 100, 100};  ///< As laid out by the latest frame.

  /// Makes the window drawable and the cursor a valid index; runs before every frame and export.
  void Settle();

  bool HasYLabels() const { return !(axis_flags & kNoHorizontalLines) || (axis_flags & kAlwaysYLabels); }
  bool HasUniformXLabels() const { return !(axis_flags & kNoVerticalLines) || (axis_flags & kAlwaysUniformXLabels); }
  bool UsesOwnCoordinates() const;

  /// The X that read-outs and exports give for a point.
  double ShownX(int index) const;

  CursorBand Cursor() const;
  void KeepCursorInView();
  /// Moves the cursor by `points`, not beyond the window.
  void StepCursor(int points);
  /// Moves the cursor a fifth of its way to a pixel column, and at least one point unless it is there.
  void ApproachCursor(int column);

  /// Fits the Y window to the shown curves in the X window.
  void AutoScaleY();

  /// The coarse step of a click in a zone, and the fine one of a wheel notch.
  void Click(chart::Zone zone);
  void Wheel(chart::Zone zone, bool forwards);

 private:
  double PixelsPerPoint() const;
  double FirstIndexInView() const;
  void ApplyToX(chart::ScaleStep step);
  void ApplyToY(chart::ScaleStep step);
};

}  // namespace qelora::grid
