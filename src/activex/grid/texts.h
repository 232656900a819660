#pragma once

#include <QString>
#include <vector>

#include "activex/grid/model.h"

namespace qelora::grid {

struct ReadoutText {
  QString text;
  activex::OleColor color;
};

// All of these take a settled model.

/// What stands above the plot: the X at the cursor and, when that point is drawn, the value of each shown curve.
std::vector<ReadoutText> Readout(const Model& model);

/// The caption, the X at the cursor and the value of each shown curve, a line each, and an empty line.
QString CursorText(const Model& model);

/// A row for each point in the window, at most `chart::kMostTableRows`: its X and the value of each shown curve, each
/// followed by a tab.
QString DataTable(const Model& model, QChar decimal_separator);

}  // namespace qelora::grid
