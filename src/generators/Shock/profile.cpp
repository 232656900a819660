#include "generators/Shock/profile.h"

#include "generators/common/control/motion.h"

namespace qelora::shock {

shaker::ValueRange RateRange(const SHOCKPROFILE& profile) {
  constexpr float kMostPerMinute = 120;
  // A window of 1.2 s is a hair longer in single precision, and must still allow 50.
  constexpr float kRounding = 0.001f;
  return {0, std::min(kMostPerMinute, 60 / profile.WindowSeconds() + kRounding)};
}

shaker::ValueRange RiseRange(const SHOCKPROFILE& profile) {
  return {0, std::max(0.0f, profile.duration_ms - profile.fall_ms)};
}

shaker::ValueRange FallRange(const SHOCKPROFILE& profile) {
  return {0, std::max(0.0f, profile.duration_ms - profile.rise_ms)};
}

shaker::ValueRange PreliminaryRange(const SHOCKPROFILE& profile) {
  const float least = std::min(profile.amplitude, 1.0f);
  return {least, std::max(profile.amplitude / 10, least)};
}

void LimitProfile(SHOCKPROFILE& profile) {
  shaker::kAmplitudeRange.Limit(profile.amplitude);
  kDurationRange.Limit(profile.duration_ms);
  profile.fall_ms = std::max(profile.fall_ms, 0.0f);
  RiseRange(profile).Limit(profile.rise_ms);
  FallRange(profile).Limit(profile.fall_ms);
  RateRange(profile).Limit(profile.shocks_per_minute);
  kCountRange.Limit(profile.shock_count);
  PreliminaryRange(profile).Limit(profile.preliminary_amplitude);
  kNoiseVoltageRange.Limit(profile.noise_mv);
  kNoiseDurationRange.Limit(profile.noise_duration_s);
}

QString TypeName(PulseType type) {
  return QStringList{"Синусоидальный ", "Треугольный ", "Прямоугольный ", "Пилообразный ", "Трапецеидальный "}.value(
      static_cast<int>(type));
}

QString DescribeProfile(const SHOCKPROFILE& profile, const QString& unit) {
  QString text = TypeName(profile.type) + (profile.seismic ? "сейсмоудар" : "удар");
  text += QString(" : амплитуда %1 %2").arg(shaker::AccelerationText(profile.amplitude), unit);
  text += QString::asprintf(", длит-ть %.1f мс", profile.duration_ms);
  if (profile.HasFallTime()) text += QString::asprintf(" (%.2f мс - %.2f мс)", profile.rise_ms, profile.fall_ms);
  return text + QString::asprintf(", кол-во %d", profile.shock_count);
}

}  // namespace qelora::shock
