#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "recording/reader/record.h"

namespace qelora::reader {

/// The largest and smallest sample of each whole second of a channel; NaN for a second that holds no number.
struct Levels {
  /// As many as the chart holds.
  static constexpr int kMostPoints = 500'000;

  int seconds_per_point = 1;  ///< More only where there would be too many points.
  std::vector<float> maxima;
  std::vector<float> minima;
};

/// Reads the channel's file in bounded memory. Counts are scaled and shifted by DC. Empty for a channel of less than a
/// second or below 1 Hz, when the file cannot be read, and when stopped.
std::optional<Levels> MeasureLevels(const RecordedChannel& channel, const std::stop_token& stop = {});

}  // namespace qelora::reader
