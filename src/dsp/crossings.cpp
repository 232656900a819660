#include "dsp/crossings.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::dsp {

namespace {

/// Whether so many of the newest periods differ from the one before as only those of noise do: 60 % and more. A pause
/// or a reversal makes few, and a wheel that lacks one of six teeth 40 %.
bool HasErraticPeriods(std::span<const float> block, const Extremes<float>& swing) {
  constexpr int kFewestPeriods = 16;
  constexpr int kMostPeriods = 64;
  constexpr double kLargestChange = 0.2;
  constexpr double kMostUneven = 0.45;
  Comparator comparator = Comparator::StartingAt(block.back(), Thresholds::ForSwing(swing));
  std::optional<std::size_t> edge;
  double period_before = 0;
  int periods = 0;
  int uneven = 0;
  for (std::size_t i = block.size(); i-- > 0 && periods < kMostPeriods;) {
    if (comparator.Take(block[i]) != Edge::kRising) continue;
    if (const std::optional<std::size_t> later = std::exchange(edge, i)) {
      const auto period = static_cast<double>(*later - i);
      // An edge's place is known to a sample.
      const double largest_change = kLargestChange * (period + period_before) / 2 + 1;
      if (periods++ > 0 && std::abs(period - period_before) > largest_change) ++uneven;
      period_before = period;
    }
  }
  return periods >= kFewestPeriods && uneven > kMostUneven * periods;
}

/// High also within the band when the signal falls through it, as shows in where it goes on to. Else noise at the upper
/// threshold would make a rising edge there.
Comparator StartingWith(std::span<const float> block, const Thresholds& thresholds) {
  const double centre = thresholds.Centre();
  const double clear_of_noise = thresholds.upper - thresholds.lower;
  const auto next = std::ranges::find_if(block, [&](float x) { return std::abs(x - centre) > clear_of_noise; });
  const bool falls = next != block.end() && *next < centre;
  return {thresholds, block.front() > (falls ? thresholds.lower : thresholds.upper)};
}

std::optional<Cycles> CountCycles(std::span<const float> block, Comparator comparator, Edge edge) {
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

}  // namespace

bool PassesNoiseGate(const Extremes<float>& extremes, float max_level, float min_level) {
  return extremes.max - extremes.min > 2 * NoiseGate(max_level, min_level);
}

bool TellsStep(float max_level, float min_level) {
  constexpr float kFewestStepsOfConverter = 256;
  return min_level > 0 && max_level / min_level >= kFewestStepsOfConverter;
}

double NoiseGate(float max_level, float min_level) {
  constexpr float kShareOfRange = 0.2f;
  return TellsStep(max_level, min_level) ? min_level * std::pow(max_level / min_level, kShareOfRange) : 0;
}

double OffsetGate(float max_level, float min_level) {
  constexpr double kLargestOffset = 0.001;  // Of the range.
  return TellsStep(max_level, min_level) ? kLargestOffset * max_level : 0;
}

bool MayBeHum(const Extremes<float>& swing, float max_level) {
  constexpr float kLowestPulse = 0.0015f;  // Of the range.
  return swing.max - swing.min <= kLowestPulse * max_level;
}

bool IsStandstill(std::span<const float> block, const Extremes<float>& swing, float max_level, float min_level) {
  constexpr float kWeakestUsualPulse = 0.01f;  // Of the range.
  if (!PassesNoiseGate(swing, max_level, min_level)) return true;
  return (swing.max - swing.min) / 2 < kWeakestUsualPulse * max_level && HasErraticPeriods(block, swing);
}

Thresholds Thresholds::ForSwing(const Extremes<float>& extremes, std::optional<double> centre) {
  const double line = centre.value_or((double{extremes.min} + extremes.max) / 2);
  const double hysteresis = (double{extremes.max} - extremes.min) / 6;
  return {line - hysteresis, line + hysteresis};
}

std::optional<Cycles> CountCycles(std::span<const float> block, const Thresholds& thresholds, Edge edge) {
  if (block.empty()) return std::nullopt;
  return CountCycles(block, Comparator::StartingAt(block.front(), thresholds), edge);
}

std::optional<Cycles> CountFewCycles(std::span<const float> block, const Thresholds& thresholds) {
  if (block.empty()) return std::nullopt;
  const Comparator comparator = StartingWith(block, thresholds);
  const auto cycles = CountCycles(block, comparator, Edge::kRising);
  return cycles ? cycles : CountCycles(block, comparator, Edge::kFalling);
}

bool MayGoOn(std::span<const float> block, const Thresholds& thresholds, int repeats, double cycles_per_sample) {
  // Of blocks with 1.05 periods every tenth has two edges of a kind, and noise may hide them once.
  constexpr int kMostRepeats = 20;
  constexpr double kLongestPeriod = 1.5;  // In periods of the reading, which is late when a shaft slows down.
  if (block.empty() || repeats > kMostRepeats) return false;
  Comparator comparator = StartingWith(block, thresholds);
  const auto rise = std::ranges::find_if(block, [&](float x) { return comparator.Take(x) == Edge::kRising; });
  const auto longest = static_cast<double>(std::max(rise - block.begin(), block.end() - rise));
  return rise != block.end() && !(longest * cycles_per_sample > kLongestPeriod);
}

std::optional<Cycles> CountCycles(std::span<const float> block) {
  return CountCycles(block, Thresholds::ForSwing(MinMax(block)));
}

}  // namespace qelora::dsp
