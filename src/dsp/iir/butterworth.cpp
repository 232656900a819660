#include "dsp/iir/butterworth.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <type_traits>

#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

template <typename Sample>
struct Limits;

/// kRatePerLowestCutoff bounds the cut-off. The order rises from 2 by two for each of kOrderSteps
/// that the cut-off's distance from the ends of the range exceeds, as a fraction of the rate.
template <>
struct Limits<double> {
  static constexpr double kRatePerLowestCutoff = 500'000;
  static constexpr std::array kOrderSteps{0.0001, 0.005, 0.02, 0.05, 0.1};
};

template <>
struct Limits<float> {
  static constexpr float kRatePerLowestCutoff = 25'000;
  static constexpr std::array kOrderSteps{0.01f, 0.05f, 0.1f, 0.2f};
};

/// At low rates the lowest cut-off is this, divided by the rate.
constexpr double kLowRateCutoffFactor = 1.0 / 30;

}  // namespace

template <typename Sample>
bool BasicButterworthFilter<Sample>::Create(FilterType type, Sample cutoff_hz) {
  if (type != FilterType::kLowPass && type != FilterType::kHighPass) return this->Refuse();
  frequency_ = cutoff_hz;
  return this->DesignAs(type);
}

template <typename Sample>
int BasicButterworthFilter<Sample>::AutomaticOrder(Sample distance) {
  const auto steps = std::ranges::count_if(Limits<Sample>::kOrderSteps, [=](Sample step) { return distance > step; });
  return 2 + 2 * static_cast<int>(steps);
}

template <typename Sample>
Sample BasicButterworthFilter<Sample>::ClampFrequency(Sample cutoff_hz) const {
  if (std::is_same_v<Sample, float> && !(cutoff_hz > 0)) return 0;
  const Sample rate_hz = this->rate();
  const Sample lowest =
      std::max(rate_hz / Limits<Sample>::kRatePerLowestCutoff, static_cast<Sample>(kLowRateCutoffFactor) / rate_hz);
  return cutoff_hz < lowest ? lowest : std::min(cutoff_hz, rate_hz / 2 - lowest);
}

template <typename Sample>
std::vector<Biquad> BasicButterworthFilter<Sample>::DesignSections() {
  frequency_ = frequency_ > 0 ? ClampFrequency(frequency_) : 0;
  const Sample corner = frequency_ / this->rate();
  order_ = auto_order_ ? AutomaticOrder(std::min(corner, Sample{0.5} - corner)) : 2;
  if (!IsRealisable(corner)) return {};

  const auto section = this->type() == FilterType::kLowPass ? LowPassSection : HighPassSection;
  std::vector<Biquad> sections;
  for (int pole = 1; pole < order_; pole += 2) {
    const double q = 0.5 / std::cos(std::numbers::pi * pole / (2 * order_));
    sections.push_back(section(corner, q, 1));
  }
  return sections;
}

template class BasicButterworthFilter<double>;
template class BasicButterworthFilter<float>;

}  // namespace qelora::dsp
