#include "generators/shockburst/burst.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/generator.h"
#include "generators/common/control/motion.h"
#include "generators/common/shocks/engine/series_law.h"

namespace qelora::shockburst {
namespace {

/// A block is so many times longer than a record of the response, and has as many lines in each of its bins. That is
/// more than the longest period.
constexpr std::size_t kLinesInBin = 4;

/// Within the noise's band, where the inverse response is exact. So is only a part of a slow input's own band.
constexpr double kLowestAnswerHz = 12.5;
constexpr double kHighestAnswerHz = 9400;
constexpr double kExactShare = 0.75;

/// The RMS value of the shaker's answer, but for a factor that is common to all drives of that length.
double AnswerTo(std::span<const float> drive, std::span<const float> inverse_magnitude, double rate_hz) {
  dsp::RealFft fft(std::bit_ceil(drive.size()));
  std::ranges::copy(drive, fft.Samples().begin());
  const std::span<const std::complex<float>> lines = fft.Forward();
  const double line_hz = shaker::kShockRateRatio * rate_hz / static_cast<double>(fft.Length());
  const double bin_hz = rate_hz / static_cast<double>(2 * inverse_magnitude.size());
  const double highest_hz = std::min(kHighestAnswerHz, kExactShare * rate_hz / 2);
  double power = 0;
  for (auto line = static_cast<std::size_t>(kLowestAnswerHz / line_hz) + 1;
       static_cast<double>(line) * line_hz < highest_hz; ++line) {
    const double inverse = inverse_magnitude[static_cast<std::size_t>(static_cast<double>(line) * line_hz / bin_hz)];
    power += std::norm(lines[line]) / (inverse * inverse);
  }
  return std::sqrt(power);
}

}  // namespace

std::size_t SamplesIn(float milliseconds, double rate_hz) {
  return static_cast<std::size_t>(rate_hz * milliseconds / 1000);
}

std::vector<float> BuildTrapezoidPeriod(const BURSTPROFILE& profile, double rate_hz, float height) {
  std::vector<float> envelope(SamplesIn(profile.period_ms, rate_hz));
  const std::size_t risen = SamplesIn(profile.rise_ms, rate_hz);
  const std::size_t falling = SamplesIn(profile.duration_ms - profile.fall_ms, rate_hz);
  for (std::size_t i = 0; i < SamplesIn(profile.duration_ms, rate_hz); ++i) {
    const double ms = 1000 * static_cast<double>(i) / rate_hz;
    const double share = i < risen     ? ms / profile.rise_ms
                         : i < falling ? 1
                                       : (profile.duration_ms - ms) / profile.fall_ms;
    envelope[i] = height * static_cast<float>(std::min(share, 1.0));
  }
  return envelope;
}

std::vector<float> LineWeights(const BURSTPROFILE& profile, double rate_hz) {
  const std::vector<DISPERSIONBAND> table = ValidRows(profile.dispersion);
  std::vector<float> weights(shaker::FftSizeFor(rate_hz) / 2);
  for (std::size_t bin = 0; bin < weights.size(); ++bin) {
    const double hz = static_cast<double>(bin) * rate_hz / static_cast<double>(2 * weights.size());
    if (hz <= profile.low_hz || hz >= profile.high_hz) continue;
    weights[bin] = table.empty() ? 1 : 0;
    for (const DISPERSIONBAND& band : table) {
      if (hz >= band.from_hz && hz <= band.to_hz) weights[bin] = band.percent / 100;
    }
  }
  return weights;
}

shaker::PeakMotion LeastMotion(const BURSTPROFILE& profile, const QString& unit) {
  const std::vector<float> weights = LineWeights(profile, shaker::kInputRateHz);
  const auto is_played = [](float weight) { return weight > 0; };
  const std::ptrdiff_t lines = std::find_if(weights.rbegin(), weights.rend(), is_played).base() - weights.begin();
  const double line_hz = shaker::kInputRateHz / static_cast<double>(2 * weights.size());
  // A burst that is shorter than a cycle is itself the fastest motion.
  const double highest_hz = std::max(static_cast<double>(lines) * line_hz, 1000.0 / profile.duration_ms);
  const double amplitude_g = profile.amplitude * shaker::GravitiesPerUnit(unit);
  return {static_cast<float>(1000 * shaker::SineVelocityMS(amplitude_g, highest_hz)),
          static_cast<float>(shaker::SineDisplacementMm(amplitude_g, highest_hz))};
}

float ResponseScale(double rate_hz) {
  return std::sqrt(4 / static_cast<float>(shaker::FftSizeFor(rate_hz)));
}

BurstSynthesiser::BurstSynthesiser(const BURSTPROFILE& profile, double rate_hz,
                                   std::span<const float> inverse_magnitude)
    : noise_mv_(profile.noise_mv),
      block_length_(kLinesInBin * shaker::kShockRateRatio * shaker::FftSizeFor(rate_hz)),
      envelope_(BuildTrapezoidPeriod(profile, shaker::kShockRateRatio * rate_hz, 1)),
      period_(envelope_.size()) {
  envelope_.resize(SamplesIn(profile.duration_ms, shaker::kShockRateRatio * rate_hz));
  amplitudes_ = LineWeights(profile, rate_hz);
  const double answer = dsp::SumOfSquares(amplitudes_);
  dsp::Multiply(amplitudes_, inverse_magnitude);
  answer_rms_ =
      static_cast<float>(noise_mv_ * ResponseScale(rate_hz) * std::sqrt(answer / dsp::SumOfSquares(amplitudes_)));
}

std::vector<std::vector<float>> BurstSynthesiser::NextBlock(int due, float gain) {
  dsp::RealFft fft(block_length_);
  const std::span<const float> noise =
      shaker::RandomPhaseNoise(fft, amplitudes_, kLinesInBin, gain * noise_mv_, random_);
  std::vector<std::vector<float>> bursts(std::min<std::size_t>(due, block_length_ / period_), envelope_);
  for (std::size_t index = 0; index < bursts.size(); ++index) {
    dsp::Multiply(bursts[index], noise.subspan(index * period_));
  }
  return bursts;
}

void ClipBurst(std::span<float> burst, float most_mv, std::span<const float> inverse_magnitude, double rate_hz) {
  if (shaker::PeakMagnitude(burst) <= most_mv) return;
  const double due = AnswerTo(burst, inverse_magnitude, rate_hz);
  shaker::ClipTo(burst, most_mv);
  const double answer = AnswerTo(burst, inverse_magnitude, rate_hz);
  if (answer > due) dsp::Scale(burst, static_cast<float>(due / answer));
}

float MeasurePulseDuration(std::span<const float> record, double rate_hz, double noise_deviation) {
  constexpr std::ptrdiff_t kWindow = 10;
  const auto is_quiet = [&](std::ptrdiff_t place) {
    return dsp::StandardDeviation(record.subspan(place, kWindow)) <= 10 * noise_deviation;
  };
  std::ptrdiff_t first = 0;
  std::ptrdiff_t last = std::ssize(record) - kWindow;
  while (first < last && is_quiet(first)) ++first;
  while (first < last && is_quiet(last)) --last;
  return first < last ? static_cast<float>(1000 * static_cast<double>(last - first) / rate_hz) : 0;
}

}  // namespace qelora::shockburst
