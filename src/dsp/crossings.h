#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "dsp/statistics.h"

/// Finding the periods of a signal from its passes through a centre line.
namespace qelora::dsp {

/// Whether a block swings widely enough to be a signal and not the noise of a channel with these levels. Its amplitude
/// must exceed `NoiseGate`.
bool PassesNoiseGate(const Extremes<float>& extremes, float max_level, float min_level);
/// Whether a channel tells its smallest step: what a record leaves out is taken for 1, which may be as much as its
/// signal, and is all that a digital input has.
bool TellsStep(float max_level, float min_level);
/// The level that lies a fifth of the way, in decibels, from the smallest step to full scale. 0 when the channel does
/// not tell that step.
double NoiseGate(float max_level, float min_level);
/// A constant must exceed this, the offset of an input at which nothing is.
double OffsetGate(float max_level, float min_level);
/// Whether a swing is so low that it may be the hum of a sensor whose shaft stands.
bool MayBeHum(const Extremes<float>& swing, float max_level);
/// Whether a block of a shaft's pulses, which have lately swung so far, holds nothing but the noise of a sensor whose
/// shaft stands. Below a hundredth of the channel's range that is also what has no even periods.
bool IsStandstill(std::span<const float> block, const Extremes<float>& swing, float max_level, float min_level);

/// The band that a signal must cross whole to make an edge. A sample on a threshold is still inside.
struct Thresholds {
  double lower = 0;
  double upper = 0;

  /// A third of the swing wide, around `centre` or else around the middle of the swing.
  static Thresholds ForSwing(const Extremes<float>& extremes, std::optional<double> centre = {});

  double Centre() const { return (lower + upper) / 2; }
};

enum class Edge { kNone, kRising, kFalling };

/// A comparator with hysteresis, for those who must act at every edge.
class Comparator {
 public:
  Comparator(const Thresholds& thresholds, bool high) : thresholds_(thresholds), high_(high) {}

  /// High when the sample is above the band.
  static Comparator StartingAt(float sample, const Thresholds& thresholds) {
    return {thresholds, sample > thresholds.upper};
  }

  bool IsHigh() const { return high_; }

  /// The edge that the next sample makes. NaN makes none.
  Edge Take(float sample) {
    if (!(high_ ? sample < thresholds_.lower : sample > thresholds_.upper)) return Edge::kNone;
    high_ = !high_;
    return high_ ? Edge::kRising : Edge::kFalling;
  }

 private:
  Thresholds thresholds_;
  bool high_;
};

/// The whole periods in a block: from its first edge to its last of the same direction.
struct Cycles {
  int count = 0;
  std::size_t first = 0;
  std::size_t last = 0;

  std::size_t Length() const { return last - first; }
  double PerSample() const { return static_cast<double>(count) / Length(); }
  /// That stretch of the block, or of another channel's block of the same time.
  std::span<const float> Of(std::span<const float> block) const { return block.subspan(first, Length()); }
};

/// Empty when the block has fewer than two such edges. Its first sample is never an edge.
std::optional<Cycles> CountCycles(std::span<const float> block, const Thresholds& thresholds,
                                  Edge edge = Edge::kRising);
/// By rising edges through the middle of the block's own swing.
std::optional<Cycles> CountCycles(std::span<const float> block);

/// For blocks that may hold hardly more than one period: two falling edges do where only one rises, and noise makes no
/// edge where a block begins within the band.
std::optional<Cycles> CountFewCycles(std::span<const float> block, const Thresholds& thresholds);
/// Whether a reading may stand for a block without cycles, which repeats it so many times: the block has one rising
/// edge and no room for another at this frequency. 20 times are the most.
bool MayGoOn(std::span<const float> block, const Thresholds& thresholds, int repeats, double cycles_per_sample = 0);

}  // namespace qelora::dsp
