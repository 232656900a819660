#pragma once

#include <span>
#include <vector>

#include "dsp/fft.h"
#include "dsp/random.h"

namespace qelora::randshake {

/// Endless noise with an RMS of 1: segments of random phases, a little longer than a second, spliced together.
class ShapedNoise {
 public:
  /// A line of the shape is `spacing_hz` wide and begins at its own frequency, half a line above the analysers'.
  ShapedNoise(double rate_hz, double spacing_hz);

  /// The next samples, at most a second of them. `shape`, an amplitude for each line, acts from the next segment on.
  void Take(std::span<const float> shape, std::span<float> samples);
  /// The next segment begins at once, or where it can be spliced.
  void DropRest();

 private:
  void AppendSegment(std::span<const float> shape);

  dsp::RealFft fft_;
  const std::size_t bins_per_line_;
  dsp::RandomIntegers phases_;
  std::vector<float> pending_;
};

}  // namespace qelora::randshake
