#include "sync/Synchronization/wander.h"

#include <algorithm>
#include <cmath>

namespace qelora::synchronization {
namespace {

/// With room for the step from one datum to another.
bool IsOnEarth(const Position& fix) {
  return std::abs(fix.latitude_deg) < 91 && std::abs(fix.longitude_deg) < 181 && std::abs(fix.height_m) < 1e6;
}

void AppendPoint(std::vector<float>& points, double value) {
  if (points.size() == Wander::kMostPoints) points.erase(points.begin());
  points.push_back(static_cast<float>(value));
}

}  // namespace

void RunningStatistics::Add(double value) {
  const double deviation = value - mean_;
  mean_ += deviation / static_cast<double>(++count_);
  squared_deviations_ += deviation * (value - mean_);
}

double RunningStatistics::Deviation() const {
  return count_ > 1 ? std::sqrt(squared_deviations_ / static_cast<double>(count_ - 1)) : 0;
}

void Wander::Add(const Position& fix, CoordSystem system) {
  if (!IsOnEarth(fix)) return;
  if (!reference_) reference_ = smoothed_ = previous_ = fix;
  const Position position = Smooth(fix);
  latitude_.Add(position.latitude_deg);
  longitude_.Add(position.longitude_deg);
  const Geocentric offset = GeodeticDifference(system, *reference_, position);
  AppendPoint(x_, offset.x);
  AppendPoint(y_, offset.y);
}

Position Wander::Smooth(const Position& fix) {
  // The median of the last result and the two newest values.
  for (const auto coordinate : {&Position::latitude_deg, &Position::longitude_deg, &Position::height_m}) {
    const auto [low, high] = std::minmax(previous_.*coordinate, fix.*coordinate);
    smoothed_.*coordinate = std::clamp(smoothed_.*coordinate, low, high);
  }
  previous_ = fix;
  return smoothed_;
}

}  // namespace qelora::synchronization
