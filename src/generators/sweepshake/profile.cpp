#include "generators/sweepshake/profile.h"

#include <cmath>

#include "generators/common/control/motion.h"
#include "generators/sweepshake/level_meter.h"
#include "generators/sweepshake/schedule.h"

namespace qelora::sweepshake {
namespace {

/// A value that was entered as the limit itself must not fail by its rounding.
constexpr double kLimitSlack = 1 + 1e-5;

}  // namespace

double FactorOfDecibels(double decibels) {
  return std::pow(10, decibels / 20);
}

double ConstantQuantityLevel(Quantity quantity, double point_g, double point_hz, double frequency_hz) {
  const double ratio = frequency_hz / point_hz;
  if (quantity == Quantity::kVelocity) return point_g * ratio;
  return quantity == Quantity::kDisplacement ? point_g * ratio * ratio : point_g;
}

QString AccelerationMessage(const shaker::SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибростенда по виброускорению %f g", shaker.acceleration_g);
}

QString VelocityMessage(const shaker::SHAKERINFO& shaker) {
  return QString::asprintf("Ограничение вибростенда по виброскорости %f мм/с", shaker.VelocityMmS());
}

QString DisplacementMessage(double limit_mm) {
  return QString::asprintf("Ограничение вибростенда по виброперемещению %f мм", limit_mm);
}

std::optional<QString> CheckAgainstShaker(const Bands& bands, const shaker::SHAKERINFO& shaker) {
  for (const SweepProfileBand& band : bands) {
    if (std::optional<QString> message = shaker::CheckFrequency(band.frequency_hz, shaker)) return message;
    const double amplitude_g = band.amplitude_g / kLimitSlack;
    if (amplitude_g > shaker.acceleration_g) return AccelerationMessage(shaker);
    if (shaker::SineVelocityMS(amplitude_g, band.frequency_hz) > shaker.velocity_m_s) return VelocityMessage(shaker);
    for (const double limit_mm : {shaker.displacement_up_mm, shaker.displacement_down_mm}) {
      if (shaker::SineDisplacementMm(amplitude_g, band.frequency_hz) > limit_mm) return DisplacementMessage(limit_mm);
    }
  }
  return std::nullopt;
}

std::optional<QString> CheckForStart(const SweepProfile& profile, const shaker::SHAKERINFO& shaker, double rate_hz) {
  for (const SweepProfileBand& band : profile.bands) {
    if (!(band.frequency_hz > 0)) return kFrequencyNotPositive;
    if (std::optional<QString> message = shaker::CheckFrequency(band.frequency_hz, shaker)) return message;
    if (!IsMeasurable(band.frequency_hz, rate_hz)) return shaker::UnmeasurableMessage(band.frequency_hz);
    if (!(band.amplitude_g * profile.level_percent > 0)) return kAccelerationNotPositive;
    if (&band != &profile.bands.front() && !(band.duration_s > 0)) return kIntervalTooShort;
  }
  if (Schedule(profile).Segments().size() > Schedule::kMostSegments) {
    return QString("Слишком много интервалов: вместе с обратным ходом их не более %1").arg(Schedule::kMostSegments);
  }
  return std::nullopt;
}

}  // namespace qelora::sweepshake
