#include "generators/randshake/tone.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>
#include <numbers>
#include <vector>

#include "dsp/window.h"

namespace qelora::randshake {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
/// The frequency is held for so long.
constexpr double kPieceS = 0.001;
constexpr double kQuietShare = 0.01;
/// Of a Hann window, in lines to each side.
constexpr double kMainLobe = 2;

}  // namespace

double Tone::FrequencyAt(double time_s) const {
  const double band_octaves = std::log2(row_.second_hz / row_.first_hz);
  if (band_octaves == 0) return row_.first_hz;
  const double travelled_octaves = std::abs(row_.octaves_per_minute) * time_s / 60;
  // The distance to the nearest even number of passes.
  const double octaves = std::remainder(travelled_octaves, 2 * band_octaves);
  return row_.first_hz * std::exp2(std::copysign(octaves, band_octaves));
}

double Tone::OctavesPerMinute() const {
  return row_.first_hz == row_.second_hz ? 0 : std::abs(row_.octaves_per_minute);
}

Tone::Band Tone::BandBetween(double from_s, double to_s) const {
  const auto [low_hz, high_hz] =
      std::minmax({FrequencyAt(from_s), FrequencyAt((from_s + to_s) / 2), FrequencyAt(to_s)});
  return {low_hz, high_hz};
}

double Tone::LeakageAt(double hz, const Band& band, double spacing_hz) const {
  const double lines = std::max({band.low_hz - hz, hz - band.high_hz, 0.0}) / spacing_hz;
  if (lines <= kMainLobe) return std::numeric_limits<double>::infinity();
  // The side lobes fall with the cube of the distance.
  const double side_lobe = 1 / (std::numbers::pi * std::pow(lines, 3));
  return WantedSquare() / (kHannBandwidth * spacing_hz) * side_lobe * side_lobe;
}

void Tone::AddTo(std::span<float> second, double time_s, double level, double to_mv) {
  const double scale = std::sqrt(level);
  const double from_mv = amplitudes_mv_.front();
  const double step_mv = (to_mv - from_mv) / static_cast<double>(second.size());
  const auto rate_hz = static_cast<double>(second.size());
  phase_ = Turn(second.size(), rate_hz, time_s, phase_, [&](std::size_t i, const std::complex<double>& phasor) {
    second[i] += static_cast<float>(scale * (from_mv + step_mv * static_cast<double>(i)) * phasor.imag());
  });
  amplitudes_mv_.push_front(to_mv);
  if (amplitudes_mv_.size() > kRememberedSeconds) amplitudes_mv_.pop_back();
  sounded_s_ = time_s + 1;
}

void Tone::Quieten() {
  amplitudes_mv_ = {std::max(kQuietShare * amplitudes_mv_.front(), kLeastAmplitudeMv)};
}

double Tone::AmplitudeAt(double time_s) const {
  const double ago_s = std::clamp<double>(sounded_s_ - time_s, 0, static_cast<double>(amplitudes_mv_.size() - 1));
  const auto later = static_cast<std::size_t>(ago_s);
  const std::size_t earlier = std::min(later + 1, amplitudes_mv_.size() - 1);
  return std::lerp(amplitudes_mv_[later], amplitudes_mv_[earlier], ago_s - static_cast<double>(later));
}

void Tone::MakeReference(double rate_hz, double time_s, std::span<float> cosine, std::span<float> sine) const {
  const dsp::Window window(dsp::WindowKind::kHann, cosine.size());
  const double scale = 1 / (window.Mean() * static_cast<double>(cosine.size()));
  std::vector<std::complex<double>> phasors(cosine.size());
  std::complex<double> mean;
  Turn(phasors.size(), rate_hz, time_s, 0, [&](std::size_t i, const std::complex<double>& phasor) {
    phasors[i] = phasor;
    mean += scale * window.Weights()[i] * phasor;
  });
  // Within a few periods the two are neither free of an offset nor independent.
  double cosines = 0, sines = 0, products = 0;
  for (std::size_t i = 0; i < phasors.size(); ++i) {
    const std::complex<double> phasor = phasors[i] -= mean;
    const double weight = scale * window.Weights()[i];
    cosines += weight * phasor.real() * phasor.real();
    sines += weight * phasor.imag() * phasor.imag();
    products += weight * phasor.real() * phasor.imag();
  }
  const double determinant = cosines * sines - products * products;
  for (std::size_t i = 0; i < phasors.size(); ++i) {
    const double weight = scale * window.Weights()[i] / determinant;
    cosine[i] = static_cast<float>(weight * (sines * phasors[i].real() - products * phasors[i].imag()));
    sine[i] = static_cast<float>(weight * (cosines * phasors[i].imag() - products * phasors[i].real()));
  }
}

/// Calls `use` with each sample's index and unit vector, and returns the phase after them.
template <typename Function>
double Tone::Turn(std::size_t samples, double rate_hz, double time_s, double phase, Function use) const {
  const auto piece = static_cast<std::size_t>(std::max(kPieceS * rate_hz, 1.0));
  for (std::size_t first = 0; first < samples; first += piece) {
    const std::size_t end = std::min(first + piece, samples);
    const double middle_s = time_s + static_cast<double>(first + end) / 2 / rate_hz;
    const double step = kTurn * FrequencyAt(middle_s) / rate_hz;
    const std::complex<double> rotation = std::polar(1.0, step);
    std::complex<double> phasor = std::polar(1.0, phase);
    for (std::size_t i = first; i < end; ++i, phasor *= rotation) use(i, phasor);
    phase = std::fmod(phase + step * static_cast<double>(end - first), kTurn);
  }
  return phase;
}

}  // namespace qelora::randshake
