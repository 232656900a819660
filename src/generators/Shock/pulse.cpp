#include "generators/Shock/pulse.h"

#include <algorithm>
#include <numbers>
#include <numeric>

#include "dsp/statistics.h"
#include "generators/common/control/generator.h"
#include "generators/common/control/motion.h"

namespace qelora::shock {
namespace {

constexpr float kTolerance = 0.15f;
/// The samples of a lobe that bears softer edges.
constexpr int kLeastSoftened = 10;

/// After the middle of the pulse. By then a suspension has turned the table round.
constexpr double kSwingS = 0.3;
/// Less than the rest after any break of the series.
constexpr double kLongestRestS = 0.9;
/// A whole number of periods of either mains, so that hum has no mean.
constexpr double kShortestRestS = 0.1;
/// Nothing holds a table that keeps so much of its velocity.
constexpr double kFreeShare = 0.75;

/// The two steps of the pulse before, as shares of the amplitude.
struct CompensationLevels {
  float outer;
  float inner;
};
/// By type: plain, seismic.
constexpr CompensationLevels kCompensation[][2] = {{{0.0286f, 0.0485f}, {0.00219f, 0.00115f}},
                                                   {{0.02258f, 0.0382f}, {0.00172f, 0.00091f}},
                                                   {{0.04473f, 0.0762f}, {0.00337f, 0.00175f}},
                                                   {{0.02258f, 0.0382f}, {0.00172f, 0.00091f}},
                                                   {{0.027f, 0.0476f}, {0.0019f, 0.001f}}};

/// The levels of a trapezoid, plain and seismic, are for lobes with these shares of a rectangle's area.
constexpr float kTrapezoidAreas[] = {0.6344f, 0.551f};

/// Makes a straight line of the samples from `centre - half` to `centre + half`.
void SmoothStep(std::vector<float>& x, int centre, int half) {
  if (centre < half || centre + half >= std::ssize(x)) return;
  const float from = x[centre - half];
  const float to = x[centre + half];
  for (int i = 1; i < 2 * half; ++i) x[centre - half + i] = std::lerp(from, to, 0.5f * i / half);
}

/// At sample `i` of `length`. It has risen and begins to fall at these shares of the length; where they overlap, the
/// fall wins.
float TrapezoidValue(int i, int length, float risen, float falling) {
  const auto place = static_cast<float>(i);
  const auto end = static_cast<float>(length);
  if (place >= end * falling) return (end - place) / (end - end * falling);
  return place < end * risen ? place / (end * risen) : 1;
}

/// The shape of a lobe with straight sides.
float LobeValue(const SHOCKPROFILE& profile, int i, int length) {
  const float falling = (profile.duration_ms - profile.fall_ms) / profile.duration_ms;
  switch (profile.type) {
    case PulseType::kTriangle:
      return TrapezoidValue(i, length, 0.5f, 0.5f);
    case PulseType::kSawTooth:
      return TrapezoidValue(i, length, falling, falling);
    case PulseType::kTrapezoid:
      return TrapezoidValue(i, length, profile.rise_ms / profile.duration_ms, falling);
    default:
      return 1;
  }
}

void AddCompensation(std::vector<float>& x, const SHOCKPROFILE& profile, int start, int end) {
  const int size = static_cast<int>(x.size());
  const auto eighth = [size](int count) { return count * size / 8; };
  const auto [outer, inner] = kCompensation[static_cast<int>(profile.type)][profile.seismic];
  float peak = profile.Sign() * profile.amplitude;
  if (profile.type == PulseType::kTrapezoid) {
    peak *= (1 - (profile.rise_ms + profile.fall_ms) / (2 * profile.duration_ms)) / kTrapezoidAreas[profile.seismic];
  }
  std::fill(x.begin() + eighth(1), x.begin() + eighth(2), peak * outer);
  std::fill(x.begin() + eighth(2), x.begin() + start, -peak * inner);
  for (int i = end; i < eighth(7); ++i) x[i] = x[size - i];
  if (profile.seismic) std::transform(x.begin(), x.begin() + start, x.begin(), std::negate());
  for (const int step : {eighth(1), eighth(2), eighth(6) + 1, eighth(7)}) SmoothStep(x, step, 5);
}

double MeanOf(std::span<const double> values) {
  return std::reduce(values.begin(), values.end()) / static_cast<double>(values.size());
}

/// The peaks of a table that sets out from rest, where its velocity reads `rest`.
shaker::PeakMotion MotionFromRest(std::span<const double> velocity_mm_s, double rest, double rate_hz) {
  double velocity = 0;
  double displacement = 0;
  double way = 0;
  for (const double reading : velocity_mm_s) {
    way += (reading - rest) / rate_hz;
    velocity = std::max(velocity, std::abs(reading - rest));
    displacement = std::max(displacement, std::abs(way));
  }
  return {static_cast<float>(velocity), static_cast<float>(displacement)};
}

}  // namespace

std::vector<float> BuildShockPulse(const SHOCKPROFILE& profile, double rate_hz) {
  const int size = static_cast<int>(rate_hz * profile.WindowSeconds());
  // The pulse takes the two middle ones of these.
  const int halves = profile.compensation ? 80 : 20;
  const int start = (halves / 2 - 1) * size / halves;
  const int centre = size / 2;
  // Lobes of a few samples would differ if each end were rounded by itself.
  const int end = profile.seismic ? 2 * centre - start : (halves / 2 + 1) * size / halves;

  std::vector<float> x(size);
  if (profile.compensation) AddCompensation(x, profile, start, end);
  const auto shape = [&](int i) -> double {
    if (profile.type == PulseType::kHalfSine) {
      return std::sin((profile.seismic ? 2 : 1) * std::numbers::pi * (i - start) / (end - start));
    }
    if (!profile.seismic) return LobeValue(profile, i - start, end - start);
    return i < centre ? LobeValue(profile, i - start, centre - start) : -LobeValue(profile, i - centre, end - centre);
  };
  for (int i = start; i < end; ++i) x[i] = static_cast<float>(profile.amplitude * profile.Sign() * shape(i));
  // A shorter one would lose height, and the other lobe gain it.
  if (end - start < (profile.seismic ? 2 : 1) * kLeastSoftened) return x;
  SmoothStep(x, start + 1, 1);
  SmoothStep(x, end, 1);
  return x;
}

shaker::PeakMotion RequiredMotion(const SHOCKPROFILE& profile, const QString& unit) {
  const std::vector<float> pulse = BuildShockPulse(profile, shaker::kInputRateHz);
  shaker::DoubleIntegrator integrator;
  integrator.Integrate(pulse, 0, shaker::GravitiesPerUnit(unit), shaker::kInputRateHz);
  const std::ptrdiff_t rest_after =
      std::ranges::find_if(pulse.rbegin(), pulse.rend(), std::identity()) - pulse.rbegin();
  const std::span<const double> velocity = integrator.VelocityMmS();
  return MotionFromRest(velocity.first(velocity.size() - rest_after), velocity.front(), shaker::kInputRateHz);
}

MotionSpan SpanOfMotion(const SHOCKPROFILE& profile) {
  const double window_s = profile.WindowSeconds();
  const double after_s = std::max(window_s, window_s / 2 + kSwingS);
  const double longest_s = std::min(profile.PeriodSeconds(), after_s + kLongestRestS);
  const double without_hum_s = std::floor(longest_s / kShortestRestS + 1e-3) * kShortestRestS;
  return {std::max(without_hum_s - after_s, profile.compensation ? 0 : kShortestRestS), after_s};
}

shaker::PeakMotion MeasureMotion(std::span<const float> record, const SHOCKPROFILE& profile, double rate_hz,
                                 const QString& unit) {
  const auto start = static_cast<std::size_t>(std::llround(SpanOfMotion(profile).before_s * rate_hz));
  shaker::DoubleIntegrator integrator;
  const auto velocity_about = [&](double offset) {
    integrator.Integrate(record, offset, shaker::GravitiesPerUnit(unit), rate_hz);
    return integrator.VelocityMmS();
  };
  if (!profile.compensation) {
    const auto rest = static_cast<std::size_t>(std::llround(kShortestRestS * rate_hz));
    const std::span<const double> velocity = velocity_about(dsp::Mean(record.first(start).last(rest)));
    const double at_rest = MeanOf(velocity.first(start).last(rest));
    const shaker::PeakMotion motion = MotionFromRest(velocity.subspan(start), at_rest, rate_hz);
    if (std::abs(MeanOf(velocity.last(rest)) - at_rest) > kFreeShare * motion.velocity_mm_s) return motion;
  }
  // Over a period of the series, as between rest and rest, the means of acceleration and velocity are 0. That is more
  // exact than any offset that was measured before.
  return MotionFromRest(velocity_about(dsp::Mean(record)).subspan(start), 0, rate_hz);
}

ToleranceBand BuildToleranceBand(std::span<const float> pulse, float amplitude) {
  ToleranceBand band;
  for (const float required : pulse) {
    band.upper.push_back(required + kTolerance * amplitude);
    band.lower.push_back(required - kTolerance * amplitude);
  }
  return band;
}

std::ptrdiff_t PulseLength(const SHOCKPROFILE& profile, double rate_hz) {
  return static_cast<std::ptrdiff_t>(profile.duration_ms * rate_hz / 1000);
}

std::ptrdiff_t LocatePulse(std::ptrdiff_t peak, std::span<const float> record, std::span<const float> required,
                           const SHOCKPROFILE& profile, double rate_hz) {
  const std::ptrdiff_t length = PulseLength(profile, rate_hz);
  const std::span<const float> shape = required.subspan((std::ssize(required) - length) / 2, length);
  const std::ptrdiff_t first = peak - length;
  std::vector<float> likeness(length);
  for (std::ptrdiff_t lag = 0; lag < length; ++lag) {
    likeness[lag] = profile.Sign() * static_cast<float>(dsp::DotProduct(shape, record.subspan(first + lag)));
  }
  const auto best = static_cast<std::ptrdiff_t>(dsp::Maximum(likeness).index);
  if (!profile.seismic) return first + best + length / 2;
  // Half a length before the best match, the lobes oppose each other.
  const auto worst = static_cast<std::ptrdiff_t>(dsp::Minimum(likeness).index);
  return first + (best + worst) / 2 + length - length / 4;
}

float MeasurePulseDuration(std::ptrdiff_t centre, std::span<const float> record, const SHOCKPROFILE& profile,
                           double rate_hz) {
  const std::ptrdiff_t length = PulseLength(profile, rate_hz);
  // The first sample on from there that is not on the side of `sign`, at most two lengths from the centre.
  const auto crossing = [&](std::ptrdiff_t place, int step, float sign) {
    while (std::abs(place - centre) < 2 * length && sign * record[place] > 0) place += step;
    return place;
  };
  std::ptrdiff_t samples = crossing(centre, 1, 1) - crossing(centre, -1, 1);
  if (profile.seismic) {
    const std::span<const float> lobes = record.subspan(centre - length, 2 * length);
    const auto place_of = [&](dsp::Extremum extremum) { return centre - length + std::ptrdiff_t(extremum.index); };
    samples = crossing(place_of(dsp::Minimum(lobes)), 1, -1) - crossing(place_of(dsp::Maximum(lobes)), -1, 1);
  }
  return static_cast<float>(1000 * static_cast<double>(samples) / rate_hz);
}

}  // namespace qelora::shock
