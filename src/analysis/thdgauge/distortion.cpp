#include "analysis/thdgauge/distortion.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "dsp/parabola.h"
#include "dsp/power.h"
#include "dsp/statistics.h"

namespace qelora::thdgauge {
namespace {

using std::numbers::pi;

/// The block is padded to between four and eight times its length, so a tone's highest bin is within 1 % of its peak.
constexpr unsigned kMostPadding = 8;
constexpr int kLastCountedHarmonic = 32;
constexpr int kFundamentalSearchBins = 8;

/// The search widens with the harmonic's number, as does the error of its expected place.
int SearchBins(int number) {
  return 4 + 2 * (number / 10);
}

}  // namespace

DistortionMeter::DistortionMeter(int length, double rate_hz, double threshold)
    : rate_hz_(rate_hz),
      threshold_(threshold),
      window_(dsp::WindowKind::kHann, length),
      spectrum_(std::bit_floor(kMostPadding * length)),
      period_(spectrum_.Length() / 2),
      power_(spectrum_.Length() / 2) {
  harmonics_.reserve(period_.Bins().size());
}

Distortion DistortionMeter::Measure(std::span<const float> block) {
  window_.Apply(block, spectrum_.Samples(), static_cast<float>(dsp::Mean(block)));
  dsp::Power(spectrum_.Forward(), power_);
  const int fundamental = 1 + static_cast<int>(dsp::Maximum(std::span(power_).subspan(1, power_.size() / 2)).index);

  Distortion result;
  harmonics_.assign(1, 0);
  if (fundamental > 1 && std::isfinite(power_[fundamental])) FindHarmonics(fundamental, result);
  result.signal_period = Rebuild(1, harmonics_.size());
  result.distortion_period = Rebuild(2, kLastCountedHarmonic);
  return result;
}

int DistortionMeter::PeakNear(int centre, int width) const {
  const int first = std::max(centre - width / 2, 0);
  const int end = std::min(centre + width / 2, static_cast<int>(power_.size()));
  return first + static_cast<int>(dsp::Maximum(std::span(power_).subspan(first, end - first)).index);
}

double DistortionMeter::PhaseAt(int bin) {
  const double middle = (static_cast<double>(window_.Weights().size()) - 1) / 2;
  return std::arg(spectrum_.Bins()[bin]) + 2 * pi * bin * middle / static_cast<double>(spectrum_.Length());
}

void DistortionMeter::FindHarmonics(int fundamental, Distortion& result) {
  const auto magnitude = [this](int bin) { return std::sqrt(double{power_[bin]}); };
  const dsp::Vertex top =
      dsp::ParabolaVertex(magnitude(fundamental - 1), magnitude(fundamental), magnitude(fundamental + 1));
  const double spacing = fundamental + std::clamp(top.offset, -0.5, 0.5);
  // Turning harmonic k back by k times this moves the start of the period to the fundamental's rising zero.
  const double turn = PhaseAt(fundamental) + pi / 2;
  // Makes up for the window, which halves a tone, and for the inverse transform's division by its length.
  const double scale = 2.0 * (PeriodPoints() + 1) / static_cast<double>(window_.Weights().size());

  result.harmonics.push_back({1, FrequencyOf(PeakNear(fundamental, kFundamentalSearchBins)), 1});
  double squares = 0;
  for (int number = 1; number < PeriodPoints() / 2; ++number) {
    const int centre = static_cast<int>(std::lround(number * spacing));
    if (centre >= std::ssize(power_)) break;
    const int bin = PeakNear(centre, SearchBins(number));
    const double level = magnitude(bin) / magnitude(fundamental);
    const bool counts = level >= threshold_;
    harmonics_.emplace_back(counts ? std::polar(scale * magnitude(bin), PhaseAt(bin) - number * turn) : 0);
    if (counts && number > 1 && number <= kLastCountedHarmonic) {
      result.harmonics.push_back({number, FrequencyOf(bin), level});
      squares += level * level;
    }
  }
  if (squares > 0) result.coefficient = std::sqrt(squares);
}

std::vector<float> DistortionMeter::Rebuild(std::size_t first, std::size_t last) {
  const std::span<std::complex<float>> bins = period_.Bins();
  std::ranges::fill(bins, 0);
  for (std::size_t number = first; number <= last && number < harmonics_.size(); ++number) {
    bins[number] = harmonics_[number];
  }
  const std::span<const float> period = period_.Inverse();
  return {period.begin(), period.end()};
}

}  // namespace qelora::thdgauge
