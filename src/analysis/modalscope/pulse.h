#pragma once

#include <span>

namespace qelora::modalscope {

/// The positive pulse of a capture, above the mean of the noise. Levels are in the channel's unit.
struct PulseParameters {
  /// The standard deviation of the capture's first half; never 0.
  double noise = 0;
  double amplitude = 0;
  /// The lowest point between the first quarter and the peak; at most 0.
  double dip = 0;
  /// At 50 %, 10 % and 0.1 % of the amplitude.
  double width50_ms = 0;
  double width10_ms = 0;
  double width0_ms = 0;
  /// These five are taken between the crossings of 3 %.
  double rise_ms = 0;
  double fall_ms = 0;
  double integral = 0;
  double double_integral = 0;
  double fs = 0;
};

struct PulseChannel {
  double rate_hz = 1;
  /// Of the channel itself, whatever the decade; F*S is divided by it.
  double full_rate_hz = 1;
  double min_level = 0;
};

/// The capture has at least four samples.
PulseParameters ComputePulseParameters(std::span<const float> capture, double noise_mean, const PulseChannel& channel);

}  // namespace qelora::modalscope
