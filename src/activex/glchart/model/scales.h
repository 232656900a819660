#pragma once

#include <QFontMetrics>
#include <QPoint>
#include <QString>
#include <vector>

#include "activex/glchart/model/chart_model.h"

/// Grid lines and scale labels, in pixels. `TypeAbs` decides which of them there are, and no two labels overlap.
namespace qelora::glchart {

struct GridLine {
  double pixel = 0;
  int width = 1;
};

/// A text and the left end of its baseline.
struct Label {
  QPoint origin;
  QString text;
};

struct Scale {
  std::vector<GridLine> lines;
  std::vector<GridLine> ticks;  ///< Short lines below the plot.
  std::vector<Label> labels;    ///< The unit too.
};

Scale MakeXScale(const ChartModel& model, const QFontMetrics& metrics);
Scale MakeYScale(const ChartModel& model, const QFontMetrics& metrics);

/// The width of the widest Y label or of the unit.
int YLabelsWidth(const ChartModel& model, const QFontMetrics& metrics);

}  // namespace qelora::glchart
