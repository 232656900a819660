#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "server/shared/ring_layout.h"

namespace qelora::netfetch {

/// The samples of one channel that wait for the server, joined into one run: the server takes one block of a channel
/// in each of its cycles, however many have come.
class Backlog {
 public:
  /// Adds the block that ends at sample `end`. A gap before it becomes NaN, and what it overlaps is replaced. False
  /// when waiting samples had to go, because they are more than a ring older.
  bool Add(std::int64_t end, std::span<const float> samples);

  bool IsEmpty() const { return samples_.empty(); }
  std::int64_t Size() const { return std::ssize(samples_); }
  void Clear() { samples_.clear(); }

  /// The most that one write may have.
  static constexpr std::int64_t kLongestWrite = server::kRingSizes[0] / 2;

  /// Moves the oldest samples into `block`, and returns where they end.
  std::int64_t Take(std::vector<float>& block, std::int64_t most = kLongestWrite);

 private:
  std::vector<float> samples_;
  std::int64_t first_ = 0;
};

}  // namespace qelora::netfetch
