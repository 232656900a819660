#pragma once

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

/// Blocks of samples to feed an engine or a chart with. Signals for simulated modules are in rig.h.
namespace qelora::test {

/// A sine that starts at the phase `degrees`, on top of `offset`.
inline std::vector<float> SineBlock(std::size_t length, double cycles_per_sample, double peak = 1, double degrees = 0,
                                    double offset = 0) {
  std::vector<float> block(length);
  for (std::size_t i = 0; i < length; ++i) {
    block[i] =
        static_cast<float>(offset + peak * std::sin(2 * std::numbers::pi * (cycles_per_sample * i + degrees / 360)));
  }
  return block;
}

/// White noise, the same on every call.
template <typename Distribution>
std::vector<float> NoiseBlock(std::size_t length, Distribution distribution) {
  std::mt19937 generator(1);
  std::vector<float> block(length);
  for (float& sample : block) sample = distribution(generator);
  return block;
}

/// Between -1 and 1.
inline std::vector<float> UniformNoise(std::size_t length) {
  return NoiseBlock(length, std::uniform_real_distribution<float>(-1, 1));
}

/// With an RMS of 1.
inline std::vector<float> GaussianNoise(std::size_t length) {
  return NoiseBlock(length, std::normal_distribution<float>());
}

}  // namespace qelora::test
