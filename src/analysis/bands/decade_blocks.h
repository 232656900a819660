#pragma once

#include <array>
#include <span>
#include <vector>

namespace qelora::analysis {

/// One channel's samples of one step, in each of the server's five decades. Decade d has the rate divided by 10^d.
class DecadeBlocks {
 public:
  static constexpr int kCount = 5;

  /// Each block is followed by `slack` zeros, into which a window that was rounded up may run.
  DecadeBlocks(const std::array<int, kCount>& lengths, int slack);

  std::span<float> operator[](int decade);
  std::span<const float> operator[](int decade) const;

 private:
  std::array<std::vector<float>, kCount> samples_;
  int slack_;
};

}  // namespace qelora::analysis
