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

/// Each pole p of the low-pass of that order at 1 rad/s becomes the two of s² - s * width / p + 1.
std::vector<Biquad> StopSections(double low, double high, int order) {
  using std::numbers::pi;
  const double centre = std::sqrt(Prewarp(low) * Prewarp(high));
  const double width = (Prewarp(high) - Prewarp(low)) / centre;
  std::vector<Biquad> sections;
  for (int pole = 1; pole < order; pole += 2) {
    const std::complex<double> mean = width / 2 / std::polar(1.0, pi / 2 * (1 + static_cast<double>(pole) / order));
    const std::complex<double> spread = std::sqrt(mean * mean - 1.0);
    for (const auto root : {mean + spread, mean - spread}) {
      const double omega = std::abs(root);
      sections.push_back(
          DigitalSection({Polynom(1, 0, 1), Resonance(-omega / 2 / root.real(), omega)}, std::atan(centre) / pi));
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
  DesignStop();
  return ready_;
}

template <typename Sample>
bool BasicBandFilter<Sample>::ReCreate() {
  for (auto* section : {&high_pass_, &low_pass_}) {
    if (ready_ && section->ready()) ready_ = section->ReCreate();
  }
  DesignStop();
  return ready_;
}

template <typename Sample>
void BasicBandFilter<Sample>::DesignStop() {
  stop_ = Cascade();
  if (type_ != FilterType::kBandStop || !high_pass_.ready() || !low_pass_.ready()) return;
  const Sample low = low_pass_.frequency() / *rate_hz_;
  const Sample high = std::max(low, high_pass_.frequency() / *rate_hz_);
  const int order = BasicButterworthFilter<Sample>::AutomaticOrder(std::min({low, high - low, Sample{0.5} - high}));
  stop_ = Cascade(StopSections(low, high, order));
}

template <typename Sample>
bool BasicBandFilter<Sample>::Filter(std::span<const Sample> in, std::span<Sample> out) {
  if (!ready_) return false;
  stop_.Process(in, out);
  if (stop_order() > 0) return true;
  const std::span samples = out.first(in.size());
  high_pass_.FilterInPlace(samples);
  low_pass_.FilterInPlace(samples);
  return true;
}

template <typename Sample>
double BasicBandFilter<Sample>::BeginAt(double level) {
  if (!ready_) return level;
  return stop_order() > 0 ? stop_.BeginAt(level) : low_pass_.BeginAt(high_pass_.BeginAt(level));
}

template class BasicBandFilter<double>;
template class BasicBandFilter<float>;

}  // namespace qelora::dsp
