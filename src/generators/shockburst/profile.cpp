#include "generators/shockburst/profile.h"

namespace qelora::shockburst {
namespace {

/// How a burst's spectrum relates to its density and its peak, by experience.
constexpr double kSrsSlope = 0.55;
constexpr float kSrsToPeak = 2.3f;

constexpr float kLeastTarget = 0.001f;

/// The usual peak of a burst over its RMS value: the more cycles it has, the higher is the highest of them.
double CrestFactor(double mean_hz, double duration_s) {
  constexpr double kHighest = 4;
  return std::min(std::sqrt(2 * std::log(std::max(2.0, 3 * mean_hz * duration_s))), kHighest);
}

template <typename Band>
void OrderEnds(std::vector<Band>& table) {
  for (Band& band : table) band.to_hz = std::max(band.to_hz, band.from_hz);
}

/// False when there is nothing to scale.
bool ScaleToHundred(std::vector<DISPERSIONBAND>& table) {
  double sum = 0;
  for (const DISPERSIONBAND& band : table) sum += band.percent;
  if (!(sum > 0)) return false;
  for (DISPERSIONBAND& band : table) band.percent = static_cast<float>(100 * (band.percent / sum));
  return true;
}

}  // namespace

void LimitProfile(BURSTPROFILE& profile) {
  using shaker::ValueRange;
  shaker::kAmplitudeRange.Limit(profile.amplitude);
  kPeriodRange.Limit(profile.period_ms);
  ValueRange{0, profile.period_ms}.Limit(profile.duration_ms);
  ValueRange{0, profile.duration_ms}.Limit(profile.fall_ms);
  ValueRange{0, profile.duration_ms - profile.fall_ms}.Limit(profile.rise_ms);
  kFrequencyRange.Limit(profile.high_hz);
  ValueRange{0, profile.high_hz}.Limit(profile.low_hz);
  kCountRange.Limit(profile.count);
  kNoiseVoltageRange.Limit(profile.noise_mv);
  kNoiseDurationRange.Limit(profile.noise_duration_s);
}

std::optional<QString> CheckFrequencies(const BURSTPROFILE& profile, const shaker::SHAKERINFO& shaker) {
  std::vector<DISPERSIONBAND> given = ValidRows(profile.dispersion);
  if (given.empty()) {
    // It is flat up to the ends of the pass band. Those that nobody has typed give way to the shaker's.
    const BURSTPROFILE untouched;
    if (profile.low_hz != untouched.low_hz) given.push_back({profile.low_hz, profile.low_hz, 100});
    if (profile.high_hz != untouched.high_hz) given.push_back({profile.high_hz, profile.high_hz, 100});
  }
  if (profile.mode == Mode::kSrs) {
    given.clear();
    for (const auto [hz, acceleration] : UsablePoints(profile)) given.push_back({hz, hz, acceleration});
  }
  for (const DISPERSIONBAND& band : given) {
    const float from_hz = std::max(band.from_hz, profile.low_hz);
    const float to_hz = std::min(band.to_hz, profile.high_hz);
    if (band.percent == 0 || from_hz > to_hz) continue;
    for (const float hz : {from_hz, to_hz}) {
      if (std::optional<QString> message = shaker::CheckFrequency(hz, shaker)) return message;
    }
  }
  return std::nullopt;
}

BURSTPROFILE FitToShaker(BURSTPROFILE profile, const shaker::SHAKERINFO& shaker) {
  profile.low_hz = std::max(profile.low_hz, shaker.min_frequency_hz);
  profile.high_hz = std::min(profile.high_hz, shaker.max_frequency_hz);
  return profile;
}

void DeriveDispersion(BURSTPROFILE& profile, const QString& unit) {
  OrderEnds(profile.dispersion);
  OrderEnds(profile.density);
  if (profile.mode == Mode::kSrs) SrsToDispersion(profile);
  if (profile.mode == Mode::kDensity) DensityToDispersion(profile, unit);
}

void SrsToDispersion(BURSTPROFILE& profile) {
  const std::vector<SRSPOINT> points = UsablePoints(profile);
  std::vector<DISPERSIONBAND> bands;
  for (const auto [hz, acceleration] : points) {
    bands.push_back({hz / 2, 2 * hz, static_cast<float>(acceleration / std::pow(hz, kSrsSlope))});
  }
  if (!ScaleToHundred(bands)) return;
  // On a logarithmic axis the bands meet half way, and the outer ones have their points in the middle.
  for (std::size_t next = 1; next < bands.size(); ++next) {
    bands[next - 1].to_hz = bands[next].from_hz = std::sqrt(points[next - 1].frequency_hz * points[next].frequency_hz);
  }
  const auto mirrored = [](float hz, float about_hz) { return about_hz * about_hz / hz; };
  bands.front().from_hz = mirrored(bands.front().to_hz, points.front().frequency_hz);
  bands.back().to_hz = mirrored(bands.back().from_hz, points.back().frequency_hz);
  profile.dispersion = bands;
  profile.amplitude = points.back().acceleration / kSrsToPeak;
}

void DensityToDispersion(BURSTPROFILE& profile, const QString& unit) {
  std::vector<DISPERSIONBAND> bands;
  double variance = 0;
  double weighted_hz = 0;
  for (const DENSITYBAND& band : profile.density) {
    if (!IsValid(band)) continue;
    bands.push_back({band.from_hz, band.to_hz, std::sqrt(band.density)});  // A percentage weights the amplitude.
    const float from_hz = std::max(band.from_hz, profile.low_hz);
    const float to_hz = std::max(std::min(band.to_hz, profile.high_hz), from_hz);
    const float power = band.density * (to_hz - from_hz);
    variance += power;
    weighted_hz += power * (from_hz + to_hz) / 2;
  }
  if (!ScaleToHundred(bands)) return;
  const double mean_hz = variance > 0 ? weighted_hz / variance : 0;
  const double peak_g = CrestFactor(mean_hz, profile.duration_ms / 1000) * std::sqrt(variance);
  profile.dispersion = bands;
  profile.amplitude = static_cast<float>(peak_g / shaker::GravitiesPerUnit(unit));
}

void NormalizeDispersion(std::vector<DISPERSIONBAND>& table) {
  if (!ScaleToHundred(table)) return;
  for (DISPERSIONBAND& band : table) band.percent = std::round(10 * band.percent) / 10;
}

std::vector<SRSPOINT> UsablePoints(const BURSTPROFILE& profile) {
  std::vector<SRSPOINT> points = profile.srs;
  std::erase_if(points, [](const SRSPOINT& point) { return !IsValid(point) || point.frequency_hz == 0; });
  std::ranges::stable_sort(points, {}, &SRSPOINT::frequency_hz);
  return points;
}

float SrsTarget(const std::vector<SRSPOINT>& points, float frequency_hz) {
  if (points.empty() || frequency_hz < points.front().frequency_hz) return kLeastTarget;
  const auto level = [](const SRSPOINT& point) { return std::max(point.acceleration, kLeastTarget); };
  const auto above =
      std::ranges::find_if(points, [&](const SRSPOINT& point) { return point.frequency_hz > frequency_hz; });
  const SRSPOINT& below = above[-1];
  if (above == points.end()) return level(below);
  return static_cast<float>(
      shaker::InterpolateLogLog(frequency_hz, below.frequency_hz, level(below), above->frequency_hz, level(*above)));
}

}  // namespace qelora::shockburst
