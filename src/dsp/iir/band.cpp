#include "dsp/iir/band.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

/// Designs a section, or switches it off; false only when a wanted section cannot be designed.
template <typename Sample>
bool SetEdge(BasicButterworthFilter<Sample>& section, FilterType type, Sample edge_hz) {
  section.Clear();
  return !(edge_hz > 0) || section.Create(type, edge_hz);
}

/// Each pole p of the low-pass of that order at 1 rad/s becomes the two of s² - s * width / p + 1. A band-pass has
/// the same poles.
std::vector<Biquad> BandSections(FilterType type, double low, double high, int order) {
  using std::numbers::pi;
  const double centre = std::sqrt(Prewarp(low) * Prewarp(high));
  const double width = (Prewarp(high) - Prewarp(low)) / centre;
  const Polynom zeros = type == FilterType::kBandPass ? Polynom(0, width) : Polynom(1, 0, 1);
  std::vector<Biquad> sections;
  for (int pole = 1; pole < order; pole += 2) {
    const std::complex<double> mean = width / 2 / std::polar(1.0, pi / 2 * (1 + static_cast<double>(pole) / order));
    const std::complex<double> spread = std::sqrt(mean * mean - 1.0);
    for (const auto root : {mean + spread, mean - spread}) {
      const double omega = std::abs(root);
      sections.push_back(DigitalSection({zeros, Resonance(-omega / 2 / root.real(), omega)}, std::atan(centre) / pi));
    }
  }
  return sections;
}

}  // namespace

template <typename Sample>
bool BasicBandFilter<Sample>::SetSampleFreq(const Sample* rate_hz) {
  Clear();
  rate_hz_ = rate_hz;
  high_pass_.SetSampleFreq(rate_hz);
  return low_pass_.SetSampleFreq(rate_hz);
}

template <typename Sample>
bool BasicBandFilter<Sample>::SetBand(Sample low_hz, Sample high_hz, FilterType type) {
  Clear();
  if (type != FilterType::kBandPass && type != FilterType::kBandStop) return false;
  type_ = type;
  const bool pass = type == FilterType::kBandPass;
  ready_ = SetEdge(high_pass_, FilterType::kHighPass, pass ? low_hz : high_hz) &&
           SetEdge(low_pass_, FilterType::kLowPass, pass ? high_hz : low_hz);
  DesignJoint();
  return ready_;
}

template <typename Sample>
bool BasicBandFilter<Sample>::ReCreate() {
  for (auto* section : {&high_pass_, &low_pass_}) {
    if (ready_ && section->ready()) ready_ = section->ReCreate();
  }
  DesignJoint();
  return ready_;
}

template <typename Sample>
void BasicBandFilter<Sample>::DesignJoint() {
  constexpr double kLeastGainAtCentre = 0.99;
  constexpr int kLeastPassOrder = 4;
  joint_ = Cascade();
  const bool is_pass = type_ == FilterType::kBandPass;
  if (!high_pass_.ready() || !low_pass_.ready() || (is_pass && !joins_narrow_pass_)) return;
  const Sample low = (is_pass ? high_pass_ : low_pass_).frequency() / *rate_hz_;
  const Sample high = std::max(low, (is_pass ? low_pass_ : high_pass_).frequency() / *rate_hz_);
  int order = BasicButterworthFilter<Sample>::AutomaticOrder(std::min({low, high - low, Sample{0.5} - high}));
  if (is_pass) {
    const double ratio = std::sqrt(Prewarp(low) / Prewarp(high));
    const double loss =
        std::hypot(1, std::pow(ratio, high_pass_.order())) * std::hypot(1, std::pow(ratio, low_pass_.order()));
    if (loss * kLeastGainAtCentre < 1) return;
    order = std::max(order, kLeastPassOrder);
  }
  joint_ = Cascade(BandSections(type_, low, high, order));
}

template <typename Sample>
bool BasicBandFilter<Sample>::Filter(std::span<const Sample> in, std::span<Sample> out) {
  if (!ready_) return false;
  joint_.Process(in, out);
  if (joint_order() > 0) return true;
  const std::span samples = out.first(in.size());
  high_pass_.FilterInPlace(samples);
  low_pass_.FilterInPlace(samples);
  return true;
}

template <typename Sample>
double BasicBandFilter<Sample>::BeginAt(double level) {
  if (!ready_) return level;
  return joint_order() > 0 ? joint_.BeginAt(level) : low_pass_.BeginAt(high_pass_.BeginAt(level));
}

template class BasicBandFilter<double>;
template class BasicBandFilter<float>;

}  // namespace qelora::dsp
