#pragma once

#include <array>
#include <span>

#include "simulator/terms.h"

namespace qelora::simulator {

/// An analogue section, run by the bilinear transform.
///
/// Its state is that of the section's two integrators. So it stays right through a change of the rate, and keeps its
/// precision for a heater whose poles lie a millionth of the rate away from zero.
class SectionFilter {
 public:
  explicit SectionFilter(const Section& section) : section_(section) {}

  /// Before the first `Filter`, and at any time after it.
  void SetRate(double rate_hz);
  void Filter(std::span<double> samples);

 private:
  /// The weights of the first state, the second state and the input.
  using Weights = std::array<double, 3>;

  Section section_;
  Weights next_first_{};
  Weights next_second_{};
  Weights output_{};
  double first_ = 0;
  double second_ = 0;
};

}  // namespace qelora::simulator
