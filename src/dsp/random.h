#pragma once

#include <cstdint>
#include <random>

namespace qelora::dsp {

/// Whole numbers spread evenly from 0 to kMax, as for the phases of a drive signal. One seed gives one sequence on
/// every machine.
class RandomIntegers {
 public:
  static constexpr int kMax = 32767;

  explicit RandomIntegers(std::uint32_t seed = 1) : bits_(seed) {}

  int Next() { return static_cast<int>(bits_() % (kMax + 1)); }

 private:
  std::mt19937 bits_;
};

}  // namespace qelora::dsp
