#pragma once

#include "viewer/recbrowse/data/series.h"

namespace qelora::recbrowse {

struct ColumnStatistics {
  double min = 0;
  double max = 0;
  double mean = 0;
  double rms = 0;
  double std_dev = 0;            ///< With the divisor n - 1.
  double main_frequency_hz = 0;  ///< Half the crossings of the mean in a second.
};

/// Over those of the rows that the column has and that are not NaN. All zeros when there are none.
ColumnStatistics ComputeColumnStatistics(const Series<float>& values, RowRange rows, double rate_hz);

}  // namespace qelora::recbrowse
