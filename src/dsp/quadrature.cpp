#include "dsp/quadrature.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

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
  for (std::vector<float>* wave : {&cosine_, &sine_}) {
    // Taken off in the shape of the window, this leaves nothing of a constant.
    const double leak = DotProduct(*wave, window.Weights()) / (window.Mean() * static_cast<double>(length));
    for (std::size_t k = 0; k < length; ++k) {
      (*wave)[k] = static_cast<float>(((*wave)[k] - leak) * window.Weights()[k] / window.Mean());
    }
  }
}

Component QuadratureDetector::Detect(std::span<const float> samples) const {
  samples = samples.first(std::min(samples.size(), cosine_.size()));
  if (samples.empty()) return {};
  return {DotProduct(samples, cosine_) / samples.size(), DotProduct(samples, sine_) / samples.size()};
}

}  // namespace qelora::dsp
