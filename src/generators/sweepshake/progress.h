#pragma once

#include <vector>

#include "generators/common/control/recording.h"

namespace qelora::sweepshake {

/// What the indicators show.
struct SweepStatus {
  double frequency_hz = 0;
  double required_g = 0;
  double control_g = 0;
  double drive_mv = 0;
  double transfer_g_v = 0;
  double elapsed_s = 0;
  double total_s = 0;
  int passes_left = 0;  ///< With the present one.
};

/// One control cycle of the advancing sweep.
struct CurvePoint {
  double frequency_hz = 0;
  float transfer_g_v = 0;            ///< The control value over the drive.
  std::vector<float> levels_g = {};  ///< By row of the test; none on the way back to the start of a pass.
};

/// What a test has done since it last told.
struct SweepProgress {
  SweepStatus status = {};
  std::vector<CurvePoint> points = {};
  std::vector<shaker::RecordedSecond> seconds = {};
};

}  // namespace qelora::sweepshake
