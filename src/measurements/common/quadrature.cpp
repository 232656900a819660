#include "measurements/common/quadrature.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"

namespace qelora::measurements {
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
  const std::size_t still_valid = cycles_per_sample == cycles_per_sample_ ? cosine_.size() : 0;
  cycles_per_sample_ = cycles_per_sample;
  cosine_.resize(length);
  sine_.resize(length);
  for (std::size_t k = still_valid; k < length; ++k) {
    const double angle = kTurn * cycles_per_sample * static_cast<double>(k);
    cosine_[k] = static_cast<float>(std::cos(angle));
    sine_[k] = static_cast<float>(std::sin(angle));
  }
}

Component QuadratureDetector::Detect(std::span<const float> samples) const {
  samples = samples.first(std::min(samples.size(), cosine_.size()));
  if (samples.empty()) return {};
  return {dsp::DotProduct(samples, cosine_) / samples.size(), dsp::DotProduct(samples, sine_) / samples.size()};
}

}  // namespace qelora::measurements
