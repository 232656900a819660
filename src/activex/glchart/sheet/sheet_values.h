#pragma once

#include <QString>
#include <vector>

#include "activex/glchart/model/chart_model.h"

namespace qelora::glchart {

struct CurveStyle {
  QString name;
  bool shown = true;
  activex::OleColor color = 0;
  int line_width = 1;
  bool filled = false;
  FillBase fill_base = FillBase::kBottom;
};

/// The ends of a window as the user reads and types them.
struct Limits {
  double low = 0;
  double high = 0;

  bool operator==(const Limits&) const = default;
};

inline constexpr int kMaxSheetLineWidth = 5;

/// What the settings sheet edits: a copy, of which nothing reaches the chart before it is applied.
struct SheetValues {
  LineType line_type = LineType::kPolyline;
  std::vector<CurveStyle> curves;
  int grid_code = 0;  ///< `TypeAbs`.
  Limits x_limits;
  Limits y_limits;
  /// Those that the sheet opened with.
  Limits shown_x_limits;
  Limits shown_y_limits;
  int font_size = 0;
  activex::OleColor grid_color = 0;
  activex::OleColor cursor_color = 0;
  activex::OleColor background_color = 0;
  activex::OleColor digit_color = 0;
  activex::OleColor legend_color = 0;
  XScale x_scale = XScale::kLinear;
  YScale y_scale = YScale::kLinear;
  bool offers_x_scales = true;
  bool offers_y_scales = true;
  Inscription inscription;
};

SheetValues ReadSheetValues(const ChartModel& model);

/// Leaves the values as the model's incoming block. The limits are converted from the present scales to the chosen
/// ones; Y limits that the chosen scale cannot show give way to a fit.
void ApplySheetValues(const SheetValues& values, ChartModel& model);

}  // namespace qelora::glchart
