#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

namespace qelora::eventtrigger {

/// The newest values of a stream, in one piece and the oldest first. It starts as zeros.
class CShiftBuffer {
 public:
  explicit CShiftBuffer(std::size_t length) : values_(length) {}

  /// Drops so many of the oldest values, at most all, and returns the place for the new ones.
  std::span<float> Shift(std::size_t count) {
    std::shift_left(values_.begin(), values_.end(), static_cast<std::ptrdiff_t>(count));
    return std::span(values_).last(count);
  }
  void Clear() { std::ranges::fill(values_, 0); }

  std::span<const float> Values() const { return values_; }

 private:
  std::vector<float> values_;
};

}  // namespace qelora::eventtrigger
