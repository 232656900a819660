#pragma once

#include <optional>
#include <vector>

#include "generators/common/control/recording.h"

namespace qelora::randshake {

/// What the indicators show.
struct RandomStatus {
  double level = 1;  ///< A share of the profile's power.
  double required_g = 0;
  double control_g = 0;
  double peak_g = 0;
  double drive_peak_mv = 0;
  double transfer_g_v = 0;
  int peaks_left = 0;
  double elapsed_s = 0;
};

/// What a test tells after each second that it has measured.
struct RandomProgress {
  RandomStatus status = {};
  /// In g²/Hz, by row of the test; empty for a row that is off.
  std::vector<std::vector<float>> averaged = {};
  /// Only at level.
  std::optional<shaker::RecordedSecond> second = {};
};

}  // namespace qelora::randshake
