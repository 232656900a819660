#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "dsp/crossings.h"

namespace qelora::rpmgauge {

struct Reading {
  /// Revolutions a second; 0 for noise, and for fewer than two pulses.
  double speed_hz = 0;
  double revolutions = 0;
  /// The levels that were found, when they are automatic and there is a signal.
  std::optional<dsp::Thresholds> thresholds = {};
};

/// Turns a pulse signal into the speed of a shaft, and counts its revolutions.
class Tachometer {
 public:
  struct Setup {
    double rate_hz = 0;
    /// How many samples make a reading.
    std::size_t length = 0;
    double revolutions_per_pulse = 1;
    /// Empty for levels that follow the swing of each reading's samples.
    std::optional<dsp::Thresholds> thresholds = {};
  };

  Tachometer() = default;
  explicit Tachometer(const Setup& setup) : setup_(setup) {}

  /// A pulse is a fall to the lower threshold from above the upper one. The levels are the channel's, for the noise
  /// gate. Empty while the samples do not suffice for the next reading.
  std::optional<Reading> Take(std::span<const float> block, bool continues, float max_level, float min_level);

 private:
  Reading Measure(float max_level, float min_level);

  Setup setup_;
  double revolutions_ = 0;
  /// What the next reading is made of.
  std::vector<float> samples_;
  // How the reading before it ended. So no period is lost between two readings, however slow the edges are.
  std::optional<bool> is_high_;
  /// Counted from the start of `samples_`, and so negative; empty when that reading had no pulse.
  std::optional<std::ptrdiff_t> last_pulse_;
};

}  // namespace qelora::rpmgauge
