#pragma once

#include <algorithm>
#include <vector>

#include "analysis/common/picture_rows.h"

namespace qelora::analysis {

/// The latest levels of one frequency: when it is full, each new one replaces the oldest.
class LevelHistory {
 public:
  int Capacity() const { return capacity_; }

  void Clear() {
    oldest_ = 0;
    levels_.clear();
  }

  /// Keeps the newest levels that fit.
  void SetCapacity(int capacity) {
    levels_ = OldestFirst();
    if (std::ssize(levels_) > capacity) levels_.erase(levels_.begin(), levels_.end() - capacity);
    oldest_ = 0;
    capacity_ = capacity;
  }

  /// Blank points are NaN.
  void Append(float level, const RowPlace& place = {}) {
    for (int i = std::min(place.blank, capacity_); i > 0; --i) Push(kBlankRow[0]);
    for (int i = std::min(place.rows, capacity_); i > 0; --i) Push(level);
  }

  bool IsEmpty() const { return levels_.empty(); }

  std::vector<float> OldestFirst() const {
    std::vector<float> ordered(levels_.size());
    std::ranges::rotate_copy(levels_, levels_.begin() + oldest_, ordered.begin());
    return ordered;
  }

  enum class Order { kOldestFirst, kSwept };
  /// A point for each place of the axis; what is still to come is blank. `kSwept` is how a pen leaves them that returns
  /// to the left edge and writes over the old ones.
  std::vector<float> AlongAxis(Order order = Order::kOldestFirst) const {
    std::vector<float> points = order == Order::kSwept ? levels_ : OldestFirst();
    points.resize(capacity_, kBlankRow[0]);
    return points;
  }

 private:
  void Push(float level) {
    if (std::ssize(levels_) < capacity_) return levels_.push_back(level);
    levels_[oldest_] = level;
    oldest_ = (oldest_ + 1) % capacity_;
  }

  int capacity_ = 1;
  int oldest_ = 0;
  std::vector<float> levels_;
};

}  // namespace qelora::analysis
