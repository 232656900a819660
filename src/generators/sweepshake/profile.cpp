#include "generators/sweepshake/profile.h"

#include <algorithm>
#include <cmath>

#include "generators/common/control/motion.h"
#include "generators/sweepshake/level_meter.h"
#include "generators/sweepshake/schedule.h"

namespace qelora::sweepshake {
namespace {

/// Between two points the velocity and the displacement may be higher than at either.
constexpr int kChecksInInterval = 200;

}  // namespace

FrequencyRange::FrequencyRange(const Bands& bands) {
  if (bands.empty()) return;
  const auto [lowest, highest] = std::ranges::minmax(bands, {}, &SweepProfileBand::frequency_hz);
  lowest_hz = lowest.frequency_hz;
  highest_hz = highest.frequency_hz;
}

double FactorOfDecibels(double decibels) {
  return std::pow(10, decibels / 20);
}

double ConstantQuantityLevel(Quantity quantity, double point_g, double point_hz, double frequency_hz) {
  const double ratio = frequency_hz / point_hz;
  if (quantity == Quantity::kVelocity) return point_g * ratio;
  return quantity == Quantity::kDisplacement ? point_g * ratio * ratio : point_g;
}

std::optional<QString> CheckAgainstShaker(const SweepProfile& profile, const shaker::SHAKERINFO& shaker) {
  for (const SweepProfileBand& band : profile.bands) {
    if (std::optional<QString> message = shaker::CheckFrequency(band.frequency_hz, shaker)) return message;
  }
  const Schedule schedule(profile);
  for (const SweepSegment& segment : schedule.Segments()) {
    for (int check = 0; check <= kChecksInInterval; ++check) {
      const Target target = segment.At(static_cast<double>(check) / kChecksInInterval);
      const shaker::Motion motion{target.level_g, shaker::SineVelocityMS(target.level_g, target.frequency_hz),
                                  shaker::SineDisplacementMm(target.level_g, target.frequency_hz)};
      if (std::optional<QString> message = shaker::CheckMotion(motion, shaker)) return message;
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
  return CheckAgainstShaker(profile, shaker);
}

}  // namespace qelora::sweepshake
