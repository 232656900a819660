#include "dsp/statistics.h"
#include "generators/common/control/motion.h"
#include "generators/common/shocks/engine/series_law.h"
#include "generators/common/shocks/engine/signals.h"
#include "platform/numbers.h"

namespace qelora::shaker {
namespace {

constexpr double kNoiseWatchPeriodS = 0.2;
/// A gap spoils a second.
constexpr double kLongestBlindNoiseS = 1.5;

}  // namespace

void SeriesLaw::NoteDrivePeak(std::span<const float> millivolts) const {
  const float peak_mv = PeakMagnitude(millivolts);
  if (peak_mv <= setup_.shaker.VoltageMv()) return;
  Note({platform::FormatNumbers(u"Максимальный уровень на выходе генератора %7.1f мВ  превышает допустимый %7.1f мВ",
                                {peak_mv, setup_.shaker.VoltageMv()}),
        kRefusalColor, plan_.wording.drive_limit});
}

void SeriesLaw::CheckShakerLimits(const ShockRow& shock) {
  const auto check = [this](double value, double limit, QStringView format, int clause) {
    if (value > limit) alarms_.push_back({platform::FormatNumbers(format, {value, limit}), kWarningColor, clause});
  };
  const SHAKERINFO& shaker = setup_.shaker;
  check(shock.acceleration * GravitiesPerUnit(control().unit), shaker.acceleration_g,
        u"Максимальное ускорение %7.3f g   превышает допустимое %7.3f g", plan_.wording.acceleration);
  check(shock.motion.velocity_mm_s, shaker.VelocityMmS(),
        u"Максимальная скорость %7.3f мм/с   превышает допустимую %7.3f мм/с", plan_.wording.velocity);
  check(shock.motion.displacement_mm, shaker.SmallerDisplacementMm(),
        u"Максимальное перемещение %7.3f мм   превышает допустимое %7.3f мм", plan_.wording.displacement);
}

void SeriesLaw::CheckCoefficient() {
  const SeriesWording& wording = plan_.wording;
  auto alarm = setup_.transfer.Check(status_.coefficient, wording.low_coefficient, wording.high_coefficient);
  if (!alarm) return;
  alarm->text.replace("g/В", control().unit + "/В");
  alarms_.push_back(*alarm);
}

bool SeriesLaw::CheckOverload(ReadResult record) {
  if (!HasCutPeaks(record)) return false;
  alarms_.push_back(OverloadOf(control()));
  return true;
}

/// Its voltage is the user's choice, whatever the shaker makes of it.
void SeriesLaw::WatchNoise() {
  if (!output().DriveEnd()) watched_s_ = now_s_;
  if (now_s_ - watched_s_ < kNoiseWatchPeriodS) return;
  std::vector<float> second(static_cast<std::size_t>(Rate()));
  const ReadResult read = port().Read(control().id, now_s_, second);
  if (!IsUnbroken(read)) {
    if (now_s_ - watched_s_ > kLongestBlindNoiseS) output().InterruptForGaps();
    return;
  }
  watched_s_ = now_s_;
  output().NoteMeasurement();
  CheckOverload(read);
  SubtractOffset(second, dsp::Mean(second));
  CheckShakerLimits({PeakMagnitude(second), ComputeVelocityDisplacement(second, Rate(), control().unit)});
}

}  // namespace qelora::shaker
