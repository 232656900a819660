#pragma once

#include <span>

namespace qelora::modalscope {

struct Resonance {
  double frequency_hz = 0;
  /// The quality factor. Next to 0 when no decay could be fitted.
  double q = 0;
  double q_spread_percent = 0;
  /// Against a sine that starts at the trigger.
  double phase_degrees = 0;
  /// From the trigger to the start of the oscillation.
  double delay_ms = 0;
};

/// Fits an exponential to the envelope of `ringing` at one frequency, from the envelope's top down to `floor`.
/// `ringing` begins at the trigger, has no offset, and holds at least four samples.
Resonance FitDecay(std::span<const float> ringing, double rate_hz, double frequency_hz, double floor);

}  // namespace qelora::modalscope
