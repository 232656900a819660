#pragma once

#include <array>
#include <optional>
#include <vector>

#include "generators/common/shocks/engine/profile_values.h"

namespace qelora::shockburst {

/// Which table the user gives. The numbers are those of the profile file.
enum class Mode { kDispersion = 0, kSrs = 1, kDensity = 2 };

inline constexpr std::size_t kMostTableRows = 20;

// A row of each table. `kColumns` are its fields in the order of the file and the editor.

struct DISPERSIONBAND {
  float from_hz = 0;
  float to_hz = 0;
  float percent = 0;

  static constexpr std::array kColumns{&DISPERSIONBAND::from_hz, &DISPERSIONBAND::to_hz, &DISPERSIONBAND::percent};
  bool operator==(const DISPERSIONBAND&) const = default;
};

struct DENSITYBAND {
  float from_hz = 0;
  float to_hz = 0;
  float density = 0;  ///< g²/Hz

  static constexpr std::array kColumns{&DENSITYBAND::from_hz, &DENSITYBAND::to_hz, &DENSITYBAND::density};
  bool operator==(const DENSITYBAND&) const = default;
};

struct SRSPOINT {
  float frequency_hz = 0;
  float acceleration = 0;

  static constexpr std::array kColumns{&SRSPOINT::frequency_hz, &SRSPOINT::acceleration};
  bool operator==(const SRSPOINT&) const = default;
};

template <typename Row>
bool IsValid(const Row& row) {
  return std::ranges::all_of(Row::kColumns, [&](auto column) { return row.*column >= 0 && row.*column <= 1e6f; });
}

/// A table counts only as far as its rows are valid.
template <typename Row>
std::vector<Row> ValidRows(const std::vector<Row>& table) {
  return {table.begin(), std::ranges::find_if_not(table, IsValid<Row>)};
}

/// A series of random bursts. Accelerations are in the control channel's unit.
struct BURSTPROFILE {
  double PeriodSeconds() const { return period_ms / 1000.0; }
  bool operator==(const BURSTPROFILE&) const = default;

  Mode mode = Mode::kDispersion;
  std::vector<DISPERSIONBAND> dispersion = {};
  std::vector<DENSITYBAND> density = {};
  std::vector<SRSPOINT> srs = {};

  float duration_ms = 160;
  float rise_ms = 10;
  float fall_ms = 10;
  float period_ms = 1000;
  float amplitude = 1;
  float low_hz = 10;
  float high_hz = 10'000;
  int count = 1;
  int control_id = 0;
  float noise_mv = 40;
  float noise_duration_s = 20;
};

/// Calls the function with the table of that mode.
template <typename Profile, typename Function>
void WithTable(Profile& profile, Mode mode, Function function) {
  if (mode == Mode::kDispersion) function(profile.dispersion);
  if (mode == Mode::kSrs) function(profile.srs);
  if (mode == Mode::kDensity) function(profile.density);
}

inline constexpr shaker::ValueRange kPeriodRange{0, 4000};
inline constexpr shaker::ValueRange kCountRange{1, shaker::kMostShocks};
inline constexpr shaker::ValueRange kFrequencyRange{0, 12'500};
inline constexpr shaker::ValueRange kNoiseVoltageRange{0, 9999.9f};
inline constexpr shaker::ValueRange kNoiseDurationRange{0, 9999};

/// Brings every number into its range. Of the edges the rise gives way, and of the pass band the lower end.
void LimitProfile(BURSTPROFILE& profile);

/// The shaker's limit that the profile exceeds by the bands or points that the user gave, as far as they are passed.
std::optional<QString> CheckFrequencies(const BURSTPROFILE& profile, const shaker::SHAKERINFO& shaker);
/// Narrows the pass band to the shaker's frequencies: the bands around a spectrum's points reach beyond these.
BURSTPROFILE FitToShaker(BURSTPROFILE profile, const shaker::SHAKERINFO& shaker);

/// Makes the table of the profile's mode ready for a test: no band ends before it begins, and the dispersion table and
/// the amplitude follow from it. `unit` is that of the control channel.
void DeriveDispersion(BURSTPROFILE& profile, const QString& unit);
// Each leaves the profile as it is when its table has no row of any weight.
void SrsToDispersion(BURSTPROFILE& profile);
void DensityToDispersion(BURSTPROFILE& profile, const QString& unit);
/// Scales the percentages to a sum of 100, each to one decimal.
void NormalizeDispersion(std::vector<DISPERSIONBAND>& table);

/// The points of the required spectrum that lie above 0 Hz, by frequency: the user may add one anywhere.
std::vector<SRSPOINT> UsablePoints(const BURSTPROFILE& profile);
/// The required spectrum: straight on logarithmic axes between the points, level after them, and all but 0 before.
float SrsTarget(const std::vector<SRSPOINT>& points, float frequency_hz);

}  // namespace qelora::shockburst
