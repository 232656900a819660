#pragma once

#include "generators/common/shocks/engine/profile_values.h"

namespace qelora::shock {

/// The numbers are those of the profile file.
enum class PulseType { kHalfSine = 0, kTriangle = 1, kRectangle = 2, kSawTooth = 3, kTrapezoid = 4 };
enum class Direction { kUp = 0, kDown = 1 };

/// A classical shock test. Amplitudes are in the control channel's unit.
struct SHOCKPROFILE {
  /// The length of the pulse with what lies before and after it.
  float WindowSeconds() const { return (compensation ? 40.0f : 10.0f) * (duration_ms / 1000); }
  /// 0 for a rate of 0.
  double PeriodSeconds() const { return shocks_per_minute > 0 ? 60.0 / shocks_per_minute : 0; }
  /// Up to which the response is measured and the pulse is reproduced.
  double HighestHz() const { return std::min(40'000.0 / duration_ms, 3000.0); }
  float Sign() const { return direction == Direction::kUp ? 1 : -1; }
  bool HasRiseTime() const { return type == PulseType::kTrapezoid; }
  bool HasFallTime() const { return type >= PulseType::kSawTooth; }

  bool operator==(const SHOCKPROFILE&) const = default;

  PulseType type = PulseType::kHalfSine;
  float amplitude = 1;
  float duration_ms = 10;
  float rise_ms = 0;
  float fall_ms = 0;
  Direction direction = Direction::kUp;
  /// Pulses before and after, which bring the table back to rest.
  bool compensation = true;
  /// Two lobes of opposite sign within the duration.
  bool seismic = false;

  int shocks_per_minute = 60;
  int shock_count = 10;
  bool preliminary = true;
  float preliminary_amplitude = 1;
  float noise_mv = 40;
  float noise_duration_s = 40;

  // Not in the file.
  bool autosave = false;
  int save_every_nth = 0;
};

/// From which the response is measured.
inline constexpr double kLowestHz = 1;

inline constexpr shaker::ValueRange kDurationRange{0.1f, 30};
inline constexpr shaker::ValueRange kCountRange{1, shaker::kMostShocks};
inline constexpr shaker::ValueRange kNoiseVoltageRange{0, 1000};
inline constexpr shaker::ValueRange kNoiseDurationRange{20, 100};
shaker::ValueRange RateRange(const SHOCKPROFILE& profile);
shaker::ValueRange RiseRange(const SHOCKPROFILE& profile);
shaker::ValueRange FallRange(const SHOCKPROFILE& profile);
shaker::ValueRange PreliminaryRange(const SHOCKPROFILE& profile);

/// Brings every number into its range.
void LimitProfile(SHOCKPROFILE& profile);

/// With a blank after it.
QString TypeName(PulseType type);
/// The journal's row.
QString DescribeProfile(const SHOCKPROFILE& profile, const QString& unit);

}  // namespace qelora::shock
