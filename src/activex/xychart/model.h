#pragma once

#include <QFont>
#include <QRect>
#include <QString>
#include <array>
#include <optional>

#include "activex/common/ole_color.h"
#include "activex/xychart/axis.h"
#include "activex/xychart/plane.h"
#include "activex/xychart/points.h"

namespace qelora::xychart {

/// The bits of `TypeLine`. Each brings the labels of its axis along.
enum GridFlag { kVerticalLines = 1, kNoLines = 2, kHorizontalLines = 4 };

/// The height of the band under the plot, which is also where the mouse zones begin.
inline constexpr int kLabelBand = 24;

struct Colors {
  activex::OleColor background = 0;
  activex::OleColor grid = 0;
  activex::OleColor legend = 0;
  activex::OleColor digits = 0;
  activex::OleColor curve_begin = 0;
  activex::OleColor curve_end = 0;
  activex::OleColor cursor = 0;
};

/// How the box of the 3-D views is turned, and how far the eye is from its centre; the box reaches from -1 to 1.
struct Camera {
  double about_x_deg = 0;
  double about_y_deg = 0;
  double about_z_deg = 0;
  double distance = 4;
};

/// All that an XY chart shows; it knows no widget and paints nothing.
struct Model {
  Model();

  Points points;
  std::array<Axis, 4> axes;  ///< By `AxisId`.
  int plane_code = 1;
  int grid_flags = kVerticalLines | kHorizontalLines;
  bool fixed_time = true;
  bool left_right = false;
  bool time_follows = true;
  float time_step = 1;
  float min_span = 0.1F;
  int square_scale = 0;

  Colors colors;
  QString font_name = "Arial Cyr";
  int font_pixels = 12;
  std::array<QString, 9> comments;

  QRect plot;  ///< Of the 2-D planes; see `LayOut`.
  Camera camera;
  QPoint cursor;              ///< In pixels.
  std::optional<int> marker;  ///< The point that the wheel has chosen in a figure, until the cursor is next placed.

  const Plane& plane() const { return PlaneOf(plane_code); }
  QFont Font() const;

  /// Whether both axes of a figure have the same units per pixel.
  bool IsSquare() const { return square_scale == 1; }
  /// Fits the plot into a picture of `size`. A square figure keeps its units per pixel; when its axes have been given
  /// different ones, it takes those that keep all of its view.
  void LayOut(QSize size);

  /// The time between two neighbouring places.
  double TimePerPlace() const { return axes[kTime].Range() / points.length(); }
  /// The time of a place, in every plot, read-out and table: index 0 stands at the limit that `left_right` says, and
  /// the others follow from there. In a time plot a place is as wide as the time to the next one.
  double TimeOf(double index) const {
    return left_right ? axes[kTime].lower_limit + index * TimePerPlace()
                      : axes[kTime].upper_limit - index * TimePerPlace();
  }
  /// The inverse.
  double IndexAt(double time) const {
    return (left_right ? time - axes[kTime].lower_limit : axes[kTime].upper_limit - time) / TimePerPlace();
  }
  /// Makes the time limits reach `duration` from time 0.
  void SetTimeLimits(double duration);

  /// Adds a point of two or three coordinates as the newest.
  void Stream(std::span<const float> coordinates);

  /// Fits X, Y and Z to the points, or with `square_scale` 1 the plane's two coordinates at equal units per pixel.
  /// False when that is asked of a time plot, which has only one.
  bool AutoScale();
  /// Fits the vertical axis of a time plot to the points in the visible time.
  void FitVisibleTime();

 private:
  void FitSquare();
  void MakeSquare();
};

}  // namespace qelora::xychart
