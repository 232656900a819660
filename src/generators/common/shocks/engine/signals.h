#pragma once

#include <QString>
#include <span>
#include <vector>

#include "generators/common/control/drive_signals.h"

/// What both shock programs do to their records.
namespace qelora::shaker {

struct PeakMotion {
  float velocity_mm_s = 0;
  float displacement_mm = 0;
};

/// Of a record of acceleration in `unit`, without its offset.
PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit);

/// The mean of what several pulses gave, without those that a knock has more than doubled.
float MeanWithoutKnocks(std::vector<float> values);

/// A whole number of periods of either mains.
inline constexpr double kHumS = 0.1;
/// Takes hum off a record. `before` is what the sensor gave for `kHumS` up to there, at rest. The record stays as it is
/// when its part `rest`, where it is at rest as well, would not be quieter.
void SubtractHum(std::span<float> record, std::span<const float> before, std::span<const float> rest);

}  // namespace qelora::shaker
