#pragma once

#include <span>
#include <vector>

#include "generators/Shock/profile.h"
#include "generators/common/shocks/engine/signals.h"

/// The required pulse, and how a measured one is found and timed. Profiles are within their ranges.
namespace qelora::shock {

/// The required acceleration over the profile's window, with the pulse in its middle.
std::vector<float> BuildShockPulse(const SHOCKPROFILE& profile, double rate_hz);

/// The largest velocity and displacement of a table that plays it, with the pulses before and after. The amplitude is
/// in `unit`. The guard of a running test measures the same.
shaker::PeakMotion RequiredMotion(const SHOCKPROFILE& profile, const QString& unit);

/// 15 % of the amplitude to either side. It is drawn, and not enforced.
struct ToleranceBand {
  std::vector<float> upper;
  std::vector<float> lower;
};
ToleranceBand BuildToleranceBand(std::span<const float> pulse, float amplitude);

/// The samples of the pulse proper.
std::ptrdiff_t PulseLength(const SHOCKPROFILE& profile, double rate_hz);

// The record of these two has its first lobe upward, and reaches three pulse lengths to either side of `peak`.

/// Where the middle of the shock lies, by correlation with the required pulse.
std::ptrdiff_t LocatePulse(std::ptrdiff_t peak, std::span<const float> record, std::span<const float> required,
                           const SHOCKPROFILE& profile, double rate_hz);
/// In ms, between the zero crossings at its ends.
float MeasurePulseDuration(std::ptrdiff_t centre, std::span<const float> record, const SHOCKPROFILE& profile,
                           double rate_hz);

}  // namespace qelora::shock
