#pragma once

#include <QString>
#include <span>

#include "generators/common/control/drive_signals.h"

/// What both shock programs do to their records.
namespace qelora::shaker {

struct PeakMotion {
  float velocity_mm_s = 0;
  float displacement_mm = 0;
};

/// Of a record of acceleration in `unit`, without its offset.
PeakMotion ComputeVelocityDisplacement(std::span<const float> record, double rate_hz, const QString& unit);

}  // namespace qelora::shaker
