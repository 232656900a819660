#pragma once

#include <span>
#include <vector>

#include "generators/Shock/profile.h"
#include "generators/common/shocks/engine/signals.h"

/// The required pulse, and how a measured one is found and timed. Profiles are within their ranges.
namespace qelora::shock {

/// The required acceleration over the profile's window, with the pulse in its middle.
std::vector<float> BuildShockPulse(const SHOCKPROFILE& profile, double rate_hz);

/// The largest velocity and displacement, from rest, of a table that plays it. They are reached by the end of the
/// pulse, or of the one after it: without that, a table that nothing holds moves on for ever. The amplitude is in
/// `unit`.
shaker::PeakMotion RequiredMotion(const SHOCKPROFILE& profile, const QString& unit);

/// The time about the start of a measured shock that tells how the table moved: a period where that is possible, which
/// ends when it has swung back.
struct MotionSpan {
  double before_s;
  double after_s;
};
MotionSpan SpanOfMotion(const SHOCKPROFILE& profile);
/// The same figures of a record of that span. The sensor's offset does not matter.
shaker::PeakMotion MeasureMotion(std::span<const float> record, const SHOCKPROFILE& profile, double rate_hz,
                                 const QString& unit);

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
