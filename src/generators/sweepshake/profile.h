#pragma once

#include <QString>
#include <array>
#include <optional>
#include <vector>

#include "generators/common/control/shaker_info.h"

namespace qelora::sweepshake {

// The numbers are those of the profile file, which may also hold others.

enum class Quantity { kAcceleration = 0, kVelocity = 1, kDisplacement = 2 };
enum class LevelLaw {
  kLinear = 0,
  kExponential = 1,
  kConstant = 2,  ///< the quantity in which the interval's first point was given
  kHeld = 3,
};
enum class FrequencyLaw { kLinear = 0, kLogarithmic = 1 };
enum class Direction { kForward = 0, kReverse = 1, kThereAndBack = 2 };

/// The tolerance corridor, in dB of the level.
struct Limits {
  double lower_critical = -6;
  double lower_normal = -3;
  double upper_normal = 3;
  double upper_critical = 6;

  bool operator==(const Limits&) const = default;
};
/// From the top down, as tables and charts list them.
inline constexpr std::array kLimitsFromTop{&Limits::upper_critical, &Limits::upper_normal, &Limits::lower_normal,
                                           &Limits::lower_critical};

/// A point of the profile, and the interval that ends at it.
struct SweepProfileBand {
  double frequency_hz = 0;
  double amplitude_g = 1;
  double duration_s = 100;
  LevelLaw level_law = LevelLaw::kExponential;
  FrequencyLaw frequency_law = FrequencyLaw::kLogarithmic;
  Quantity given = Quantity::kAcceleration;
  Limits limits = {};
  int reserved = 0;  ///< Only carried from file to file.

  bool operator==(const SweepProfileBand&) const = default;
};
using Bands = std::vector<SweepProfileBand>;

struct FrequencyRange {
  /// Of a profile; 0 without bands.
  explicit FrequencyRange(const Bands& bands);

  double lowest_hz = 0;
  double highest_hz = 0;
};

struct SweepProfile {
  Bands bands = {};
  int passes = 1;
  Direction direction = Direction::kForward;
  double level_percent = 100;
};

double FactorOfDecibels(double decibels);

/// The acceleration at `frequency_hz` that keeps the quantity of a point constant.
double ConstantQuantityLevel(Quantity quantity, double point_g, double point_hz, double frequency_hz);

inline constexpr char kFrequencyNotPositive[] = "Частота должна быть больше 0";
inline constexpr char kAccelerationNotPositive[] = "Виброускорение должна быть больше 0";
inline constexpr char kIntervalTooShort[] = "Длительность интервала должна быть не менее 0.1 с";

/// The first limit of the shaker that the sweep exceeds, between the points too.
std::optional<QString> CheckAgainstShaker(const SweepProfile& profile, const shaker::SHAKERINFO& shaker);
/// Why no test can be run by this profile, with inputs of this rate.
std::optional<QString> CheckForStart(const SweepProfile& profile, const shaker::SHAKERINFO& shaker, double rate_hz);

}  // namespace qelora::sweepshake
