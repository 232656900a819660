#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "measurements/common/averaging.h"

namespace qelora::dcgauge {

/// The mean and the standard deviation of a channel over an averaging time.
class Averager {
 public:
  /// Both figures are infinite when no block of the time could be read.
  struct Reading {
    double mean = 0;
    double deviation = 0;
    /// The results of the blocks' reads, ORed.
    int read_result = 0;
  };

  /// Blocks last 0.1 s, and ten seconds of them give a reading every second. Those of a `slow` channel last 1 s, and a
  /// reading is always that of the last block.
  Averager(measurements::Averaging averaging, bool slow);

  /// Takes the next block, whose samples count only when `read_result` is 0.
  std::optional<Reading> Take(std::span<const float> samples, int read_result);

 private:
  struct Block {
    std::size_t count = 0;
    double mean = 0;
    /// Around the block's own mean, so that a large constant costs a small ripple no digits.
    double squares = 0;
    int read_result = 0;
  };

  Reading Combine() const;

  /// A ring of the blocks that make a reading.
  std::vector<Block> window_;
  std::size_t next_ = 0;
  int blocks_between_readings_;
  int blocks_until_reading_;
};

}  // namespace qelora::dcgauge
