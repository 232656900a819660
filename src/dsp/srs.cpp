#include "dsp/srs.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>

#include "dsp/denormals.h"
#include "dsp/iir/cascade.h"
#include "dsp/statistics.h"
#include "dsp/vectorised.h"

namespace qelora::dsp {
namespace {

/// The top of a grid is never shown: it lies well above the band that was asked for.
constexpr std::size_t kDroppedPoints = 21;

/// So many oscillators fill several vector registers, and no step waits for the one before it.
constexpr std::size_t kOscillatorsInPass = 32;

/// The ramp-invariant filter of ISO 18431-4 for the absolute acceleration of an oscillator: exact for a base whose
/// acceleration is straight between its samples.
Biquad Oscillator(double natural_hz, double damping, double rate_hz) {
  const double angle = 2 * std::numbers::pi * natural_hz / rate_hz;
  const double damped_angle = angle * std::sqrt(1 - damping * damping);
  const double decay = std::exp(-damping * angle);
  const double sine = decay * std::sin(damped_angle) / damped_angle;
  const double cosine = decay * std::cos(damped_angle);
  return {
      .b0 = 1 - sine, .b1 = 2 * (sine - cosine), .b2 = decay * decay - sine, .a1 = -2 * cosine, .a2 = decay * decay};
}

/// Oscillators side by side, and the extremes of their responses. A lane without taps stays at rest.
struct OscillatorBank {
  using Row = std::array<double, kOscillatorsInPass>;

  void Set(std::size_t lane, const Biquad& taps) {
    b0[lane] = taps.b0;
    b1[lane] = taps.b1;
    b2[lane] = taps.b2;
    a1[lane] = taps.a1;
    a2[lane] = taps.a2;
  }

  Row b0{}, b1{}, b2{}, a1{}, a2{};
  Row lowest{}, highest{};
};

/// The base plays the record and then rests for so many samples.
QELORA_VECTORISED void Shake(OscillatorBank& bank, std::span<const double> record, std::size_t rest) {
  OscillatorBank::Row delay1{}, delay2{}, lowest, highest;
  lowest.fill(std::numeric_limits<double>::infinity());
  highest.fill(-std::numeric_limits<double>::infinity());
  for (std::size_t i = 0; i < record.size() + rest; ++i) {
    const double x = i < record.size() ? record[i] : 0;
#pragma omp simd
    for (std::size_t lane = 0; lane < kOscillatorsInPass; ++lane) {
      const double y = bank.b0[lane] * x + delay1[lane];
      delay1[lane] = bank.b1[lane] * x + delay2[lane] - bank.a1[lane] * y;
      delay2[lane] = bank.b2[lane] * x - bank.a2[lane] * y;
      const double low = lowest[lane];
      const double high = highest[lane];
      lowest[lane] = y < low ? y : low;
      highest[lane] = y > high ? y : high;
    }
  }
  bank.lowest = lowest;
  bank.highest = highest;
}

double PeakOf(double lowest, double highest, Srs::Peak peak) {
  if (peak < Srs::Peak::kLargest) return std::abs(lowest);
  if (peak > Srs::Peak::kLargest) return std::abs(highest);
  return std::max(std::abs(lowest), std::abs(highest));
}

}  // namespace

Srs::Srs(double rate_hz, double lowest_hz, double highest_hz, double damping, int points_per_octave) : Srs(rate_hz) {
  SetFrequencies(lowest_hz, highest_hz, damping, points_per_octave);
}

void Srs::SetFrequencies(double lowest_hz, double highest_hz, double damping, int points_per_octave) {
  damping_ = damping;
  frequencies_.clear();
  const int steps = std::max(points_per_octave, 2) - 1;
  if (lowest_hz > 0 && std::isfinite(highest_hz)) {
    for (double octave_hz = lowest_hz; octave_hz < highest_hz; octave_hz *= 2) {
      for (int step = 0; step < steps; ++step) frequencies_.push_back(octave_hz * std::exp2(1.0 * step / steps));
    }
  }
  spectrum_.assign(frequencies_.size(), 0);
}

bool Srs::Compute(std::span<const double> record, Peak peak) {
  std::ranges::fill(spectrum_, 0);
  if (record.empty() || !AllFinite(record)) return false;
  const FlushDenormals flush;
  for (std::size_t first = 0; first < frequencies_.size(); first += kOscillatorsInPass) {
    const std::size_t count = std::min(kOscillatorsInPass, frequencies_.size() - first);
    OscillatorBank bank;
    for (std::size_t i = 0; i < count; ++i) bank.Set(i, Oscillator(frequencies_[first + i], damping_, rate_hz_));
    Shake(bank, record, static_cast<std::size_t>(rate_hz_ / frequencies_[first]));
    for (std::size_t i = 0; i < count; ++i) spectrum_[first + i] = PeakOf(bank.lowest[i], bank.highest[i], peak);
  }
  return true;
}

std::vector<double> Srs::filter(std::span<const double> record, double natural_hz, double damping) const {
  std::vector<double> response(record.size());
  const Biquad taps = Oscillator(natural_hz, damping, rate_hz_);
  Cascade({&taps, 1}).Process(record, response);
  return response;
}

std::size_t Srs::UsableCount() const {
  return frequencies_.size() - std::min(frequencies_.size(), kDroppedPoints);
}

}  // namespace qelora::dsp
