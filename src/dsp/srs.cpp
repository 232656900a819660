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

/// The ramp-invariant filter of an oscillator's absolute acceleration, each tap expanded to the second order in the
/// angle that it turns through in a sample.
Biquad Oscillator(double natural_hz, double damping, double rate_hz) {
  const double angle = 2 * std::numbers::pi * natural_hz / rate_hz;
  const double square = angle * angle;
  const double loss = damping * angle;
  const double loss_square = loss * loss;
  return {.b0 = loss + square / 6 - 2 * loss_square / 3,
          .b1 = 2 * (square - loss_square) / 3,
          .b2 = 4 * loss_square / 3 + square / 6 - loss,
          .a1 = 2 * loss + square - 2 * loss_square - 2,
          .a2 = 2 * loss_square - 2 * loss + 1};
}

/// No pole lies outside the unit circle. Those of an undamped oscillator lie on it.
bool IsStable(const Biquad& taps) {
  return std::abs(taps.a2) <= 1 && std::abs(taps.a1) <= 1 + taps.a2;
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

QELORA_VECTORISED void Shake(OscillatorBank& bank, std::span<const double> record) {
  OscillatorBank::Row delay1{}, delay2{}, lowest, highest;
  lowest.fill(std::numeric_limits<double>::infinity());
  highest.fill(-std::numeric_limits<double>::infinity());
  for (const double x : record) {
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
  const auto unstable =
      std::ranges::find_if(frequencies_, [&](double hz) { return !IsStable(Oscillator(hz, damping_, rate_hz_)); });
  stable_count_ = static_cast<std::size_t>(unstable - frequencies_.begin());
}

bool Srs::Compute(std::span<const double> record, Peak peak) {
  std::ranges::fill(spectrum_, 0);
  if (record.empty() || !AllFinite(record)) return false;
  const FlushDenormals flush;
  for (std::size_t first = 0; first < stable_count_; first += kOscillatorsInPass) {
    const std::size_t count = std::min(kOscillatorsInPass, stable_count_ - first);
    OscillatorBank bank;
    for (std::size_t i = 0; i < count; ++i) bank.Set(i, Oscillator(frequencies_[first + i], damping_, rate_hz_));
    Shake(bank, record);
    for (std::size_t i = 0; i < count; ++i) spectrum_[first + i] = PeakOf(bank.lowest[i], bank.highest[i], peak);
  }
  return true;
}

std::vector<double> Srs::filter(std::span<const double> record, double natural_hz, double damping) const {
  std::vector<double> response(record.size());
  const Biquad taps = Oscillator(natural_hz, damping, rate_hz_);
  if (IsStable(taps)) Cascade({&taps, 1}).Process(record, response);
  return response;
}

std::size_t Srs::UsableCount() const {
  return std::min(stable_count_, frequencies_.size() - std::min(frequencies_.size(), kDroppedPoints));
}

}  // namespace qelora::dsp
