#pragma once

#include <QString>

#include "graphs/stripchart/settings.h"

namespace qelora::stripchart {

/// How the window names a row.
struct RowLabel {
  QString parameter;  ///< "Sig_1_1(скз)"
  QString unit;
  QString readout_format;
};

RowLabel BuildCurveLabel(const Settings& settings, int row, const frame::ChannelList& channels);

/// Row 0's unit when all rows' channels have the same; else empty.
QString AxisUnit(const Settings& settings, const frame::ChannelList& channels);

/// A value as the table shows it.
QString FormatValue(float value);

}  // namespace qelora::stripchart
