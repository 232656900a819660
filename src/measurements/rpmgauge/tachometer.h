#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "dsp/crossings.h"

namespace qelora::rpmgauge {

struct Reading {
  /// Revolutions a second; 0 for noise, and for fewer than two pulses.
  double speed_hz = 0;
  double revolutions = 0;
  /// The levels that were found, when they are automatic and there is a signal.
  std::optional<dsp::Thresholds> thresholds = {};
  /// How many samples the next block must share with this one so that no period falls between them; empty without a
  /// speed.
  std::optional<std::size_t> overlap = {};
};

/// Turns a pulse signal into the speed of a shaft, and counts its revolutions.
class Tachometer {
 public:
  struct Setup {
    double rate_hz = 0;
    /// From one block's end to the next.
    double step_s = 1;
    double revolutions_per_pulse = 1;
    /// Empty for levels that follow each block's swing.
    std::optional<dsp::Thresholds> thresholds = {};
  };

  Tachometer() = default;
  explicit Tachometer(const Setup& setup) : setup_(setup) {}

  /// A pulse is a fall to the lower threshold from above the upper one. The levels are the channel's, for the noise
  /// gate.
  Reading Take(std::span<const float> block, float max_level, float min_level);

 private:
  Setup setup_;
  double revolutions_ = 0;
};

}  // namespace qelora::rpmgauge
