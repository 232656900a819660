#pragma once

#include <span>
#include <vector>

namespace qelora::xychart {

/// One coordinate of all places of a curve. It is a ring in one block of memory: a value that enters at index 0 moves
/// no other, and is written beside the one before, where the processor's cache expects it however long the curve is.
/// NaN and the infinities are gaps.
class Track {
 public:
  /// `size` zeros.
  explicit Track(int size = 0) : slots_(size), size_(size) {}

  int size() const { return size_; }
  float operator[](int index) const { return slots_[SlotOf(index)]; }

  /// Cuts off the highest indexes, or adds zeros there.
  void Resize(int size);
  void PushFront(float value);

  /// Fills all places, from the last one down when `reversed`. The last of too few `values` fills the rest.
  void Load(std::span<const float> values, bool reversed);

 private:
  int Capacity() const { return static_cast<int>(slots_.size()); }
  int SlotOf(int index) const { return index < Capacity() - front_ ? front_ + index : index - (Capacity() - front_); }
  void Grow(int capacity);

  std::vector<float> slots_;
  int front_ = 0;  ///< The slot of index 0.
  int size_;
};

}  // namespace qelora::xychart
