#include "automation/mainsnotch/mains_tracker.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/parabola.h"
#include "dsp/power.h"
#include "dsp/statistics.h"
#include "dsp/window.h"

namespace qelora::mainsnotch {
namespace {

constexpr double kReferenceSeconds = 1.0 / 6;
/// The phasors are padded with zeros to this length, so that a parabola fits the top of their spectrum.
constexpr std::size_t kBins = 2048;

double Weight(std::size_t k, std::size_t length) {
  return dsp::WindowWeight(dsp::WindowKind::kHamming, k, length);
}

}  // namespace

MainsTracker::MainsTracker(double rate_hz, std::size_t block_length, double step_s)
    : step_s_(step_s), fft_(kBins), power_(kBins) {
  const auto length = static_cast<std::size_t>(std::min<double>(rate_hz * kReferenceSeconds, block_length));
  std::complex<double> leak;
  std::vector<std::complex<double>> turns;
  for (std::size_t k = 0; k < length; ++k) {
    const double angle = 2 * std::numbers::pi * kNominalHz * (static_cast<double>(k) - length / 2.0) / rate_hz;
    turns.push_back(std::polar(1.0, angle));
    window_sum_ += Weight(k, length);
    leak += Weight(k, length) * turns.back();
  }
  // A constant may be a thousand times the hum, so nothing of it may reach the phasor.
  for (std::size_t k = 0; k < length; ++k) {
    const std::complex reference = Weight(k, length) * (turns[k] - leak / window_sum_);
    cosine_.push_back(static_cast<float>(reference.real()));
    sine_.push_back(static_cast<float>(reference.imag()));
  }
}

std::optional<Mains> MainsTracker::Track(std::span<const float> block, std::size_t steps) {
  const std::span<const float> newest = block.last(SamplesUsed());
  const std::complex phasor(dsp::DotProduct(newest, cosine_), dsp::DotProduct(newest, sine_));
  phasors_.emplace(phasors_.begin(), phasor * (2 / window_sum_));
  phasors_.resize(std::min({phasors_.size(), steps, kBins}));
  if (phasors_.size() < 2) return std::nullopt;

  std::fill(std::ranges::copy(phasors_, fft_.Samples().begin()).out, fft_.Samples().end(), 0);
  dsp::Power(fft_.Forward(), power_);
  const std::size_t peak = dsp::Maximum(power_).index;
  const auto magnitude = [this](std::size_t bin) { return std::sqrt(double{power_[bin % kBins]}); };
  const double amplitude = magnitude(peak) / static_cast<double>(phasors_.size());
  if (amplitude == 0 || !std::isfinite(amplitude)) return Mains{kNominalHz, amplitude};

  const double offset = dsp::ParabolaVertex(magnitude(peak + kBins - 1), magnitude(peak), magnitude(peak + 1)).offset;
  // Whole turns in a step cannot be seen: of all frequencies that fit, it is the nearest to the nominal one.
  const double turns_beyond_nominal =
      std::remainder((static_cast<double>(peak) + offset) / kBins - kNominalHz * step_s_, 1);
  return Mains{kNominalHz + turns_beyond_nominal / step_s_, amplitude};
}

}  // namespace qelora::mainsnotch
