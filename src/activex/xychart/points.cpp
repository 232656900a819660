#include "activex/xychart/points.h"

namespace qelora::xychart {

void Points::Reset(int length) {
  for (Track& track : tracks_) track = Track(std::max(length, 0));
  claimed_count_ = 0;
}

void Points::Load(AxisId axis, std::span<const float> values, bool reversed) {
  if (values.empty()) return;
  tracks_[axis].Load(values, reversed);
  claimed_count_ = length();
}

void Points::Push(std::span<const float> coordinates, bool grow) {
  const int new_length = grow ? count() + 1 : length();
  claimed_count_ = std::min(count() + 1, new_length);
  if (new_length == 0) return;
  for (std::size_t axis = 0; axis < tracks_.size(); ++axis) {
    const bool given = axis < coordinates.size();
    tracks_[axis].Resize(given ? new_length - 1 : new_length);
    if (given) tracks_[axis].PushFront(coordinates[axis]);
  }
}

chart::ValueRange Points::Extremes(AxisId axis, int begin, int end) const {
  chart::ValueRange range;
  for (int index = begin; index < end; ++index) range.Include(tracks_[axis][index]);
  return range.IsEmpty() ? chart::ValueRange{0, 0} : range;
}

}  // namespace qelora::xychart
