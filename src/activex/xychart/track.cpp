#include "activex/xychart/track.h"

#include <algorithm>

#include "activex/chart/load_values.h"

namespace qelora::xychart {

void Track::Resize(int size) {
  if (size > Capacity()) Grow(size);
  for (int index = size_; index < size; ++index) slots_[SlotOf(index)] = 0;
  size_ = size;
}

void Track::PushFront(float value) {
  if (size_ == Capacity()) Grow(size_ + 1);
  front_ = (front_ == 0 ? Capacity() : front_) - 1;
  slots_[front_] = chart::AsSample(value);
  ++size_;
}

void Track::Load(std::span<const float> values, bool reversed) {
  if (values.empty()) return;
  front_ = 0;
  const std::span<float> places = std::span(slots_).first(size_);
  chart::LoadSamples(values, places);
  if (reversed) std::ranges::reverse(places);
}

void Track::Grow(int capacity) {
  std::rotate(slots_.begin(), slots_.begin() + front_, slots_.end());
  front_ = 0;
  slots_.resize(std::max<std::size_t>(capacity, 2 * slots_.size()));  // Doubling keeps the cost of a point constant.
}

}  // namespace qelora::xychart
