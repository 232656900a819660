#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "dsp/crossings.h"

namespace qelora::rpmgauge {

struct Reading {
  /// Revolutions a second; 0 for fewer than two pulses.
  double speed_hz = 0;
  double revolutions = 0;
  /// Levels that suit the signal; empty while there is none.
  std::optional<dsp::Thresholds> thresholds = {};
};

/// Follows a signal from pulse to pulse.
class PulseFinder {
 public:
  /// Whether the sample ends a pulse: a fall to the lower threshold from above the upper one.
  bool Take(float sample, const dsp::Thresholds& thresholds);
  /// With these for each sample, a pulse is a rise and a fall by so much, wherever the signal drifts.
  dsp::Thresholds FromLastTurn(double height) const { return {turn_ - height, turn_ + height}; }

 private:
  bool is_high_ = false;
  /// The highest sample since the last rise, or the lowest since the last fall.
  float turn_ = std::numeric_limits<float>::infinity();
};

/// Turns a pulse signal into the speed of a shaft, and counts its revolutions.
class Tachometer {
 public:
  struct Setup {
    double rate_hz = 0;
    /// How many samples make a reading.
    std::size_t length = 0;
    double revolutions_per_pulse = 1;
    /// Empty for pulses that rise and fall by a third of the signal's latest swing, through its middle.
    std::optional<dsp::Thresholds> thresholds = {};
  };

  Tachometer() = default;
  explicit Tachometer(const Setup& setup) : setup_(setup) {}

  /// The levels are the channel's, for the noise gate. Empty while the samples do not suffice for the next reading.
  std::optional<Reading> Take(std::span<const float> block, bool continues, float max_level, float min_level);

 private:
  Reading Measure(std::span<const float> fresh, float max_level, float min_level);

  /// What is known of the signal since it last began.
  struct Signal {
    /// Those of the last reading, and so many for the next.
    std::vector<float> samples;
    std::size_t fresh = 0;
    PulseFinder finder;
    /// Counted from the first fresh sample, and so negative; empty when the last reading had no pulse.
    std::optional<std::ptrdiff_t> last_pulse;
  };

  Setup setup_;
  Signal signal_;
  std::int64_t pulses_ = 0;
};

}  // namespace qelora::rpmgauge
