#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "sync/Synchronization/datum.h"

namespace qelora::synchronization {

/// Mean and standard deviation by Welford's method, which keeps a scatter of millimetres in a value of degrees.
class RunningStatistics {
 public:
  void Add(double value);

  std::int64_t Count() const { return count_; }
  double Mean() const { return mean_; }
  double Deviation() const;

 private:
  std::int64_t count_ = 0;
  double mean_ = 0;
  double squared_deviations_ = 0;
};

/// Follows how a receiver's position, cleared of single outliers, moves around its first fix.
class Wander {
 public:
  /// A day at one fix a second. The oldest points leave; the statistics keep them.
  static constexpr int kMostPoints = 86'400;

  /// All fixes must be in one system. One that is nowhere on Earth is left out.
  void Add(const Position& fix, CoordSystem system);

  /// The first fix minus each later one, in metres along the geocentric axes.
  std::span<const float> x() const { return x_; }
  std::span<const float> y() const { return y_; }
  const RunningStatistics& latitude() const { return latitude_; }
  const RunningStatistics& longitude() const { return longitude_; }

 private:
  Position Smooth(const Position& fix);

  std::optional<Position> reference_;
  Position smoothed_;
  Position previous_;
  RunningStatistics latitude_;
  RunningStatistics longitude_;
  std::vector<float> x_;
  std::vector<float> y_;
};

}  // namespace qelora::synchronization
