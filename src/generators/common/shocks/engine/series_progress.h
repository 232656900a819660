#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "generators/common/shocks/engine/inverse_response.h"
#include "generators/common/shocks/engine/signals.h"

/// What the law of a shock test tells its window.
namespace qelora::shaker {

enum class Stage { kResponse, kPreliminary, kMain };

/// A row of the shock table.
struct ShockRow {
  float acceleration = 0;  ///< The peak, in the control channel's unit.
  PeakMotion motion = {};
  float duration_ms = 0;
  std::int64_t time_s = 0;  ///< Since 1970.
};

struct HeardShock {
  ShockRow row = {};
  /// Of the control channel, without its offset.
  std::vector<float> record = {};
  /// The same time of each row of the test; empty for one that is off or could not be read.
  std::vector<std::vector<float>> sensors = {};
  /// Whether it is one of the test's shocks, and whether its spectrum is wanted.
  bool is_counted = false;
  bool is_analysed = false;
};

struct SeriesStatus {
  Stage stage = Stage::kResponse;
  int shocks_done = 0;
  double elapsed_s = 0;
  float coefficient = 0;  ///< The control channel's unit per volt.
  float drive_peak_mv = 0;
  ShockRow last_shock = {};
};

struct SeriesProgress {
  SeriesStatus status = {};
  /// Each is there when it is new.
  std::optional<InverseResponse> response = {};
  std::optional<HeardShock> shock = {};
};

}  // namespace qelora::shaker
