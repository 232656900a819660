#include "analysis/tfspectrum/heterodyne.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "dsp/window.h"

namespace qelora::tfspectrum {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;

}  // namespace

Heterodyne::Heterodyne(const Geometry& geometry)
    : inputs_per_sample_(geometry.input_rate_hz / geometry.BasebandRateHz()),
      cycles_per_input_(geometry.centre_hz / geometry.input_rate_hz) {
  const int length = geometry.DemodulatorLength();
  const dsp::Window window(dsp::WindowKind::kHann, length);
  for (int i = 0; i < length; ++i) {
    const double angle = kTurn * cycles_per_input_ * (i - (length - 1) / 2.0);
    cosine_.push_back(static_cast<float>(window.Weights()[i] * std::cos(angle)));
    sine_.push_back(static_cast<float>(window.Weights()[i] * std::sin(angle)));
  }
  lead_ = length - static_cast<int>(std::lround(inputs_per_sample_));
  gain_ = 2 / dsp::Sum(window.Weights());
}

void Heterodyne::Feed(std::span<const float> samples) {
  const std::int64_t used = std::min(NextEnd() - std::ssize(cosine_) - input_start_, std::ssize(input_));
  input_.erase(input_.begin(), input_.begin() + used);
  input_start_ += used;
  input_.insert(input_.end(), samples.begin(), samples.end());
}

std::optional<std::complex<float>> Heterodyne::Next() {
  const std::int64_t end = NextEnd();
  if (end > input_start_ + std::ssize(input_)) return std::nullopt;
  ++made_;
  const std::span<const float> block = std::span(input_).first(end - input_start_).last(cosine_.size());
  const std::complex<double> sum(dsp::DotProduct(block, cosine_), dsp::DotProduct(block, sine_));
  // From where the block really ends: the ideal step is off by up to half a sample, which would modulate the tone.
  const double cycles = std::fmod(cycles_per_input_ * static_cast<double>(end), 1);
  return std::complex<float>(sum * std::polar(gain_, kTurn * (cycles + 0.5)));
}

void Heterodyne::Reset() {
  input_.clear();
  input_start_ = made_ = 0;
}

std::int64_t Heterodyne::NextEnd() const {
  return lead_ + std::llround(static_cast<double>(made_ + 1) * inputs_per_sample_);
}

}  // namespace qelora::tfspectrum
