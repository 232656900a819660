#include "dsp/quadrature.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <utility>

#include "dsp/statistics.h"

namespace qelora::dsp {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;

}  // namespace

double Component::Amplitude() const {
  return 2 * std::hypot(cosine, sine);
}

double Component::Rms() const {
  return Amplitude() / std::numbers::sqrt2;
}

double Component::Phase(PhaseConvention convention) const {
  return convention == PhaseConvention::kLeadOfSine ? std::atan2(cosine, sine) : std::atan2(sine, cosine);
}

double Component::LagBehind(const Component& reference) const {
  return std::remainder(reference.Phase() - Phase(), kTurn);
}

void QuadratureDetector::Tune(double cycles_per_sample, std::size_t length) {
  cosine_.resize(length);
  sine_.resize(length);
  // Turning a phasor is much cheaper than a sine, and after a million steps still more exact than a float.
  const std::complex<double> step = std::polar(1.0, kTurn * cycles_per_sample);
  std::complex<double> phasor = 1;
  for (std::size_t k = 0; k < length; ++k, phasor *= step) {
    cosine_[k] = static_cast<float>(phasor.real());
    sine_[k] = static_cast<float>(phasor.imag());
  }
}

void QuadratureDetector::Tune(double cycles_per_sample, std::size_t length, WindowKind kind) {
  Tune(cycles_per_sample, length);
  const Window window(kind, length);
  const std::span<const float> weights = window.Weights();
  const double total = window.Mean() * static_cast<double>(length);
  // A constant, the cosine and the sine are fitted together, by least squares under the window.
  for (std::vector<float>* wave : {&cosine_, &sine_}) {
    const double mean = DotProduct(*wave, weights) / total;
    for (float& value : *wave) value = static_cast<float>(value - mean);
  }
  const auto product = [&](const std::vector<float>& a, const std::vector<float>& b) {
    double sum = 0;
    for (std::size_t k = 0; k < length; ++k) sum += double{a[k]} * b[k] * weights[k];
    return sum;
  };
  const double cosines = product(cosine_, cosine_);
  const double sines = product(sine_, sine_);
  const double mixed = product(cosine_, sine_);
  const double determinant = cosines * sines - mixed * mixed;
  // Next to nothing of a period, or a tone at half the sampling rate, has no phase.
  constexpr double kSmallestShare = 1e-12;
  const bool is_found = determinant > kSmallestShare * total * total;
  const double scale = is_found ? static_cast<double>(length) / 2 / determinant : 0;
  for (std::size_t k = 0; k < length; ++k) {
    const auto [cosine, sine] = std::pair<double, double>(cosine_[k], sine_[k]);
    cosine_[k] = static_cast<float>((sines * cosine - mixed * sine) * weights[k] * scale);
    sine_[k] = static_cast<float>((cosines * sine - mixed * cosine) * weights[k] * scale);
  }
}

Component QuadratureDetector::Detect(std::span<const float> samples) const {
  samples = samples.first(std::min(samples.size(), cosine_.size()));
  if (samples.empty()) return {};
  return {DotProduct(samples, cosine_) / samples.size(), DotProduct(samples, sine_) / samples.size()};
}

}  // namespace qelora::dsp
