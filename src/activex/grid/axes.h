#pragma once

#include <QFont>
#include <QPainter>

#include "activex/chart/picture.h"
#include "activex/grid/model.h"

namespace qelora::grid {

/// The fonts of a grid, in the application's family.
struct Fonts {
  Fonts();

  QFont small;  ///< Y labels; the margins are measured in it.
  QFont large;  ///< X labels and the read-out.
};

/// The left margin that holds the widest Y label of a plot `plot_height` high.
int YLabelMargin(const ViewWindow& window, int plot_height, const Fonts& fonts);

/// Draws the grid lines, the labels with their ticks, and the frame of the plot. Both tools work on the same picture.
void DrawAxes(const Model& model, const Fonts& fonts, chart::ScaledCanvas& canvas, QPainter& painter);

}  // namespace qelora::grid
