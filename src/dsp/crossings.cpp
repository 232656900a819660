#include "dsp/crossings.h"

#include <cmath>
#include <limits>

namespace qelora::dsp {

bool PassesNoiseGate(const Extremes<float>& extremes, float max_level, float min_level) {
  constexpr float kShareOfRange = 0.2f;
  const float gate = min_level * std::pow(max_level / min_level, kShareOfRange);
  return extremes.max - extremes.min > 2 * gate;
}

bool IsOnlyNoise(const Extremes<float>& extremes, float max_level, float min_level) {
  // What a record leaves out is taken for 1, which may be as much as its signal.
  constexpr float kFewestStepsOfConverter = 256;
  const bool tells_step = min_level > 0 && max_level / min_level >= kFewestStepsOfConverter;
  return tells_step && !PassesNoiseGate(extremes, max_level, min_level);
}

Thresholds Thresholds::ForSwing(const Extremes<float>& extremes, std::optional<double> centre) {
  const double line = centre.value_or((double{extremes.min} + extremes.max) / 2);
  const double hysteresis = (double{extremes.max} - extremes.min) / 6;
  return {line - hysteresis, line + hysteresis};
}

Thresholds Thresholds::CountingLowerAsBelow() const {
  return {std::nextafter(lower, std::numeric_limits<double>::infinity()), upper};
}

std::optional<Cycles> CountCycles(std::span<const float> block, const Thresholds& thresholds, Edge edge) {
  if (block.empty()) return std::nullopt;
  Comparator comparator = Comparator::StartingAt(block.front(), thresholds);
  int edges = 0;
  std::size_t first = 0;
  std::size_t last = 0;
  for (std::size_t i = 1; i < block.size(); ++i) {
    if (comparator.Take(block[i]) != edge) continue;
    if (++edges == 1) first = i;
    last = i;
  }
  if (edges < 2) return std::nullopt;
  return Cycles{edges - 1, first, last};
}

std::optional<Cycles> CountCycles(std::span<const float> block) {
  return CountCycles(block, Thresholds::ForSwing(MinMax(block)));
}

}  // namespace qelora::dsp
