#include "activex/xychart/points.h"

#include <cmath>

namespace qelora::xychart {

void Points::Reset(int length) {
  for (Track& track : tracks_) track = Track(std::max(length, 0));
  claimed_count_ = 0;
}

void Points::Load(AxisId axis, std::span<const float> values, bool reversed) {
  if (values.empty()) return;
  Track& track = tracks_[axis];
  const auto fill = [&](auto begin, auto end) {
    std::fill(std::copy_n(values.begin(), std::min(values.size(), track.size()), begin), end, values.back());
  };
  reversed ? fill(track.rbegin(), track.rend()) : fill(track.begin(), track.end());
  claimed_count_ = length();
}

void Points::Push(std::span<const float> coordinates, bool grow) {
  const int new_length = grow ? count() + 1 : length();
  claimed_count_ = std::min(count() + 1, new_length);
  for (std::size_t axis = 0; axis < coordinates.size(); ++axis) tracks_[axis].push_front(coordinates[axis]);
  for (Track& track : tracks_) track.resize(new_length);
}

chart::ValueRange Points::Extremes(AxisId axis, int begin, int end) const {
  chart::ValueRange range;
  std::for_each(tracks_[axis].begin() + begin, tracks_[axis].begin() + end, [&](float value) {
    if (std::isfinite(value)) range.Include(value);
  });
  return range.IsEmpty() ? chart::ValueRange{0, 0} : range;
}

}  // namespace qelora::xychart
