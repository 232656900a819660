#pragma once

#include <vector>

#include "generators/common/shocks/engine/series_progress.h"
#include "generators/common/shocks/engine/spectrum_worker.h"

namespace qelora::shaker {

/// One channel's last shock, and the mean of its counted ones. Each is empty until there is one.
struct ShockRecords {
  /// An empty record changes nothing.
  void Add(const std::vector<float>& record, bool is_counted);
  const std::vector<float>& Choose(bool averaged) const { return averaged ? average : last; }

  std::vector<float> last = {};
  std::vector<float> average = {};
  int count = 0;
};

/// All that a series has measured.
struct SeriesResults {
  void Add(const SeriesProgress& progress);
  /// Of a row of the test.
  const ShockRecords& Sensor(std::size_t row) const;

  SeriesStatus status = {};
  /// Counted shock k, from 1, is row k - 1.
  std::vector<ShockRow> table = {};
  ShockRecords control = {};
  std::vector<ShockRecords> sensors = {};
  ShockSpectra spectra = {};
};

}  // namespace qelora::shaker
