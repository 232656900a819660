#pragma once

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

namespace qelora::modalscope {

inline std::vector<float> NoiseOf(std::size_t length, float rms, unsigned seed) {
  std::mt19937 generator(seed);
  std::normal_distribution<float> normal(0, rms);
  std::vector<float> samples(length);
  for (float& sample : samples) sample = normal(generator);
  return samples;
}

inline std::vector<float> WithHalfSine(std::vector<float> samples, std::size_t start, int length, double peak) {
  for (int i = 0; i < length; ++i) samples[start + i] += peak * std::sin(std::numbers::pi * i / length);
  return samples;
}

/// A sine that starts at sample `start` and decays with a time constant of 0.1 s.
inline std::vector<float> WithRinging(std::vector<float> samples, std::size_t start, double rate_hz, double hz,
                                      double peak) {
  for (std::size_t i = start; i < samples.size(); ++i) {
    const double t = (i - start) / rate_hz;
    samples[i] += peak * std::exp(-t / 0.1) * std::sin(2 * std::numbers::pi * hz * t);
  }
  return samples;
}

}  // namespace qelora::modalscope
