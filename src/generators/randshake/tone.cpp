#include "generators/randshake/tone.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <utility>

namespace qelora::randshake {
namespace {

/// The frequency is held for so many samples, a millisecond.
constexpr std::size_t kPieceSamples = 100;
constexpr double kToneInertia = 40;
constexpr double kLeastToneStep = 0.5;
constexpr double kLargestToneStep = 1.4;

}  // namespace

double Tone::FrequencyAt(double time_s) const {
  const double band_octaves = std::log2(row_.second_hz / row_.first_hz);
  if (band_octaves == 0) return row_.first_hz;
  const double travelled_octaves = std::abs(row_.octaves_per_minute) * time_s / 60;
  // The distance to the nearest even number of passes.
  const double octaves = std::remainder(travelled_octaves, 2 * band_octaves);
  return row_.first_hz * std::exp2(std::copysign(octaves, band_octaves));
}

LineRange Tone::WindowAt(double time_s, int lines, double spacing_hz) const {
  const double hz = FrequencyAt(time_s);
  const double width = std::trunc(std::abs(1 - std::exp2(std::abs(row_.octaves_per_minute) / 60)) * hz + 2);
  int reach = static_cast<int>(std::min<double>(std::sqrt(lines / 2048.0) * width, lines));
  if (row_.first_hz == row_.second_hz) reach /= 2;
  reach = std::max(reach, 1);
  const auto centre = static_cast<int>(std::min<double>(hz / spacing_hz + 0.5, lines - 1));
  const int last = centre < reach ? 2 * reach - centre : centre + reach;
  return {std::max(centre - reach, 0), std::min(last + 1, lines)};
}

void Tone::AddTo(std::span<float> millivolts, double rate_hz, double time_s, double level) {
  constexpr double kTurn = 2 * std::numbers::pi;
  const double from_mv = std::exchange(sounding_mv_, amplitude_mv_);
  for (std::size_t first = 0; first < millivolts.size(); first += kPieceSamples) {
    const std::span piece = millivolts.subspan(first, std::min(kPieceSamples, millivolts.size() - first));
    const double step = kTurn * FrequencyAt(time_s + static_cast<double>(first + piece.size() / 2) / rate_hz) / rate_hz;
    const double share = static_cast<double>(first) / static_cast<double>(millivolts.size());
    const double amplitude_mv = std::lerp(from_mv, amplitude_mv_, share) * std::sqrt(level);
    const std::complex<double> rotation = std::polar(1.0, step);
    std::complex<double> phasor = std::polar(amplitude_mv, phase_);
    for (float& sample : piece) {
      sample += static_cast<float>(phasor.imag());
      phasor *= rotation;
    }
    phase_ = std::fmod(phase_ + step * static_cast<double>(piece.size()), kTurn);
  }
}

void Tone::Correct(double mean_square, double level, double most_mv) {
  const double wanted = level * row_.amplitude_g * row_.amplitude_g / 2;
  const double step = mean_square > 0 ? (wanted / mean_square - 1) / kToneInertia + 1 : kLargestToneStep;
  amplitude_mv_ *= std::clamp(step, kLeastToneStep, kLargestToneStep);
  amplitude_mv_ = std::min(std::max(amplitude_mv_, kLeastAmplitudeMv), most_mv / std::sqrt(level));
}

}  // namespace qelora::randshake
