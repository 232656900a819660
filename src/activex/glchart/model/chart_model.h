#pragma once

#include <QFont>
#include <QSize>
#include <QString>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "activex/common/ole_color.h"
#include "activex/glchart/graph_block.h"
#include "activex/glchart/model/curve_store.h"

namespace qelora::glchart {

/// The properties that a host reads back and that can differ from the block, which is what gets drawn: the window
/// as it was asked for and in X units, and the per-curve values last set for any curve.
struct Properties {
  activex::OleColor curve_color = 0;
  int valid = 1;
  int type_fill = 0;
  int type_grf = 0;
  int line_width = 1;
  int log = 0;
  double xfirst = 0;
  double xend = 100;
  double mathlx = 0;
  double mathdx = 100;
  double mathly = 0;
  double mathdy = 100;
  double upor_verh = 1e6;
  double upor_nis = -1e6;
  double upor_delta = 0.001;
  QString text_x_axis = "мс";
  QString text_y_axis = "В";
  int comment_ind = 0;
  bool is_show_prop_sheet = true;
};

/// The user's text above the plot.
struct Inscription {
  bool shown = false;
  QString text;
  QFont font;
  activex::OleColor color = 0;
};

struct ToolTip {
  QString text;
  int pos = 0;
  bool open = false;
};

/// All that a chart shows, without a widget. The setters are those of `CGlchartCtrl`, which documents them.
struct ChartModel {
  ChartModel();

  /// False when there is not enough memory; the chart then stays as it was.
  [[nodiscard]] bool SetSize(int value);
  [[nodiscard]] bool SetNumber(int value);
  void SetInd(int value);
  void SetNumVisiblePoints(int value);
  void SetPx(int value);
  void SetClrGrf(activex::OleColor color);
  void SetValid(int value);
  void SetTypeFill(int value);
  void SetTypeGrf(int value);
  void SetLineWidth(int value);
  void SetXfirst(double value);
  void SetXend(double value);
  void SetMathlx(double value);
  void SetMathdx(double value);
  void SetTypeXAxis(int value);
  void SetAltCoords(int value);
  void SetTextXAxis(const QString& text);
  void SetMathly(double value);
  void SetMathdy(double value);
  void SetTypeYAxis(int value);
  void SetTypeYData(int value);
  void SetReference(double value);
  void SetUporVerh(double value);
  void SetUporNis(double value);
  void SetUporDelta(double value);
  void SetTextYAxis(const QString& text);
  void SetLog(int value);
  void SetTypeLine(int value);
  void SetFontSize(int value);
  void SetCommentInd(int value);

  /// Loads the current curve from a non-empty span.
  void LoadCurve(std::span<const float> values);

  /// Takes in what has changed since the last call: merges an incoming block, repairs the window, lays the chart out
  /// in `new_size` and puts the cursor on a visible point. Whatever draws or exports the chart calls it first.
  void Settle(QSize new_size);

  /// The indexes of the curves that are drawn.
  std::vector<int> ShownCurves() const;

  GraphBlock block{};
  Properties properties;
  CurveStore store;
  PerCurve<QString> curve_names;
  std::array<QString, 9> comments;
  Inscription inscription;
  std::vector<ToolTip> tool_tips;

  /// What `OutWindPtr` or the settings sheet left for the next `Settle`.
  std::optional<GraphBlock> incoming;
  bool fit_y_pending = false;

  QSize size;  ///< Of the last `Settle`; invalid before the first.
  /// The margin of the X window around the first and the last point. Setters work with the value that the last of
  /// them left, which is why their order matters.
  double half_step = 0.5;
  bool y_span_limited = false;  ///< The Y limits hold the span at its smallest.
  bool suspended = false;
  int own_left_margin = 0;  ///< What the Y labels need.
  int least_left_margin = 0;
};

}  // namespace qelora::glchart
