#include "generators/randshake/target.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::randshake {
namespace {

ProfileCurves ZeroCurves(int size) {
  const std::vector<float> zeros(size);
  return {zeros, zeros, zeros};
}

/// The breakpoint at which a segment of the band ends. A frequency on a breakpoint belongs to the segment on its left.
std::vector<PSDPOINT>::const_iterator EndOfSegment(const RandomProfile& profile, double hz) {
  return std::ranges::lower_bound(profile.points.begin() + 1, profile.points.end() - 1, hz, {},
                                  &PSDPOINT::frequency_hz);
}

/// The frequency lies in the band of valid breakpoints.
double DensityAt(const RandomProfile& profile, double hz) {
  const auto to = EndOfSegment(profile, hz);
  const auto from = to - 1;
  return profile.is_logarithmic
             ? shaker::InterpolateLogLog(hz, from->frequency_hz, from->density, to->frequency_hz, to->density)
             : std::lerp(from->density, to->density,
                         (hz - from->frequency_hz) / (to->frequency_hz - from->frequency_hz));
}

void SetCurvesAt(ProfileCurves& curves, int index, const RandomProfile& profile, double hz) {
  const double density = DensityAt(profile, hz);
  const auto to = EndOfSegment(profile, hz);
  curves.density[index] = static_cast<float>(density);
  curves.upper[index] = static_cast<float>(density * std::pow(10, to->upper_db / 10));
  curves.lower[index] = static_cast<float>(density * std::pow(10, to->lower_db / 10));
}

/// What the shaker must be able to do at 100 %. Shakers are rated for noise by the RMS of its acceleration, but their
/// stroke and speed must hold its peaks.
shaker::Motion MotionOf(const RandomProfile& profile, double rms_g) {
  constexpr double kCrestFactor = 3;
  constexpr int kSteps = 2000;
  const double first_hz = profile.points.front().frequency_hz;
  const double octaves = std::log2(profile.points.back().frequency_hz / first_hz);
  double velocity_squared = 0;
  double displacement_squared = 0;
  for (int step = 0; step < kSteps; ++step) {
    const double hz = first_hz * std::exp2((step + 0.5) / kSteps * octaves);
    const double power = DensityAt(profile, hz) * hz * std::numbers::ln2 * octaves / kSteps;
    velocity_squared += power * std::pow(shaker::SineVelocityMS(1, hz), 2);
    displacement_squared += power * std::pow(shaker::SineDisplacementMm(1, hz), 2);
  }
  shaker::Motion motion{rms_g, kCrestFactor * std::sqrt(velocity_squared),
                        kCrestFactor * std::sqrt(displacement_squared)};
  for (const SINUSINFO& tone : profile.tones) {
    const double lowest_hz = std::min(tone.first_hz, tone.second_hz);
    motion.acceleration_g += tone.amplitude_g;
    motion.velocity_m_s += shaker::SineVelocityMS(tone.amplitude_g, lowest_hz);
    motion.displacement_mm += shaker::SineDisplacementMm(tone.amplitude_g, lowest_hz);
  }
  return motion;
}

}  // namespace

Preview::Preview(const RandomProfile& profile) {
  if (CheckBreakpoints(profile)) return;
  first_hz = profile.points.front().frequency_hz;
  last_hz = profile.points.back().frequency_hz;
  const double span_hz = last_hz - first_hz;
  curves = ZeroCurves(kPoints);
  for (int point = 0; point < kPoints; ++point)
    SetCurvesAt(curves, point, profile, first_hz + point * span_hz / kPoints);

  const std::vector<float>& density = curves.density;
  lowest = std::min(density.front(), dsp::MinMax(curves.lower).min);
  highest = std::max(density.front(), dsp::MinMax(curves.upper).max);
  const double trapezoids = dsp::Sum(density) - (density.front() + density.back()) / 2;
  rms_g = std::sqrt(trapezoids * span_hz / (kPoints - 1));
}

Target::Target(const RandomProfile& profile, double rate_hz)
    : preview(profile), curves(ZeroCurves(profile.lines)), spacing_hz(LineSpacingHz(profile.lines, rate_hz)) {
  for (int line = 1; line < profile.lines; ++line) {
    const double hz = line * spacing_hz;
    if (hz < preview.first_hz || hz > preview.last_hz) continue;
    if (first_line == 0) first_line = line;
    last_line = line;
    SetCurvesAt(curves, line, profile, hz);
  }
  if (const double sum = SumOf(curves.density); sum > 0) line_width_hz_ = preview.rms_g * preview.rms_g / sum;
}

std::span<const float> Target::Band(std::span<const float> spectrum) const {
  return spectrum.empty() ? spectrum : spectrum.subspan(first_line, BandLines());
}

double Target::RmsOf(std::span<const float> spectrum) const {
  return std::sqrt(SumOf(spectrum) * line_width_hz_);
}

double Target::SumOf(std::span<const float> spectrum) const {
  return dsp::Sum(spectrum.subspan(first_line, std::max(BandLines() - 1, 0)));
}

std::optional<QString> CheckForStart(const RandomProfile& profile, const shaker::SHAKERINFO& shaker, double rate_hz) {
  if (const std::optional<QString> fault = CheckBreakpoints(profile)) return fault;
  std::vector<double> frequencies{profile.points.front().frequency_hz, profile.points.back().frequency_hz};
  for (const SINUSINFO& tone : profile.tones) frequencies.insert(frequencies.end(), {tone.first_hz, tone.second_hz});
  for (const double hz : frequencies) {
    if (const std::optional<QString> fault = shaker::CheckFrequency(hz, shaker)) return fault;
    if (!(hz > 0 && hz < rate_hz / 2)) return shaker::UnmeasurableMessage(hz);
  }
  const Target target(profile, rate_hz);
  if (target.BandLines() < 2) return "Диапазон профиля уже двух частотных полос!";
  const double rms_g = target.RmsOf(target.curves.density);
  if (!(rms_g > 0) || !std::isfinite(rms_g + target.preview.rms_g)) return "Недопустимый интегральный уровень профиля!";
  return shaker::CheckMotion(MotionOf(profile, target.preview.rms_g), shaker);
}

}  // namespace qelora::randshake
