#pragma once

#include <QFont>
#include <vector>

#include "activex/glchart/model/scales.h"

namespace qelora::glchart {

struct Readout {
  Label label;
  activex::OleColor color = 0;
};

QFont LabelFont(const GraphBlock& block);

/// A chart that does not have the dialog's colour is set off by a sunken border.
bool HasBorder(const GraphBlock& block);

/// Gives the plot area what the inscription, the read-outs and the scale labels leave of the model's size, and places
/// the cursor in it.
void LayOut(ChartModel& model);

/// The lines of the inscription, for its own font.
std::vector<Label> InscriptionLines(const ChartModel& model);

/// The X of the cursor and each shown curve's value there, in as many as five rows.
std::vector<Readout> Readouts(const ChartModel& model, const QFontMetrics& metrics);

}  // namespace qelora::glchart
